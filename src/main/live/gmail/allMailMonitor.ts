import type { ListResponse } from 'imapflow'
import { selectedHighestModseq } from '#main/connections/imapMailbox.ts'
import { closeWithGrace } from '#main/connections/imapOwnedClient.ts'
import { createDedicatedClientResult } from '#main/connections/useImapflow.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { errorMessage } from '#main/foundation/failures.ts'
import { forgetAllMailPath, resolveAllMailPath } from '#main/localCopy/folders/AllMailPath.ts'
import { listMailboxes } from '#main/localCopy/folders/MailboxListRoles.ts'
import { uidValidityOf } from '#main/localCopy/folders/UidGenerationGuard.ts'
import { debugSync } from '#main/sync/debugSync.ts'
import { resolveNewestUid } from '#main/sync/folder/NewestUid.ts'
import { followMissedDeletions, listenForChanges } from '../events/changeEvents.ts'
import { ensureState } from '../events/folderGeneration.ts'
import { Monitor, type MonitorRole, pause, type Watch } from '../monitors/Monitor.ts'
import { runAllMailPollPass } from './AllMailPoll.ts'
import { pollAllMailSoon, startPause } from './pollSoon.ts'

const POLL_MS = 15_000
const RECONNECT_MS = 10_000

/** Follows the flags and labels that are changed elsewhere, on all of a Gmail account's mail, and what is archived. */
export function startAllMailMonitor(
  accountId: number,
  onSignInRefused: MonitorRole['onSignInRefused'],
): Monitor {
  return new Monitor(accountId, {
    label: 'All Mail',
    reconnectDelayMs: () => RECONNECT_MS,
    onSignInRefused,

    async findPath() {
      let wasListed = true
      const list = async () => {
        const folders = await listMailboxesViaProbe(accountId)
        wasListed = folders !== null
        return folders
      }
      const path = await resolveAllMailPath(accountId, { db, listMailboxes: list })
      // Only the server can say that there is no such folder.
      if (path === null && !wasListed) throw new Error('The folders could not be listed')
      return path
    },

    async begin(watch, selected) {
      const highestModseq = selectedHighestModseq(watch.client)
      const { newestUid } = await resolveNewestUid(watch.client, selected, { mailboxPath: watch.path })
      // The cursor is what tells the folder's path while the app is offline.
      ensureState(watch, uidValidityOf(selected.uidValidity), newestUid)
      listenForChanges(watch)
      // A sync reads what has changed in this folder, and not what has left it.
      void followMissedDeletions(watch)
      void pollUntilClosed(watch, highestModseq)
    },

    onFailure(error) {
      if (error === undefined)
        console.error('[live] Failed to create allmail IMAP client for account', accountId)
      else console.error('allmail monitor open failed:', error)
      // Gmail renames the folder with the account's language.
      forgetAllMailPath(accountId)
    },
  })
}

/** Gmail does not push changes of labels, but mails that come and go mean some. */
async function pollUntilClosed(watch: Watch, selectModseq: bigint | undefined): Promise<void> {
  watch.client.on('exists', () => pollAllMailSoon(watch.accountId))
  while (!watch.signal.aborted) {
    const endOfPause = startPause(watch.accountId, watch.signal)
    await runAllMailPollPass(watch, selectModseq).catch(error =>
      debugSync('[allmail] poll failed:', errorMessage(error)),
    )
    await pause(POLL_MS, endOfPause)
  }
}

async function listMailboxesViaProbe(accountId: number): Promise<ListResponse[] | null> {
  const { client } = await createDedicatedClientResult(accountId)
  if (!client) return null
  const folders = await listMailboxes(client).catch(() => null)
  await closeWithGrace(client)
  return folders
}
