import { setImmediate as yieldToEventLoop } from 'node:timers/promises'
import type { ImapFlow } from 'imapflow'
import { moveBlockedContactMessagesToConfiguredFolder } from '#main/actions/move/roleMoves.ts'
import {
  checkAutomationWouldMoveMail,
  mustRulesWait,
  rulesRunInFolder,
} from '#main/automation/engine/arrivalRules.ts'
import { actOn, judgeMail } from '#main/automation/engine/ruleRun.ts'
import { uidsGone } from '#main/connections/FreshMailboxView.ts'
import { hydratingAccounts, isAccountBatchSyncing, isShuttingDown } from '#main/connections/SyncState.ts'
import { withImapClient } from '#main/connections/withImapClient.ts'
import { isEmailBlocked, NEVER_EMPTIED_BY_BLOCKS } from '#main/contacts/blockedCache.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { announceIfNewArrival } from '#main/desktop/notifications/NewMailAnnouncer.ts'
import { guarded } from '#main/foundation/failures.ts'
import { hasMailFlag } from '#main/foundation/flags/flagLists.ts'
import { onePassPerServer } from '#main/foundation/onePassAtATime.ts'
import { parseRowJsonArray } from '#main/foundation/rowShaping.ts'
import { wallAgeMs } from '#main/foundation/wallClock.ts'
import { isStructuralBounce } from '#main/intake/kinds/BounceParser.ts'
import type { FolderContext, PreparedMailItem } from '#main/intake/pipeline/prepareMailWrite.ts'
import { getAllOwnAddresses, normalizeAddress } from '#main/localCopy/accounts/OwnAddresses.ts'
import { folderRoleOf } from '#main/localCopy/folders/MailboxDAO.ts'
import { inFolder } from '#main/localCopy/folders/serverFolders.ts'
import { moveItemsOf, pidsOf, readPlaces, uidsOf } from '#main/localCopy/mails/mailPlaces.ts'
import { pidsWithDeletedMark } from '#main/localCopy/queue/ForeignDeletedMarks.ts'
import { headerRecordOf, parseHeadersBuffer } from '#main/mime/content/headerValues.ts'
import { extractHeaderString } from '#main/search/conditions/headerText.ts'
import { areBouncesCleanedUp, cleanUpBounce } from './bounceCleanup.ts'
import {
  heldArrivals,
  holdArrival,
  holdUnfinishedArrivals,
  readWaitingArrival,
  releaseArrival,
  type WaitingArrival,
} from './waitingArrivals.ts'

/**
 * Who acts on a mail that arrived, and where. Whatever stores fetched mails ends here, and for a mail that only got a
 * new row nobody acts.
 *
 * - A blocked sender's mail goes to Junk or Trash, but not out of a folder in NEVER_EMPTIED_BY_BLOCKS, and not once the
 *   user has filed it. Nobody else acts.
 * - The notifier tells of it (`folderAnnouncesNewMail`). If a rule moves it, the switch of the folder counts to which it
 *   goes, and that of its own once the move has failed.
 * - The rules run (`rulesRunInFolder`), and then the clean-up of a bounce.
 *
 * In a folder of another user or of everybody, only rules that name it change anything.
 *
 * Others read a mail as it is stored, and leave it as it is: its keys and reactions (`intake/pipeline/postWriteWork.ts`),
 * newsletters and read receipts (`intake/mailKind.ts`), answers to follow-ups (`triage/followUps/followUpJobs.ts`).
 */

const LONGEST_HOLD_MS = 7 * 24 * 60 * 60_000
/** While the app runs, for a body that is overdue. */
const LAST_CHANCE_MS = 60 * 60_000
/** Gathers the many body arrivals of a sync into one pass. */
const SETTLE_DELAY_MS = 1_000

interface ArrivedMail {
  pid: number
  uid: number
  from: unknown
  to: unknown
  cc: unknown
  bcc: unknown
  accountId: number
  mailboxId: string
  path: string
  specialUse: string | null
  isOfOthers: number
  isBounce: number | null
  /**
   * The user has read it on another device and filed it there, which is the last word. What the server or a program files
   * mostly comes unread.
   */
  wasFiled: boolean
}

const READ_ARRIVED_MAIL = `
  SELECT m.pid, m.uid, m.mail_from AS "from", m.mail_to AS "to", m.mail_cc AS cc, m.mail_bcc AS bcc,
    m.mail_account_id AS accountId, m.mailbox_id AS mailboxId, m.is_bounce AS isBounce,
    folder.path, folder.special_use AS specialUse, folder.is_of_others AS isOfOthers
  FROM mails m JOIN mailboxes folder ON folder.id = m.mailbox_id WHERE m.pid = ?`

/**
 * None when nobody is to act on it: the user's own answer, or a mail with another device's deletion mark, as he has moved
 * or deleted it there.
 */
