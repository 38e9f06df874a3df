import type { FinishedMove, MailOrigin } from '#main/desktop/channels.ts'
import { visibleDisplayText } from '#main/foundation/addresses/displayTexts.ts'
import { guarded } from '#main/foundation/failures.ts'
import { useEvent } from '#pages/composables/useEvent.ts'
import { useToast } from '#pages/composables/useToast.ts'
import { t } from '#pages/i18n.ts'
import type { MailSummary } from '#pages/mailCommands/MailSummary.ts'
import { senderOf } from '#pages/people.ts'
import { settleLeaving, shownUntil } from './leavingMails.ts'
import { setSeen } from './markMails.ts'
import { type MoveReport, reportOf, tellOfStayedMails } from './moveReports.ts'
import { readAgain } from './readAgain.ts'
import { columnsOf, pathOf } from './target.ts'
import { addUndoStep, forgetUndoSteps } from './undoSteps.ts'

export interface RunningMove {
  mails: MailSummary[]
  ended: Promise<MoveReport>
}

/** The new ids of folders by their old ones, for each rename. A move back to an old id would create that folder again. */
const renames: ReadonlyMap<string, string>[] = []

/** By mail, the undo that has taken it back last, or still has to. */
const returns = new Map<number, Promise<void>>()

export function noteReturn(mails: readonly MailSummary[], back: Promise<void>): Promise<void> {
  for (const { pid } of mails) returns.set(pid, back)
  return back
}

/** For the next move of mails that a list may show again before they are back. */
export function whenBack(mails: readonly MailSummary[]): Promise<unknown> | undefined {
  const undos = mails.flatMap(mail => returns.get(mail.pid) ?? [])
  return undos.length > 0 ? Promise.allSettled(undos) : undefined
}

/** The notice shows at once; an undo that comes early waits for each move to end. */
export function offerUndo(moves: readonly RunningMove[], text: (count: number) => string): void {
  const mails = moves.flatMap(move => move.mails)
  showUndoNotice(
    { message: text(mails.length), mailName: nameOf(mails) },
    moves.map(({ mails, ended }) => ({ mails, origins: ended.then(report => originsOf(mails, report)) })),
    text,
  )
}

/** A conversation's own window closes with the move, so the main window offers the way back. */
export async function handOverUndo(
  mails: MailSummary[],
  report: MoveReport,
  text: (count: number) => string,
): Promise<void> {
  const origins = originsOf(mails, report)
  const move = { origins, message: text(origins.length), mailName: nameOf(mails) }
  if (origins.length > 0) await window.windowAPI.offerUndoInMain(move)
}

export function takeOverMoves(): void {
  useEvent('offer-undo', done => {
    if ('origins' in done)
      showUndoNotice(done, [{ mails: [], origins: Promise.resolve(done.origins) }], () => done.message)
  })
  useEvent('mailbox-folders-changed', ({ renamed, removed }) => {
    renames.push(new Map(renamed.map(({ from, to }) => [from, to])))
    if (removed.length > 0) forgetUndoSteps()
  })
}

function originsOf(mails: MailSummary[], { stayedPids, mergedPids, fromInbox }: MoveReport): MailOrigin[] {
  const leftOut = new Set([...stayedPids, ...mergedPids])
  const origins = mails
    .filter(mail => !leftOut.has(mail.pid))
    .map(({ pid, mail_account_id, mailbox_id, isSeen }) => ({ pid, mail_account_id, mailbox_id, isSeen }))
  return [...origins, ...fromInbox]
}

/** In a conversation, nothing else may show which mail has gone. */
function nameOf([mail, ...others]: MailSummary[]): string | undefined {
  if (!mail || others.length > 0) return undefined
  const subject = visibleDisplayText(mail.subject) || t('threadContent.noSubject')
  return `${senderOf(mail).name}: ${subject}`
}

interface Departed {
  mails: MailSummary[]
  origins: Promise<MailOrigin[]>
}

function showUndoNotice(
  { message, mailName }: Omit<FinishedMove, 'origins'>,
  departed: readonly Departed[],
  text: (count: number) => string,
): void {
  const renamesBefore = renames.length
  const idNow = (id: string) =>
    renames.slice(renamesBefore).reduce((current, ids) => ids.get(current) ?? current, id)
  const bringHome = async ({ mails, origins }: Departed) => {
    const pids = mails.map(mail => mail.pid)
    void guarded('An undo may be lost when the app ends:', () => window.emailAPI.noteUndoOfMove(pids))
    const home = await shownUntil(pids, origins)
    if (home.length > 0) await moveBack(home.map(mail => ({ ...mail, mailbox_id: idNow(mail.mailbox_id) })))
  }
  const takeBack = (one: Departed) => noteReturn(one.mails, bringHome(one))
  const step = addUndoStep(message, () => Promise.all(departed.map(takeBack)), mailName)
  void Promise.all(departed.map(({ origins }) => origins)).then(origins => {
    const count = origins.flat().length
    if (count > 0) step.reword(text(count))
    else step.drop()
  })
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
