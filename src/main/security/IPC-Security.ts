import { registerLockRequests } from './lockRequests.ts'
import { registerMasterPasswordRequests } from './masterPassword/masterPasswordRequests.ts'
import { registerRecoveryKeyRequests } from './recoveryKey/recoveryKeyRequests.ts'
import { registerSandboxStateIpc } from './SandboxState.ts'
import { registerSetupRequests } from './setup/setupRequests.ts'

/** Everything that the lock screen, the security settings and the first-run wizard ask; before the first window opens. */
export function registerSecurityRequests(): void {
  registerSandboxStateIpc()
  registerRecoveryKeyRequests()
  registerSetupRequests()
  registerMasterPasswordRequests()
  registerLockRequests()
}