function readArrivedMail(
  pid: number,
  readHeaders: () => string | undefined,
  wasRead: boolean,
): ArrivedMail | undefined {
  if (pidsWithDeletedMark(db, [pid]).size > 0) return undefined
  const mail = prepared<ArrivedMail>(db, READ_ARRIVED_MAIL).get(pid)
  if (!mail || isOwnAnswer(mail, readHeaders)) return undefined
  const isInInbox = [mail.path.toLowerCase(), folderRoleOf(mail.specialUse)].includes('inbox')
  return { ...mail, wasFiled: wasRead && !isInInbox }
}

/** By pid, how to tell of the newest mails that a rule is to move away: it may fail. Each holds its whole message. */
const untold = new Map<number, () => Promise<unknown>>()
const MOST_UNTOLD = 50

function endArrival(pid: number): void {
  untold.delete(pid)
  releaseArrival(pid)
}

/** For each new row of a fetched mail. Never rejects; a mail that nobody could act on yet is held. */
export async function actOnNewRow(
  pid: number,
  item: PreparedMailItem,
  folder: FolderContext,
  hasArrived: () => boolean,
): Promise<void> {
  try {
    await act(pid, item, folder, hasArrived)
  } catch (error) {
    console.error(`[arrivals] acting on mailPid ${pid} failed, it is held:`, error)
    guarded('[arrivals] it could not be held:', () => holdUnfinishedArrivals([pid]))
  }
}

async function act(
  pid: number,
  item: PreparedMailItem,
  folder: FolderContext,
  hasArrived: () => boolean,
): Promise<void> {
  const readHeaders = () => extractHeaderString(item.message)
  const wasRead = hasMailFlag(item.message.flags, 'seen')
  const mail = hasArrived() ? readArrivedMail(pid, readHeaders, wasRead) : undefined
  if (!mail) return releaseArrival(pid)
  if (isFromBlockedSender(mail)) return moveBlocked([mail])

  const meetsRules = rulesRunInFolder(mail.mailboxId, folder.mailbox.specialUse)
  const arrival = { pid, item, folder }
  const readRuleMove = async () => checkAutomationWouldMoveMail({ mailPid: pid, readHeaders })
  const outcome = await announceIfNewArrival(meetsRules ? { ...arrival, readRuleMove } : arrival)
  if (outcome === 'rule-moves') untold.set(pid, () => announceIfNewArrival(arrival))
  if (untold.size > MOST_UNTOLD) untold.delete(untold.keys().next().value!)
  if (!meetsRules) return releaseArrival(pid)
  // For a body that will never come, no arrival of one would start a pass.
  if ((await dealWith(mail, readHeaders, { mayWaitForBody: true })) === 'held') scheduleSettleArrivals()
}

/**
 * Some programs keep what is sent in the folder of the mail that it answers. No server has passed such a copy on; but on
 * Gmail, that is true of a mail to oneself, too.
 */
function isOwnAnswer({ from, to, cc, bcc }: ArrivedMail, readHeaders: () => string | undefined): boolean {
  const own = getAllOwnAddresses()
  const namesOwn = (column: unknown) =>
    addressesIn(column).some(entry => own.has(normalizeAddress(entry?.address) ?? ''))
  if (!namesOwn(from) || [to, cc, bcc].some(namesOwn)) return false
  const headers = readHeaders()
  return headers !== undefined && !/^received:/im.test(headers)
}

/** One that the user has filed counts as welcome. */
function isFromBlockedSender({ from, wasFiled }: ArrivedMail): boolean {
  return !wasFiled && addressesIn(from).some(sender => isEmailBlocked(sender?.address))
}

const addressesIn = (column: unknown) => parseRowJsonArray<{ address?: unknown } | null>(column)

/** The mails must be of one folder. While a sync has their account's connection, they wait; and after a failure, which is thrown. */
async function moveBlocked(mails: readonly ArrivedMail[]): Promise<void> {
  const { accountId, path, specialUse, isOfOthers } = mails[0]!
  const mayMove = !isOfOthers && !NEVER_EMPTIED_BY_BLOCKS.includes(folderRoleOf(specialUse))
  if (mayMove && (isAccountBatchSyncing(accountId) || isShuttingDown())) {
    for (const { pid } of mails) holdArrival(pid)
    return
  }
  if (mayMove) {
    const items = moveItemsOf(pidsOf(mails), uidsOf(mails), accountId, path)
    await moveBlockedContactMessagesToConfiguredFolder(items, {
      skipMoveBroadcast: true,
      history: { actor: 'system', reason: 'blocked_sender' },
    })
  }
  for (const { pid } of mails) endArrival(pid)
}

