import { setTimeout as sleep } from 'node:timers/promises'
import { onConnectionSettingsChanged } from '#main/connections/AccountConnectionRevision.ts'
import { imapGate, isSignInPaused, type SignInPauseCause } from '#main/connections/AccountSignInGate.ts'
import { describeImapError } from '#main/connections/imapErrors.ts'
import { clearGmailDetectionCache, isGmailAccount } from '#main/connections/providerProfile.ts'
import { isAccountDeleted, isShuttingDown } from '#main/connections/SyncState.ts'
import { provideWaitingConnections } from '#main/connections/useImapflow.ts'
import { guarded } from '#main/foundation/failures.ts'
import { getStoredCredentialsForMailAccount } from '#main/localCopy/accounts/MailAccountCredentialsDAO.ts'
import { findAll } from '#main/localCopy/accounts/MailAccountDAO.ts'
import { forgetAllMailPath } from '#main/localCopy/folders/AllMailPath.ts'
import { invalidateMailboxListCache } from '#main/localCopy/folders/MailboxListCache.ts'
import { runEvery } from '#main/runtime/runEvery.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { requestCatchUp } from '#main/sync/recovery/AccountCatchUp.ts'
import { startAllMailMonitor } from '../gmail/allMailMonitor.ts'
import { forgetConnectionStatus, hasConnectionStatus, updateConnectionStatus } from './connectionStatus.ts'
import { createFolderPoll, FOLDER_STATUS_POLL_MS } from './folderPoll.ts'
import { startInboxMonitor } from './inboxMonitor.ts'
import { type AccountMonitors, liveInboxClient, running } from './runningMonitors.ts'

/** Starts, checks and ends the connections on which every account waits for its server's news. */

const CREDENTIALS_CHECK_MS = 15_000
const SETTINGS_RESTART_DEBOUNCE_MS = 300
/** After a retry that a manual sync asked for, that sync's own connection gets the attempt. */
const RESUME_MS = { lifted: 500, retry: 3_000 }
const SETTLED_LOOK_EVERY_MS = 100

interface RecoveryResult {
  kept: number[]
  restarted: number[]
  skipped: number[]
}

/** Their secrets could not be read, as while the keyring is locked. */
const withoutCredentials = new Set<number>()
/** For accounts that wait for credentials, for the end of a pause, or for their settings to settle. */
const plannedStarts = new Map<number, NodeJS.Timeout>()
let isStarted = false
let recovery: Promise<RecoveryResult> | null = null

/** Subscribes to what restarts or ends the monitors' connections; once, as the app loads. */
export function followAccountChanges(): void {
  provideWaitingConnections(async accountId => (await running.get(accountId)?.inbox.giveWay()) ?? false)
  onConnectionSettingsChanged(({ accountId }) => {
    invalidateMailboxListCache(accountId)
    forgetCaches(accountId)
    planRestart(accountId, SETTINGS_RESTART_DEBOUNCE_MS)
  })
  imapGate.onChange(({ type, accountId }) => {
    if (type !== 'rejected' && !running.has(accountId)) planRestart(accountId, RESUME_MS[type])
  })
}

/** Starts the monitors of every account that has no working one. Does not wait for them; never throws. */
export function startImapLiveSyncForAccounts(onlyAccountIds?: readonly number[]): void {
  isStarted = true
  for (const accountId of imapAccountIds()) {
    if ((onlyAccountIds && !onlyAccountIds.includes(accountId)) || liveInboxClient(accountId)) continue
    guarded('startImapLiveSyncForAccounts failed:', () => restart(accountId))
  }
}

/** After an account's credentials were saved. */
export function addAccountMonitor(accountId: number): void {
  if (isStarted) startImapLiveSyncForAccounts([accountId])
}

function imapAccountIds(): number[] {
  const accounts = guarded('[live] could not list the accounts:', findAll, [])
  return accounts.filter(({ isLocal }) => !isLocal).map(({ id }) => id)
}

function restart(accountId: number): void {
  void teardown(accountId)
  if (isShuttingDown() || isAccountDeleted(accountId)) return
  const credentials = getStoredCredentialsForMailAccount(accountId)
  if (!credentials?.incoming_server || !credentials.incoming_username) {
    withoutCredentials.add(accountId)
    planRestart(accountId, CREDENTIALS_CHECK_MS)
    return
  }
  if (withoutCredentials.delete(accountId)) requestCatchUp(accountId)
  const onSignInRefused = (cause: SignInPauseCause, error?: unknown) =>
    pauseLiveSyncForSignIn(accountId, cause, error)
  const monitors: AccountMonitors = {
    inbox: startInboxMonitor(accountId, onSignInRefused),
    ended: new AbortController(),
  }
  running.set(accountId, monitors)
  if (isGmailAccount(accountId)) {
    monitors.allMail = startAllMailMonitor(accountId, onSignInRefused)
    return
  }
  const poll = createFolderPoll(accountId, monitors.ended.signal)
  const job = runEvery(FOLDER_STATUS_POLL_MS, 'folder poll', () => poll(monitors.inbox.client))
  monitors.ended.signal.addEventListener('abort', job.stop)
}

