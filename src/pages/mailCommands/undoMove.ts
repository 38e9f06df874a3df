import type { FinishedMove, MailOrigin } from '#main/desktop/channels.ts'
import { visibleDisplayText } from '#main/foundation/addresses/displayTexts.ts'
import { guarded } from '#main/foundation/failures.ts'
import { useEvent } from '#pages/composables/useEvent.ts'
import { useToast } from '#pages/composables/useToast.ts'
import { whenUnlocked } from '#pages/entrance.ts'
import { findFolder, folderLabel } from '#pages/folders/folderTree.ts'
import { t } from '#pages/i18n.ts'
import type { MailSummary } from '#pages/mailCommands/MailSummary.ts'
import { senderOf } from '#pages/people.ts'
import { settleLeaving, shownUntil, whileReturning } from './leavingMails.ts'
import { setSeen } from './markMails.ts'
import { type MoveReport, reportOf, tellOfStayedMails } from './moveReports.ts'
import { readAgain } from './readAgain.ts'
import { pathOf, requestMove, roleOf } from './target.ts'
import { addHandedOverStep, addUndoStep, forgetUndoSteps } from './undoSteps.ts'

export interface RunningMove {
  mails: MailSummary[]
  ended: Promise<MoveReport>
}

/** The new ids of folders by their old ones, for each rename. A move back to an old id would create that folder again. */
const renames: ReadonlyMap<string, string>[] = []

/** By mail, the undo that has taken it back last, or still has to. */
const returns = new Map<number, Promise<unknown>>()

/** For an undo that comes later: what a folder's id has become by then. */
export function followRenames(): (id: string) => string {
  const before = renames.length
  return id => renames.slice(before).reduce((current, ids) => ids.get(current) ?? current, id)
}

export function noteReturn<T>(mails: readonly MailSummary[], back: Promise<T>): Promise<T> {
  for (const { pid } of mails) returns.set(pid, back)
  return back
}

/** For the next move of mails that a list may show again before they are back. */
export function whenBack(mails: readonly MailSummary[]): Promise<unknown> | undefined {
  const undos = mails.flatMap(mail => returns.get(mail.pid) ?? [])
  return undos.length > 0 ? Promise.allSettled(undos) : undefined
}

/** The mails that would come back from Snoozed by themselves. To be asked before they leave it. */
export async function snoozedAmong(mails: readonly MailSummary[]): Promise<ReadonlySet<number | null>> {
  if (!mails.some(mail => roleOf(mail) === 'snoozed')) return new Set()
  const snoozes = await guarded('An undo may not know a snooze:', () => window.emailAPI.listSnoozes(), [])
  return new Set(snoozes.map(snooze => snooze.mail_pid))
}

/**
 * The notice shows at once; an undo that comes early waits for each move to end. Returns what tells whether the user has
 * undone them by then.
 */
export function offerUndo(
  moves: readonly RunningMove[],
  text: (count: number) => string,
  snoozed: ReturnType<typeof snoozedAmong>,
): () => boolean {
  const mails = moves.flatMap(move => move.mails)
  return showUndoNotice(
    { message: text(mails.length), mailName: nameOf(mails) },
    moves.map(({ mails, ended }) => ({
      mails,
      origins: ended.then(async report => originsOf(mails, report, await snoozed)),
    })),
    text,
  )
}

