import { computed, onScopeDispose, shallowRef, watch } from 'vue'
import { accountNoticeLabel } from '#main/foundation/addresses/accountLabels.ts'
import type { SyncFrame, SyncProgress, SyncStage } from '#main/sync/channels.ts'
import { useEvent } from '#pages/composables/useEvent.ts'
import { useMailAccounts } from '#pages/composables/useMailAccounts.ts'
import { useToast } from '#pages/composables/useToast.ts'
import { t } from '#pages/i18n.ts'

/** A sync that never reports its end leaves the mark turning for this long. */
const SYNC_WATCHDOG_MS = 300_000
/** These prove that an account works again; a long sync brings mail long before it ends. */
const RECOVERED: readonly SyncStage[] = ['mailbox-metadata-start', 'account-complete']

export const syncingAccounts = shallowRef<ReadonlySet<number>>(new Set())
export const isSyncing = computed(() => syncingAccounts.value.size > 0)
export const syncProgress = shallowRef<SyncProgress | null>(null)
/** Why an account cannot be synced, by its id. The user has been told of each one in here. */
export const accountSyncFailure = shallowRef<ReadonlyMap<number, string>>(new Map())

/** By account. */
const failureToasts = new Map<number, number>()
let watchdog: ReturnType<typeof setTimeout> | undefined

/** Follows the syncs that the user should see, for as long as the main window lives. */
export function followSync(): void {
  const isVisible = (frame: SyncFrame) => !frame.isBackgroundHydration && !frame.quiet
  const begin = (accountId: number) => showSyncing(syncingAccounts.value.union(new Set([accountId])))
  const end = (accountId: number) => showSyncing(syncingAccounts.value.difference(new Set([accountId])))
  useEvent('imap-sync-start', frame => isVisible(frame) && begin(frame.accountId))
  useEvent('imap-sync-done', frame => isVisible(frame) && end(frame.accountId))
  useEvent('imap-sync-progress', progress => {
    if (progress.isBackgroundHydration || progress.isOnDemand) return
    if (!progress.quiet) {
      // A window that opens in the middle of a sync learns of it here.
      if (progress.accountId && !syncingAccounts.value.has(progress.accountId)) begin(progress.accountId)
      syncProgress.value = progress
    }
    if (RECOVERED.includes(progress.stage)) clearAccountSyncFailure(progress.accountId)
    if (progress.stage === 'account-failed') handleAccountFailed(progress)
  })
  useEvent('imap-sync-reset', () => {
    showSyncing(new Set())
    accountSyncFailure.value = new Map()
  })
  watch(useMailAccounts().accounts, accounts => {
    const removed = new Set(accountSyncFailure.value.keys()).difference(new Set(accounts.map(({ id }) => id)))
    for (const id of removed) clearAccountSyncFailure(id)
  })
  onScopeDispose(() => clearTimeout(watchdog))
}

function showSyncing(accountIds: ReadonlySet<number>): void {
  syncingAccounts.value = accountIds
  clearTimeout(watchdog)
  if (accountIds.size === 0) {
    syncProgress.value = null
    return
  }
  watchdog = setTimeout(() => {
    console.warn('[useMail] Sync timeout reached, forcing reset of sync state')
    showSyncing(new Set())
  }, SYNC_WATCHDOG_MS)
}

function clearAccountSyncFailure(accountId: number | undefined): void {
  const others = new Map(accountSyncFailure.value)
  if (accountId === undefined || !others.delete(accountId)) return
  accountSyncFailure.value = others
  useToast().remove(failureToasts.get(accountId) ?? 0)
  failureToasts.delete(accountId)
}

function handleAccountFailed(failure: SyncProgress): void {
  const { accountId, nextRetryMs = 0, isAuthFailure, credentialsMissing, reauthRequired, isSilent } = failure
  // Such an account tries again by itself.
  if (nextRetryMs > 0 && !isSilent) return
  // Of these the user has heard with the first refusal.
  if (isAuthFailure || credentialsMissing || reauthRequired) return
  const message = failureText(failure)
  if (accountId !== undefined) {
    const isKnown = accountSyncFailure.value.has(accountId)
    accountSyncFailure.value = new Map(accountSyncFailure.value).set(accountId, message)
    // The mark beside the account is enough for a server that may be back soon, unless the user waits for its mail.
    if (isSilent) return void (failure.isAwaited && useToast().warning(message))
    if (isKnown) return
  }
  const toastId = useToast().add({ type: 'error', timeoutMs: 0, message })
  if (accountId !== undefined) failureToasts.set(accountId, toastId)
}

function failureText(failure: SyncProgress): string {
  const account = labelOf(failure)
  if (failure.bridgeTrustProblem === 'cert-changed')
    return t('syncFailure.bridgeCertChangedToast', { account })
  if (failure.bridgeTrustProblem === 'host-not-loopback') return t('syncFailure.bridgeHostToast', { account })
  if (failure.certificateProblem === 'hostname' && failure.certificateNames?.length)
    return `${account}: ${t('certificateProblem.renamed', { names: failure.certificateNames.join(', ') })}`
  if (failure.certificateProblem) return t('certificateProblem.syncToast', { account })
  return t(failure.isSilent ? 'syncFailure.noAnswer' : 'syncFailure.permanentToast', { account })
}

/** By its address: the name is the user's own, and stands in each of the accounts. */
const labelOf = ({ accountId, accountEmail, accountName = '' }: SyncProgress) =>
  accountNoticeLabel(accountId, useMailAccounts().accounts.value, accountEmail?.trim() || accountName.trim())
