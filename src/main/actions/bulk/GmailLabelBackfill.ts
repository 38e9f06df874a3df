import { randomUUID } from 'node:crypto'
import type { ImapFlow } from 'imapflow'
import { isSignInPaused } from '#main/connections/AccountSignInGate.ts'
import { networkMonitor } from '#main/connections/NetworkMonitor.ts'
import { withImapClient } from '#main/connections/withImapClient.ts'
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { normalizeImapflowValue } from '#main/foundation/flags/flagLists.ts'
import { mailboxPathSql } from '#main/foundation/mailboxIds.ts'
import { onePassAtATime } from '#main/foundation/onePassAtATime.ts'
import { wallAgeMs } from '#main/foundation/wallClock.ts'
import {
  gmailTagLabelsEnabled,
  labelTagAccountIds,
  writesGmailLabels,
} from '#main/localCopy/accounts/GmailAccount.ts'
import { pidsWithUnfinishedMoves } from '#main/localCopy/queue/movingMails.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import {
  type LabelWriteTarget,
  mailLabelState,
  writableLabelOf,
  writeTagLabels,
} from '#main/tags/gmail/GmailLabelWriter.ts'
import { TAGGED_MAILS_SQL } from '#main/tags/tagAssignments.ts'
import type { BulkJobAnswer } from '#main/triage/channels.ts'
import { runBulkRefsJob, whenMailsAreFree } from './bulkJob.ts'
import type { ChunkCounts } from './bulkWork.ts'
import { REF_COLUMNS_SQL, type ScopeMailRef, toScopeMailRef } from './scopeRefs.ts'

/**
 * A tag that reached Gmail as a keyword only, from another program or while the setting was off, does not show in
 * Gmail's own apps. This job gives such mails their label. It stores nothing of its own: the assignments whose label
 * was never seen are its list of work.
 */

const SYNC_TRIGGER_INTERVAL_MS = 10 * 60_000
const BLOCK_SIZE = 200

const UNSEEN_ASSIGNMENTS = `
  SELECT ${REF_COLUMNS_SQL}, ${mailboxPathSql('m.mailbox_id')} AS mailbox_path, mb.special_use, tmd.identity, tmd.tag_id
  FROM ${TAGGED_MAILS_SQL} LEFT JOIN mailboxes mb ON mb.id = m.mailbox_id
  WHERE tmd.mail_account_id = ? AND tmd.label_seen = 0 AND m.uid > 0
  ORDER BY m.date DESC, m.pid`

type UnseenRow = ScopeMailRef & { identity: string; tag_id: number }

interface Run {
  /** By the pid of the row that gets the labels. */
  targets: Map<number, LabelWriteTarget>
  /** The account or the network is gone; the remaining blocks are not run. */
  interrupted: boolean
}

/** What Gmail set no label for since the start, such as a mail that is gone from the server. */
const givenUp = new Set<string>()
let pausedByUser = false
let lastSyncStart = 0

/** Returns at once. "setting" says that the user switched the labels on for the account. */
export function scheduleGmailLabelBackfill(trigger: 'sync' | 'setting', accountId?: number): void {
  if (trigger === 'sync') {
    if (pausedByUser || wallAgeMs(lastSyncStart) < SYNC_TRIGGER_INTERVAL_MS) return
    lastSyncStart = Date.now()
  } else {
    pausedByUser = false
    for (const key of givenUp) if (key.startsWith(`${accountId}|`)) givenUp.delete(key)
  }
  void backfill()
}

const backfill = onePassAtATime(async () => {
  // The user may have cancelled the run before.
  if (!pausedByUser) await guarded('[gmail-labels] backfill failed:', runGmailLabelBackfill)
})

async function runGmailLabelBackfill(): Promise<void> {
  const jobId = `gmail-labels-${randomUUID()}`
  const result = await whenMailsAreFree(jobId, () => collectAndLabel(jobId))
  if (!result) return
  if (!('error' in result)) {
    pausedByUser ||= result.cancelled
    broadcast('gmail-label-backfill-finished', { jobId, result })
  } else if (result.error !== 'busy' && result.error !== 'offline') {
    console.warn(`[gmail-labels] backfill did not run: ${result.error}`)
  }
}