/** A conversation's own window closes with the move, so the main window offers the way back. */
export async function handOverUndo(
  mails: MailSummary[],
  report: MoveReport,
  text: (count: number) => string,
  snoozed: ReturnType<typeof snoozedAmong>,
): Promise<void> {
  const origins = originsOf(mails, report, await snoozed)
  if (origins.length === 0) return
  const message = text(countMoved(origins) || origins.length)
  const move = { origins, message, mailName: nameOf(mails) }
  await window.windowAPI.offerUndoInMain({ ...move, handedOverAs: addHandedOverStep() })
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

function originsOf(
  mails: MailSummary[],
  { stayedPids, queuedPids, mergedPids, fromInbox }: MoveReport,
  snoozed: ReadonlySet<number | null>,
): MailOrigin[] {
  const waiting = new Set(queuedPids)
  const leftOut = new Set([...stayedPids, ...mergedPids]).difference(waiting)
  const origins = mails
    .filter(mail => !leftOut.has(mail.pid))
    .map(({ pid, mail_account_id, mailbox_id, isSeen }) => ({
      pid,
      mail_account_id,
      mailbox_id,
      isSeen,
      isWaiting: waiting.has(pid),
      hadSnooze: snoozed.has(pid),
    }))
  return [...origins, ...fromInbox]
}

const countMoved = (origins: readonly MailOrigin[]) => origins.filter(mail => !mail.isWaiting).length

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
  { message, mailName, handedOverAs }: Omit<FinishedMove, 'origins'>,
  departed: readonly Departed[],
  text: (count: number) => string,
): () => boolean {
  const idNow = followRenames()
  let isUndone = false
  const bringHome = async ({ mails, origins }: Departed) => {
    const home = await shownUntil(
      mails.map(mail => mail.pid),
      origins,
    )
    return home.length === 0 || moveBack(home.map(mail => ({ ...mail, mailbox_id: idNow(mail.mailbox_id) })))
  }
  const ended = Promise.all(departed.map(({ origins }) => origins)).then(lists => lists.flat())
  const takeBack = (one: Departed) => noteReturn(one.mails, bringHome(one))
  const takeAllBack = async () => {
    isUndone = true
    const pids = departed.flatMap(({ mails }) => mails.map(mail => mail.pid))
    const areBack = await whileReturning(pids, () => Promise.all(departed.map(takeBack)))
    return !areBack.includes(false) && whereNow((await ended).map(mail => idNow(mail.mailbox_id)))
  }
  const step = addUndoStep(message, takeAllBack, mailName, handedOverAs)
  void ended.then(origins => {
    const count = countMoved(origins)
    if (count > 0) step.reword(text(count))
    else if (origins.length > 0) step.hideNotice()
    else step.drop()
  })
  return () => isUndone
}

/** "Undone: Email moved to the trash" would read as if it had gone there once more. */
export function whereNow(mailboxIds: readonly string[]): string {
  const [id = '', ...others] = new Set(mailboxIds)
  const folder = findFolder(id)
  return folder && others.length === 0
    ? t('mailCommands.backIn', { folder: folderLabel(folder) })
    : t('mailCommands.back')
}

/**
 * Takes the mails as they were before the move; they return to those folders, unread if they were. False when some did
 * not, of which it tells.
 */
async function moveBack(before: MailOrigin[]): Promise<boolean> {
  const waiting = before.filter(mail => mail.isWaiting).map(mail => mail.pid)
  const leaving =
    waiting.length > 0 ? await window.channelAPI.invoke('offline-queue:withdraw-moves', waiting) : []
  await whenUnlocked()
  const now = await readAgain(before)
  const history = { actionId: crypto.randomUUID(), reason: 'undo' as const }
  const found = before.filter(mail => now.has(mail.pid))
  const wereUnread = found.filter(mail => !mail.isSeen).map(mail => now.get(mail.pid)!)
  await setSeen(wereUnread, false)

  const away = found.filter(mail => now.get(mail.pid)!.mailbox_id !== mail.mailbox_id)
  const requests = [...Map.groupBy(away, mail => mail.mailbox_id).values()].map(group => {
    const home = group[0]!
    const mails = group.map(mail => now.get(mail.pid)!)
    return { mails, answer: requestMove(mails, home.mail_account_id, pathOf(home), history) }
  })
  const report = await reportOf(requests)
  tellOfStayedMails(report)
  // The time of these may have come while they were elsewhere: nothing else would bring them back from Snoozed.
  for (const { pid, hadSnooze } of before) if (hadSnooze) await window.emailAPI.wakeSnoozeOrphan(pid)
  settleLeaving([])
  const areMissing = found.length < before.length || leaving.length > 0
  if (areMissing) useToast().warning(t('mailCommands.undoFailed'))
  return !areMissing && report.failedPids.length + report.queuedPids.length === 0
}
