import type { ImapFlow } from 'imapflow'
import { permittedKeywordSpelling } from '#main/connections/imapMailbox.ts'
import { storeFlagsChunkedOrThrow } from '#main/connections/imapStoreOps.ts'
import { withImapClient } from '#main/connections/withImapClient.ts'
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { guarded } from '#main/foundation/failures.ts'
import { formatMailboxId } from '#main/foundation/mailboxIds.ts'
import { parseRowFlagsArray } from '#main/foundation/rowShaping.ts'
import { findFolder, folderRoleOf } from '#main/localCopy/folders/MailboxDAO.ts'
import { inFolder, remapIfRenumbered } from '#main/localCopy/folders/serverFolders.ts'
import { pidsOf, uidsOf } from '#main/localCopy/mails/mailPlaces.ts'
import {
  JUNK_KEYWORDS,
  JUNK_MARK_KEYWORDS,
  NOT_JUNK_FALLBACK_KEYWORD,
  NOT_JUNK_KEYWORDS,
  NOT_JUNK_MARK_KEYWORD,
} from '#main/tags/marks/JunkKeywords.ts'
import { changeRowFlags } from '../flags/rowFlags.ts'
import type { MovedMail } from '../move/moveSteps.ts'
import type { MoveOrder } from '../move/queuedHalves.ts'
import type { JunkFlagMode } from './JunkVerdictMemory.ts'
import { junkKeywordChange, noteJunkChange, takeJunkChangeToUndo } from './JunkVerdictMemory.ts'

// A move into or out of the spam folder tells other programs the user's verdict by keywords. Many servers refuse
// keywords, so a failure here is logged and never fails the move.

interface VerdictOptions {
  /** Parallel to the uids. */
  pids?: readonly (number | null | undefined)[]
  /** Takes back what the undone move changed, instead of giving the opposite verdict. */
  undo?: boolean
}

interface Marked {
  uid: number
  pid: number
}

/** For mails that have just arrived in the target of a move, when that carries a verdict. Never rejects. */
export async function pushJunkVerdict(
  moved: readonly MovedMail[],
  { target, junkFlagMode, history }: MoveOrder,
): Promise<void> {
  if (!junkFlagMode || moved.length === 0) return
  const arrived = moved.map(mail => ({ uid: mail.newUid, uidValidity: mail.newUidValidity }))
  const push = (client: ImapFlow) =>
    inFolder(client, target.path, arrived, () =>
      giveVerdict(client, junkFlagMode, uidsOf(arrived), { pids: pidsOf(moved), undo: history.isUndo }),
    )
  try {
    await withImapClient(target.accountId, push, () => {})
  } catch (error) {
    remapIfRenumbered(error, target, { notify: false })
    console.warn('[JunkFlags] junk keywords failed', error)
  }
}

/** The verdict of a queued move; earlier versions wrote `removeJunkFlags`. */
export function resolveJunkFlagMode(payload: {
  junkFlagMode?: unknown
  removeJunkFlags?: unknown
}): JunkFlagMode | undefined {
  if (payload.junkFlagMode === 'mark' || payload.junkFlagMode === 'clear') return payload.junkFlagMode
  return payload.removeJunkFlags === true ? 'clear' : undefined
}

/** By its role alone: servers give the folder many names. */
export function isJunkMailbox(accountId: number, path: string): boolean {
  return ['junk', 'spam'].includes(folderRoleOf(findFolder(formatMailboxId(path, accountId))?.special_use))
}

/** The uids are those of the folder that the caller has locked and selected: the target of the move. */
export async function giveVerdict(
  client: ImapFlow,
  mode: JunkFlagMode,
  uids: readonly number[],
  { pids, undo }: VerdictOptions,
): Promise<void> {
  const mails = uids.map((uid, index) => ({ uid, pid: pids?.[index] ?? 0 }))
  if (mails.length === 0) return
  await guarded('[JunkFlags] could not note the keywords on the rows', () =>
    undo ? revertVerdict(client, mode, mails) : pushVerdict(client, mode, mails),
  )
}

async function pushVerdict(client: ImapFlow, mode: JunkFlagMode, mails: Marked[]): Promise<void> {
  const taken = (keywords: readonly string[]) =>
    keywords.flatMap(keyword => permittedKeywordSpelling(client, keyword) ?? [])
  const toAdd =
    mode === 'mark'
      ? taken(JUNK_MARK_KEYWORDS)
      : taken([NOT_JUNK_MARK_KEYWORD, NOT_JUNK_FALLBACK_KEYWORD]).slice(0, 1)
  if (toAdd.length === 0) console.warn(`[JunkFlags] the folder takes none of the keywords to ${mode} spam`)
  const before = await dbAsync.all<{ pid: number; flags: string }>(
    'SELECT pid, flags FROM mails WHERE pid IN (SELECT value FROM json_each(?))',
    [JSON.stringify(pidsOf(mails))],
  )
  const add = await store(client, mails, toAdd, 'add')
  // A keyword of the other side would outweigh the verdict in some programs.
  const remove = await store(client, mails, mode === 'mark' ? NOT_JUNK_KEYWORDS : JUNK_KEYWORDS, 'remove')
  for (const { pid, flags } of before)
    noteJunkChange(pid, mode, junkKeywordChange(parseRowFlagsArray(flags), add, remove))
  await changeRowFlags(pidsOf(mails), { add, remove })
}

async function revertVerdict(client: ImapFlow, mode: JunkFlagMode, mails: Marked[]): Promise<void> {
  const noted = mails.flatMap(mail => {
    const change = takeJunkChangeToUndo(mail.pid, mode)
    return change ? [{ ...mail, change }] : []
  })
  for (const group of Map.groupBy(noted, ({ change }) => JSON.stringify(change)).values()) {
    const { added, removed } = group[0]!.change
    const remove = await store(client, group, added, 'remove')
    const add = await store(client, group, removed, 'add')
    await changeRowFlags(pidsOf(group), { add, remove })
  }
}

/** Returns the keywords when the server took them, else none. */
async function store(
  client: ImapFlow,
  mails: Marked[],
  keywords: readonly string[],
  operation: 'add' | 'remove',
): Promise<readonly string[]> {
  const outcome = await guarded(`[JunkFlags] the server did not ${operation} the keywords:`, () =>
    storeFlagsChunkedOrThrow(client, uidsOf(mails), [...keywords], operation),
  )
  return outcome === 'stored' ? keywords : []
}