async function collectAndLabel(jobId: string): Promise<BulkJobAnswer | null> {
  if (!networkMonitor.isOnline) return null
  const run: Run = { targets: new Map(), interrupted: false }
  const refs: ScopeMailRef[][] = []
  for (const accountId of labelTagAccountIds(db)) {
    if (!gmailTagLabelsEnabled(db, accountId) || isSignInPaused(accountId)) continue
    const ifItFails = `[gmail-labels] could not collect the mails, account ${accountId} waits for the next run:`
    refs.push(await guarded(ifItFails, () => collectMails(accountId, run), []))
  }
  if (run.targets.size === 0) return null
  return runBulkRefsJob({
    jobId,
    action: 'gmailLabels',
    origin: 'gmailLabels',
    collect: async () => refs.flat(),
    custom: {
      chunkSize: BLOCK_SIZE,
      run: (block, { signal }) => labelBlock(block, run, signal),
      probe: true,
      reloadsList: false,
      report: () => (run.interrupted ? { extra: { interrupted: 1 } } : {}),
    },
  })
}

/** One row for each message, in an order in which a block touches few folders. */
async function collectMails(accountId: number, run: Run): Promise<ScopeMailRef[]> {
  const rows = await dbAsync.all<UnseenRow>(UNSEEN_ASSIGNMENTS, [accountId])
  // Until its replay such a row names its new folder with the UID of the old one.
  const behindMove = pidsWithUnfinishedMoves(
    db,
    rows.map(row => row.pid),
  )
  const wanted = rows.filter(
    ({ pid, identity, tag_id }) =>
      !behindMove.has(pid) &&
      !givenUp.has(givenUpKey(accountId, identity, tag_id)) &&
      writableLabelOf(tag_id),
  )
  const refs = Array.from(
    Map.groupBy(wanted, row => row.identity),
    ([identity, copies]) => {
      const ref = toScopeMailRef(copies.reduce((best, row) => (rowRank(row) < rowRank(best) ? row : best)))
      const tags = Array.from(new Set(copies.map(row => row.tag_id)), id => ({ id }))
      run.targets.set(ref.pid, { uid: ref.uid, uidValidity: ref.uid_validity, identity, tags })
      return ref
    },
  )
  return refs.sort((a, b) => a.mailbox_path.localeCompare(b.mailbox_path) || a.uid - b.uid)
}

function rowRank({ mailbox_path, special_use }: ScopeMailRef): number {
  const role = normalizeImapflowValue(special_use) || 'inbox'
  if (mailbox_path.toUpperCase() === 'INBOX') return 0
  if (role === 'inbox') return 1
  return ['sent', 'drafts', 'draft'].includes(role) ? 2 : 3
}

async function labelBlock(block: ScopeMailRef[], run: Run, signal: AbortSignal): Promise<ChunkCounts> {
  const accountId = block[0]!.mail_account_id
  const counts = { failed: 0, notRun: block.length }
  if (run.interrupted || !writesGmailLabels(db, accountId)) return counts

  const labelFolders = async (client: ImapFlow) => {
    for (const [path, refs] of Map.groupBy(block, ref => ref.mailbox_path)) {
      if (signal.aborted || run.interrupted) return
      const targets = refs.map(ref => run.targets.get(ref.pid)!)
      const states = await writeTagLabels(client, accountId, path, targets, {
        signal,
        labelUnseenOnly: true,
      })
      for (const { uid, identity } of targets) {
        const state = mailLabelState(states.get(uid))
        if (state === 'offline') run.interrupted = true
        if (state === 'labelled' || state === 'failed') counts.notRun--
        if (state !== 'failed') continue
        counts.failed++
        for (const [tagId, ofTag] of states.get(uid)!) {
          if (ofTag === 'failed') givenUp.add(givenUpKey(accountId, identity, tagId))
        }
      }
    }
  }
  await withImapClient(accountId, labelFolders, () => {
    run.interrupted = true
  })
  return counts
}

function givenUpKey(accountId: number, identity: string, tagId: number): string {
  return `${accountId}|${identity}|${tagId}`
}
