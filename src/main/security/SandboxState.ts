import { handleRequest } from '#main/app/requests.ts'
import { store } from '#main/app/Store.ts'
import { app } from '#platform/app.ts'

const DISMISSED_FOR_KEY = 'sandboxNoticeDismissedFor'

/** Why pages run without the browser's sandbox: so does a package that cannot have one, or the user asked for it. */
type UnsandboxedReason = 'appimage' | 'switch'

export interface SandboxNotice {
  sandboxed: boolean
  reason: UnsandboxedReason | null
  /** The user has not dismissed the notice for this reason. */
  noticeDue: boolean
}

/** Null when the sandbox is on. */
export function unsandboxedReason(
  hasSwitch: boolean,
  platform: NodeJS.Platform,
  env: NodeJS.ProcessEnv,
): UnsandboxedReason | null {
  if (!hasSwitch) return null
  return platform === 'linux' && env.APPIMAGE ? 'appimage' : 'switch'
}

export function registerSandboxStateIpc(): void {
  const reason = unsandboxedReason(app.commandLine.has('no-sandbox'), process.platform, process.env)
  if (reason) console.warn(`[Security] The app runs without the renderer sandbox (${reason})`)

  handleRequest('security:get-sandbox-state', () => {
    try {
      const noticeDue = reason !== null && store.get(DISMISSED_FOR_KEY) !== reason
      return { sandboxed: reason === null, reason, noticeDue }
    } catch (error) {
      console.error('[Security] get-sandbox-state failed:', error)
      return { sandboxed: true, reason: null, noticeDue: false }
    }
  })
  handleRequest('security:dismiss-sandbox-notice', () => {
    if (!reason) return false
    try {
      store.set(DISMISSED_FOR_KEY, reason)
      return true
    } catch (error) {
      console.error('[Security] dismiss-sandbox-notice failed:', error)
      return false
    }
  })
}
