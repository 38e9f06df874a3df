/*
 * Builds securityAPI and setupAPI, the bridge functions for locking the app, the master password,
 * key notices, the first-run wizard and the end-user agreement. Most members are bound requests
 * that return the other side's answer. State that changes without a request arrives through
 * subscriptions, and two of these are wrapped to narrow what the page's callback is given or what
 * the page gets back. reportActivity is made with message and not with request.
 */
import type { Calls } from '../../calls.ts'

export function securityBridge(calls: Calls) {
  // Allowed by name only; neither group below has a method for it.
  calls.allow('remote-pictures:allow')
  return { securityAPI: securityGroup(calls), setupAPI: setupGroup(calls) }
}

/** App lock, master password, recovery key, and what the security settings show. */
function securityGroup({ request, message, subscription }: Calls) {
  // Bound once for the group; each call of onLockChanged then adds its callback through this same
  // function.
  const lockChanged = subscription('security:lock-changed')
  return {
    checkBiometricAvailable: request('security:check-biometric-available'),
    promptBiometric: request('security:prompt-biometric'),
    getDatabaseKey: request('security:get-database-key'),
    generateRecoveryPDF: request('security:generate-recovery-pdf'),
    isSecureStorageAvailable: request('security:is-secure-storage-available'),
    getSandboxState: request('security:get-sandbox-state'),
    dismissSandboxNotice: request('security:dismiss-sandbox-notice'),
    getNewKeyNotice: request('security:get-new-key-notice'),
    dismissNewKeyNotice: request('security:dismiss-new-key-notice'),
    isMasterPasswordSet: request('security:master-password-status'),
    setMasterPassword: request('security:master-password-set'),
    changeMasterPassword: request('security:master-password-change'),
    removeMasterPassword: request('security:master-password-remove'),
    verifyMasterPassword: request('security:master-password-verify'),
    getAutoLockSettings: request('security:auto-lock-get'),
    setAutoLockSettings: request('security:auto-lock-set'),
    onAutoLockSettingsChanged: subscription('security:auto-lock-settings-changed'),
    lockApp: request('security:lock'),
    reportActivity: message('security:activity'),
    /** The page gets this one boolean, whatever the event carries. */
    onLockChanged(callback: (state: { locked: boolean }) => void) {
      // The strict comparison means that only a real true counts as locked. A missing state, a
      // missing field or a value such as 1 reaches the callback as { locked: false }. What
      // lockChanged returns is handed on to the caller.
      return lockChanged(state => callback({ locked: state?.locked === true }))
    },
  }
}

/** The first-run wizard and the end-user agreement. */
function setupGroup({ request, subscription }: Calls) {
  // Kept apart from the returned object so that onNeedsFirstRunSetup can wrap it.
  const needsFirstRunSetup = subscription('needs-first-run-setup')
  return {
    checkNeeded: request('setup:check-needed'),
    checkAccountSetupNeeded: request('setup:check-account-setup-needed'),
    getEncryptionKeyForDisplay: request('setup:get-encryption-key-for-display'),
    complete: request('setup:complete'),
    eulaState: request('eula:get-state'),
    acceptEula: request('eula:accept'),
    declineEula: request('eula:decline'),
    openEula: request('eula:open'),
    // The braces drop whatever the subscription returns, in contrast to onLockChanged, so the page
    // gets no handle from this call.
    onNeedsFirstRunSetup(callback: () => void): void {
      needsFirstRunSetup(callback)
    },
  }
}
