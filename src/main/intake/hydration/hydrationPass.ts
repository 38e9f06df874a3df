/*
 * Leases the account's pooled connection, works through the queued folders for their small mails,
 * then fetches the large ones those runs set aside. A FolderRun does the locking, fetching and
 * settling for one folder; the code here decides the order and which connection each run gets. Two
 * workers may draw from one array of folders and fill the same map of large mails, so the large
 * phase begins only when both have ended. `pass.extraClient` serves the second worker first and
 * the large mails later.
 */
import { buildImapClientAsync } from '#main/connections/imapClientBuilder.ts'
import { isConnectionLimitReached } from '#main/connections/imapErrors.ts'
import { closeWithGrace, logClientErrors } from '#main/connections/imapOwnedClient.ts'
import { leaseImapClient, releaseImapClient } from '#main/connections/useImapflow.ts'
import { guarded } from '#main/foundation/failures.ts'
import type { MailAccount } from '#main/foundation/records/MailAccount.ts'
import { getCredentialRowForMailAccount } from '#main/localCopy/accounts/MailAccountCredentialsDAO.ts'
import { findAccount } from '#main/localCopy/accounts/MailAccountDAO.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { FolderRun, type HydrationConnection, type PassAccount, reportHydration } from './hydrationFolder.ts'
import {
  degradedToSingleConnection,
  type FolderEntry,
  folderNameOf,
  type HydrationPass,
  queuedUidCount,
  shouldContinue,
} from './hydrationState.ts'

// One pass over an account's queue: folder by folder on the pooled connection, for a large backlog beside it on
// a second one, and the large mails last, which may take minutes each: on a connection of their own, since the user's
// changes share the pooled one.

const FIRST_FOLDERS = ['INBOX', 'Sent', 'Drafts']
/** They limit connections tightly. */
const SINGLE_CONNECTION_PROVIDERS = ['gmail', 'google', 'microsoft365', 'outlook', 'icloud', 'protonmail']
const SECOND_CONNECTION_MIN_PENDING = 500

/** The two connections never share a folder. */
function shouldAttemptSecondConnection({ accountId, queue }: HydrationPass, provider: string): boolean {
  if (SINGLE_CONNECTION_PROVIDERS.includes(provider) || degradedToSingleConnection.has(accountId))
    return false
  // Two folders with 300 and 200 waiting mails qualify; a single folder with 900 does not, as the
  // second connection would find nothing to take.
  return queue.size >= 2 && queuedUidCount(queue) >= SECOND_CONNECTION_MIN_PENDING
}

/** What it leaves undone stays in the pass's queue. */
export async function runHydrationPass(pass: HydrationPass): Promise<void> {
  const { accountId } = pass
  const mailAccount = shouldContinue(pass) && findAccount(accountId)
  if (!mailAccount) return
  const pooled: HydrationConnection = {
    client: await leaseImapClient(accountId),
    // Once a lease has failed, `client` stays null and later calls return at once: the remaining
    // runs fetch nothing and their mails stay queued.
    async reacquire() {
      if (!pooled.client) return
      releaseImapClient(accountId, pooled.client, { forceClose: true })
      // Cleared before the new lease, so that if this throws, the `finally` below does not release
      // the same client twice.
      pooled.client = null
      pooled.client = await leaseImapClient(accountId)
    },
  }
  try {
    if (pooled.client) await workOnFolders(pass, mailAccount, pooled)
  } finally {
    releaseImapClient(accountId, pooled.client)
  }
}

async function workOnFolders(pass: HydrationPass, mailAccount: MailAccount, pooled: HydrationConnection) {
  const { accountId, queue } = pass
  const provider = getCredentialRowForMailAccount(accountId)?.provider?.toLowerCase() ?? ''
  const account: PassAccount = {
    mailAccount,
    isGmail: ['gmail', 'google'].includes(provider),
    largeUids: new Map(),
  }
  pass.announced = true
  broadcast('imap-sync-start', { isBackgroundHydration: true, accountId })
  reportHydration(mailAccount, { stage: 'account-start' })

  const folders = [...queue.values()].sort((a, b) => priorityOf(a) - priorityOf(b))
  // Not awaited yet: it pauses while its client is built, so the loop below takes the first
  // folder.
  const second = shouldAttemptSecondConnection(pass, provider) && runExtraWorker(pass, account, folders)
  while (folders.length > 0 && shouldContinue(pass)) {
    await new FolderRun(pass, account, folders.shift()!, pooled).fetchSmallMails()
  }
  // The worker may still be adding large mails to the map, and must close its client before
  // `connectExtra` puts another in `pass.extraClient`.
  await second

  const total = [...account.largeUids.values()].reduce((sum, uids) => sum + uids.size, 0)
  if (total === 0 || !shouldContinue(pass)) return
  const own = await guarded(
    '[Background Hydration] Large mails come over the shared connection:',
    () => connectExtra(pass),
    null,
  )
  for (const entry of account.largeUids.keys()) {
    const { mailboxId, mailboxPath } = entry
    const processed = pass.largePhase?.processed ?? 0
    // The count runs on across folders: with 2 large mails in the first and 3 in the second, the
    // second starts at 2 of 5.
    pass.largePhase = { mailboxId, mailboxPath, processed, total, isApart: own !== null }
    await new FolderRun(pass, account, entry, own ?? pooled).fetchLargeMails()
  }
  await closeExtra(pass)
}

/** Beside the pooled one. Whoever stops the pass closes it. */
async function connectExtra(pass: HydrationPass): Promise<HydrationConnection> {
  const client = await buildImapClientAsync(pass.accountId)
  if (!client) throw new Error('no client')
  logClientErrors(client, 'Background Hydration')
  // Set before connecting, so that a stop can also close a client that is still on its way.
  pass.extraClient = client
  await client.connect()
  const extra: HydrationConnection = {
    client,
    // No replacement here: the run ends as 'client-lost', and the second worker hands its folder
    // back.
    async reacquire() {
      extra.client = null
    },
    isFatal: isConnectionLimitReached,
  }
  return extra
}

async function closeExtra(pass: HydrationPass): Promise<void> {
  const client = pass.extraClient
  // Emptied before the wait, so that a second call meanwhile finds nothing to close.
  pass.extraClient = null
  if (client) await closeWithGrace(client)
}

function priorityOf({ mailboxPath }: FolderEntry): number {
  const rank = FIRST_FOLDERS.indexOf(folderNameOf(mailboxPath))
  return rank < 0 ? FIRST_FOLDERS.length : rank
}

/** Takes folders from the same list as the pooled connection, and puts back the one it cannot finish. */
async function runExtraWorker(
  pass: HydrationPass,
  account: PassAccount,
  folders: FolderEntry[],
): Promise<void> {
  const hasWork = () => folders.length > 0 && shouldContinue(pass)
  try {
    const extra = await connectExtra(pass)
    while (hasWork()) {
      // No await lies between the check and this shift, so both workers can never get the same
      // folder.
      const entry = folders.shift()!
      const outcome = await new FolderRun(pass, account, entry, extra).fetchSmallMails()
      if (outcome === 'completed') continue
      folders.push(entry)
      if (outcome === 'fatal') throw new Error('connection limit hit')
      return
    }
  } catch (error) {
    // A stop closes this client, so an error after it does not count against the account.
    if (pass.stopped) return
    degradedToSingleConnection.add(pass.accountId)
    console.warn(
      `[Background Hydration] Extra connection failed, account ${pass.accountId} stays on one:`,
      error,
    )
  } finally {
    await closeExtra(pass)
  }
}
