import type { FinishedMove, MailOrigin } from '#main/desktop/channels.ts'
import { visibleDisplayText } from '#main/foundation/addresses/displayTexts.ts'
import { useEvent } from '#pages/composables/useEvent.ts'
import { useToast } from '#pages/composables/useToast.ts'
import { t } from '#pages/i18n.ts'
import type { MailSummary } from '#pages/mailCommands/MailSummary.ts'
import { senderOf } from '#pages/people.ts'
import { settleLeaving } from './leavingMails.ts'
import { setSeen } from './markMails.ts'
import { type MoveReport, reportOf, tellOfStayedMails } from './moveReports.ts'
import { readAgain } from './readAgain.ts'
import { columnsOf, pathOf } from './target.ts'
import { addUndoStep, forgetUndoSteps } from './undoSteps.ts'

/** The new ids of folders by their old ones, for each rename. A move back to an old id would create that folder again. */
const renames: ReadonlyMap<string, string>[] = []

/** The notice shows at once; an undo that comes early waits for the move to end. */
export function offerUndo(
  mails: MailSummary[],
  running: Promise<MoveReport>,
  text: (count: number) => string,
): void {
  showUndoNotice(
    { message: text(mails.length), mailName: nameOf(mails) },
    running.then(report => finishedMove(mails, report, text)),
  )
}

/** A conversation's own window closes with the move, so the main window offers the way back. */
export async function handOverUndo(
  mails: MailSummary[],
  report: MoveReport,
  text: (count: number) => string,
): Promise<void> {
  const move = finishedMove(mails, report, text)
  if (move.origins.length > 0) await window.windowAPI.offerUndoInMain(move)
}

export function takeOverUndos(): void {
  useEvent('offer-undo', move => showUndoNotice(move, Promise.resolve(move)))
  useEvent('mailbox-folders-changed', ({ renamed, removed }) => {
    renames.push(new Map(renamed.map(({ from, to }) => [from, to])))
    if (removed.length > 0) forgetUndoSteps()
  })
}

function finishedMove(
  mails: MailSummary[],
  { stayedPids }: MoveReport,
  text: (count: number) => string,
): FinishedMove {
  const stayed = new Set(stayedPids)
  const origins = mails
    .filter(mail => !stayed.has(mail.pid))
    .map(({ pid, mail_account_id, mailbox_id, isSeen }) => ({ pid, mail_account_id, mailbox_id, isSeen }))
  return { origins, message: text(origins.length), mailName: nameOf(mails) }
}

/** In a conversation, nothing else may show which mail has gone. */
function nameOf([mail, ...others]: MailSummary[]): string | undefined {
  if (!mail || others.length > 0) return undefined
  const subject = visibleDisplayText(mail.subject) || t('threadContent.noSubject')
  return `${senderOf(mail).name}: ${subject}`
}

function showUndoNotice(
  { message, mailName }: Omit<FinishedMove, 'origins'>,
  finished: Promise<FinishedMove>,
): void {
  const renamesBefore = renames.length
  const takeBack = async () => {
    const { origins } = await finished
    const idNow = (id: string) =>
      renames.slice(renamesBefore).reduce((current, ids) => ids.get(current) ?? current, id)
    return moveBack(origins.map(mail => ({ ...mail, mailbox_id: idNow(mail.mailbox_id) })))
  }
  const step = addUndoStep(message, takeBack, mailName)
  void finished.then(({ origins, message }) => (origins.length > 0 ? step.reword(message) : step.drop()))
}

/** Takes the mails as they were before the move; they return to those folders, unread if they were. */
async function moveBack(before: MailOrigin[]): Promise<void> {
  const now = await readAgain(before)
  const history = { actionId: crypto.randomUUID(), reason: 'undo' as const }
  const found = before.filter(mail => now.has(mail.pid))
  const wereUnread = found.filter(mail => !mail.isSeen).map(mail => now.get(mail.pid)!)
  await setSeen(wereUnread, false)

  const away = found.filter(mail => now.get(mail.pid)!.mailbox_id !== mail.mailbox_id)
  const requests = [...Map.groupBy(away, mail => mail.mailbox_id).values()].map(group => {
    const home = group[0]!
    const mails = group.map(mail => now.get(mail.pid)!)
    const { pids, uids, messageIds, accountIds, paths } = columnsOf(mails)
    const to = [home.mail_account_id, pathOf(home)] as const
    const answer = window.emailAPI.moveMessagesToMailbox(
      pids,
      uids,
      messageIds,
      accountIds,
      paths,
      ...to,
      history,
    )
    return { mails, answer }
  })
  tellOfStayedMails(await reportOf(requests))
  settleLeaving([])
  if (found.length < before.length) useToast().warning(t('mailCommands.undoFailed'))
}
