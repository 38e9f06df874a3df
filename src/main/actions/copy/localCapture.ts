import { hydrateLocalBody } from '#main/bodies/fetch/storedBody.ts'
import { networkMonitor } from '#main/connections/NetworkMonitor.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { errorMessage, guarded } from '#main/foundation/failures.ts'
import { maskName } from '#main/foundation/log/logRedaction.ts'
import { bodyStateSql, MAX_EMAIL_SIZE_INITIAL_SYNC } from '#main/foundation/mails/MailBodyPlaceholders.ts'
import { chunkArray } from '#main/foundation/mails/sequenceSets.ts'
import { accountNameOf } from '#main/localCopy/accounts/MailAccountDAO.ts'
import { findFolder } from '#main/localCopy/folders/MailboxDAO.ts'
import type { StoredMessage } from '#main/localCopy/mails/LocalMailFiles.ts'
import type { Folder, MailPlace } from '#main/localCopy/mails/mailPlaces.ts'
import {
  byFolder,
  mailboxIdOf,
  partition,
  pidsBehindQueuedMoves,
  pidsOf,
} from '#main/localCopy/mails/mailPlaces.ts'
import { explainRefusal, readOnlyFolderError } from '#main/queue/refusalNotice.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import type { LocalTransferResult, LocalTransferSkip } from '../channels.ts'
import { addLocalTransferSkip, isAccountSkipReason } from '../shared/localFolderTransfer.ts'
import type { CaptureSession } from './LocalMailCapture.ts'
import { withSourceSession } from './LocalMailCapture.ts'

// What a move and a copy into Local Folders share: a mail can live there only together with its whole message.

/** The mails that stayed where they were, and why. */
export class KeptMails {
  readonly #pids = new Set<number>()
  readonly #skipped: LocalTransferSkip[] = []
  #error: string | undefined

  /** Without a reason when the user has been told it already. */
  add(
    mails: readonly { pid: number }[],
    reason?: LocalTransferSkip['reason'],
    detail: { accountName?: string; error?: unknown } = {},
  ): void {
    const fresh = mails.filter(mail => !this.#pids.has(mail.pid))
    for (const { pid } of fresh) this.#pids.add(pid)
    if (reason) addLocalTransferSkip(this.#skipped, reason, fresh.length, detail.accountName)
    if (detail.error) this.#error ??= errorMessage(detail.error)
  }

  result(copiedCount: number): LocalTransferResult {
    const error = copiedCount === 0 && this.#error
    return {
      success: copiedCount > 0,
      copiedCount,
      keptPids: [...this.#pids],
      skipped: this.#skipped,
      ...(error && { error }),
    }
  }
}

export function refusedTransfer(pids: readonly number[], error: string): LocalTransferResult {
  return { success: false, copiedCount: 0, keptPids: [...pids], skipped: [], error }
}

/**
 * The user may delete or rename the folder while its mails are downloaded, and no list would ever show a row written
 * into it. Call it in the transaction that writes the rows.
 */
export function assertTargetExists(target: Folder): void {
  if (!findFolder(mailboxIdOf(target))) throw new Error('Target is not a local folder')
}

export interface CapturedMail extends MailPlace {
  stored: StoredMessage
}

/** Another device may move or delete what has been downloaded and not been handed on. */
const MAILS_AT_ONCE = 25

/**
 * Downloads and stores the messages of server mails, folder by folder, and hands them to `take` while their
 * folder is still locked. `take` must not throw. What cannot be had is added to `kept`.
 */
export async function captureServerMails(
  purpose: 'move' | 'copy',
  mails: readonly MailPlace[],
  kept: KeptMails,
  take: (captured: CapturedMail[], session: CaptureSession) => Promise<void> | void,
): Promise<void> {
  // The row of a queued move lies in the new folder under the uid of the old one.
  const queued = pidsBehindQueuedMoves(pidsOf(mails), 'transfer into Local Folders')
  const [waiting, settled] = partition(mails, mail => queued.has(mail.pid))
  kept.add(waiting, 'pending-move')
  if (!networkMonitor.isOnline) return kept.add(settled, networkMonitor.isServerDown ? 'download' : 'offline')
  const [synced, unsynced] = partition(settled, mail => mail.uid > 0)
  kept.add(unsynced, 'download')

  const sizeOf = db.prepare<[number], number | null>('SELECT size FROM mails WHERE pid = ?').pluck()
  for (const { folder, mails: group } of byFolder(synced)) {
    const rows = group.map(mail => ({
      ...mail,
      identity: mail.messageId,
      size: sizeOf.get(mail.pid) ?? null,
    }))
    let left = group
    try {
      const outcome = await withSourceSession(folder.accountId, folder.path, async session => {
        if (purpose === 'move' && session.isReadOnly) {
          explainRefusal(folder.accountId, readOnlyFolderError())
          return kept.add(group)
        }
        for (const portion of chunkArray(rows, MAILS_AT_ONCE)) {
          const { captured, failed } = await session.capture(portion)
          for (const [pid, reason] of failed) kept.add([{ pid }], reason)
          const arrived = portion
            .filter(mail => captured.has(mail.pid))
            .map(mail => ({ ...mail, stored: captured.get(mail.pid)! }))
          if (arrived.length > 0) await take(arrived, session)
          left = left.slice(portion.length)
        }
      })
      if (outcome.ok) continue
      kept.add(
        left,
        outcome.reason,
        isAccountSkipReason(outcome.reason) ? { accountName: accountNameOf(folder.accountId) } : {},
      )
    } catch (error) {
      console.error(`Local Folders: transfer from ${maskName(folder.path)} failed:`, error)
      kept.add(left, 'download', { error })
    }
  }
}

/** For rows that went into Local Folders before their body was loaded. Returns at once. */
export function hydrateLocalBodiesInBackground(pids: readonly number[]): void {
  void guarded('Local Folders: loading bodies from stored messages failed:', async () => {
    const bodiless = db
      .prepare<[string, number], number>(`
        SELECT pid FROM local_mail_sources AS source JOIN mails USING (pid)
        WHERE pid IN (SELECT value FROM json_each(?)) AND source.size <= ? AND ${bodyStateSql('mail_body')} <> 'present'
      `)
      .pluck()
      .all(JSON.stringify(pids), MAX_EMAIL_SIZE_INITIAL_SYNC)
    for (const pid of bodiless) await hydrateLocalBody(pid)
    if (bodiless.length > 0) broadcast('refresh-all-mail-data-from-db')
  })
}