/** Has the rules act, and then the clean-up of a bounce; or all of it waits. */
async function dealWith(
  mail: ArrivedMail,
  readHeaders: () => string | undefined,
  options: { mayWaitForBody: boolean },
): Promise<'held' | 'done'> {
  const { pid, accountId, isBounce, isOfOthers, wasFiled } = mail
  const judgement = judgeMail(pid, readHeaders)
  const cleansUp =
    isBounce === 1 && !isOfOthers && !wasFiled && areBouncesCleanedUp() && isReport(readHeaders())
  const mustWait =
    isShuttingDown() ||
    (judgement && mustRulesWait(judgement, options)) ||
    (cleansUp && isAccountBatchSyncing(accountId))
  if (mustWait) {
    holdArrival(pid, readHeaders())
    return 'held'
  }
  if (judgement && judgement.results.length > 0) {
    // From here on, what they still have to do is noted by itself, so that a crash in between costs and doubles nothing.
    releaseArrival(pid)
    const isFine = await actOn(judgement, { wasFiled })
    const tell = isFine ? undefined : untold.get(pid)
    if (tell && (await isStillThere(mail))) await tell()
  }
  if (cleansUp) await guarded('[arrivals] the clean-up of a bounce failed:', () => cleanUpBounce(pid))
  endArrival(pid)
  return 'done'
}

/** The rule may have failed since another device has moved the mail. A server that does not answer says nothing of that. */
async function isStillThere({ pid, uid, accountId, mailboxId, path }: ArrivedMail): Promise<boolean> {
  if (readPlaces([pid])[0]?.mailboxId !== mailboxId) return false
  const look = (client: ImapFlow) =>
    inFolder(client, path, [], async () => !(await uidsGone(client, [uid])).has(uid))
  const failure = '[arrivals] could not look for a mail that a rule has not moved:'
  return guarded(failure, () => withImapClient(accountId, look, () => true), true)
}

const isReport = (headers = '') =>
  isStructuralBounce(headerRecordOf(parseHeadersBuffer(Buffer.from(headers))))

let settleTimer: NodeJS.Timeout | undefined

/** To be called whenever something that a mail may wait for has come or ended. */
export function scheduleSettleArrivals(): void {
  if (settleTimer || isShuttingDown()) return
  settleTimer = setTimeout(() => {
    settleTimer = undefined
    void settleArrivals()
  }, SETTLE_DELAY_MS).unref()
}

/** Acts on every held mail that need not wait any longer. Never rejects. */
export const settleArrivals = onePassPerServer(
  () => {
    // The next start goes on with them.
    if (isShuttingDown()) return []
    return guarded('[arrivals] held mails could not be read:', heldArrivals, []).map(held => held.accountId)
  },
  accountId => guarded('[arrivals] held mails failed:', () => settleOnce(accountId)),
)

async function settleOnce(accountId: number): Promise<void> {
  const blocked: ArrivedMail[] = []
  for (const { pid } of heldArrivals().filter(arrival => arrival.accountId === accountId)) {
    if (isShuttingDown()) return
    const held = readWaitingArrival(pid)
    if (!held) continue
    // One that fails stays held, and the others go on.
    await guarded(`[arrivals] held mailPid ${pid} failed:`, () => settleOne(pid, held, blocked))
    await yieldToEventLoop()
  }
  for (const mails of Map.groupBy(blocked, mail => mail.mailboxId).values()) await moveBlocked(mails)
}

/** By pid, since when this run of the app knows that the body is overdue. */
const overdueSince = new Map<number, number>()

/** The days may have passed with the computer off, or in the moment in which the clock was set. */
function hasWaitedInVain({ pid, heldAt }: WaitingArrival): boolean {
  if (wallAgeMs(heldAt) < LONGEST_HOLD_MS) return false
  const since = overdueSince.get(pid) ?? performance.now()
  overdueSince.set(pid, since)
  return performance.now() - since >= LAST_CHANCE_MS
}

async function settleOne(pid: number, held: WaitingArrival, blocked: ArrivedMail[]): Promise<void> {
  const readHeaders = () => held.headers ?? undefined
  const mail = held.isInPlace ? readArrivedMail(pid, readHeaders, held.wasRead === 1) : undefined
  if (!mail) {
    console.log('[arrivals] nobody acts on mailPid', pid, 'which waited: moved, deleted or an own answer')
    endArrival(pid)
  } else if (isAccountBatchSyncing(mail.accountId)) return
  else if (isFromBlockedSender(mail)) blocked.push(mail)
  else if (!rulesRunInFolder(mail.mailboxId)) endArrival(pid)
  else {
    const mayWaitForBody =
      held.isBodyPending === 1 && (hydratingAccounts.has(mail.accountId) || !hasWaitedInVain(held))
    await dealWith(mail, readHeaders, { mayWaitForBody })
  }
}