function planRestart(accountId: number, delayMs: number): void {
  if (!isStarted || isShuttingDown()) return
  clearTimeout(plannedStarts.get(accountId))
  const start = () => {
    plannedStarts.delete(accountId)
    if (!imapAccountIds().includes(accountId)) return
    forgetConnectionStatus(accountId)
    guarded(`[live] restart failed for account ${accountId}:`, () => restart(accountId))
  }
  plannedStarts.set(accountId, setTimeout(start, delayMs).unref())
}

/** No timer is armed: the batch sync makes the attempts that the gate lets through. */
function pauseLiveSyncForSignIn(accountId: number, cause: SignInPauseCause, error?: unknown): void {
  // What was refused may be the settings that are about to be replaced.
  const hasNewSettings = plannedStarts.has(accountId)
  void teardown(accountId)
  if (hasNewSettings) return planRestart(accountId, SETTINGS_RESTART_DEBOUNCE_MS)
  const pause = imapGate.pause(accountId)
  const signInCause = pause?.cause ?? cause
  const text = pause?.detail || describeImapError(error, '') || signInCause
  updateConnectionStatus({ accountId, status: 'error', error: text, signInCause })
}

/** Everything has stopped when it returns; the promise only waits for the logouts. */
async function teardown(accountId: number, graceMs?: number): Promise<void> {
  const monitors = running.get(accountId)
  running.delete(accountId)
  clearTimeout(plannedStarts.get(accountId))
  plannedStarts.delete(accountId)
  monitors?.ended.abort()
  await Promise.all([monitors?.inbox.stop(graceMs), monitors?.allMail?.stop(graceMs)])
}

function forgetCaches(accountId: number): void {
  clearGmailDetectionCache(accountId)
  forgetAllMailPath(accountId)
}

/** For an account that is being removed. */
export async function stopAccountMonitor(accountId: number): Promise<void> {
  await teardown(accountId)
  forgetCaches(accountId)
  forgetConnectionStatus(accountId)
  broadcast('imap-sync-reset')
}

/** At shut-down, which keeps new monitors from starting. */
export async function stopAllImapLiveSync(): Promise<void> {
  await Promise.all([...running.keys(), ...plannedStarts.keys()].map(accountId => teardown(accountId)))
}

/**
 * After a sleep or an outage: replaces at once every monitor that does not answer, where its own
 * time-outs would take minutes. `waitConnectedMs` also waits that long for the new ones to settle. A
 * call during a recovery gets the result of that one.
 */
export function recoverLiveSyncConnections({ waitConnectedMs = 0 } = {}): Promise<RecoveryResult> {
  recovery ??= runLiveSyncRecovery(waitConnectedMs).finally(() => {
    recovery = null
  })
  return recovery
}

async function runLiveSyncRecovery(waitConnectedMs: number): Promise<RecoveryResult> {
  const result: RecoveryResult = { kept: [], restarted: [], skipped: [] }
  if (isShuttingDown()) return result
  await Promise.all(
    imapAccountIds().map(async accountId => result[await recoverAccount(accountId)].push(accountId)),
  )
  const deadline = performance.now() + waitConnectedMs
  while (!result.restarted.every(hasConnectionStatus) && !isShuttingDown() && performance.now() < deadline) {
    await sleep(SETTLED_LOOK_EVERY_MS)
  }
  return result
}

async function recoverAccount(accountId: number): Promise<keyof RecoveryResult> {
  if (isSignInPaused(accountId) || plannedStarts.has(accountId) || isAccountDeleted(accountId))
    return 'skipped'
  const monitors = running.get(accountId)
  if (monitors) {
    const { inbox, allMail } = monitors
    const answers = await Promise.all([inbox.probe(), !allMail || allMail.hasEnded || allMail.probe()])
    if (answers.every(Boolean)) return 'kept'
    // Somebody else ended or replaced them during the probe.
    if (running.get(accountId) !== monitors) return 'skipped'
  }
  void teardown(accountId, 0)
  forgetConnectionStatus(accountId)
  restart(accountId)
  return 'restarted'
}
