import { guarded } from '#main/foundation/failures.ts'
import type { Handlers } from '#main/runtime/requests.ts'
import { store } from '#main/runtime/Store.ts'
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
function unsandboxedReason(): UnsandboxedReason | null {
  if (!app.commandLine.has('no-sandbox')) return null
  return process.platform === 'linux' && process.env.APPIMAGE ? 'appimage' : 'switch'
}

export function sandboxRequests() {
  const reason = unsandboxedReason()
  if (reason) console.warn(`[Security] The app runs without the renderer sandbox (${reason})`)

  return {
    'security:get-sandbox-state': () =>
      guarded(
        '[Security] get-sandbox-state failed:',
        () => {
          const noticeDue = reason !== null && store.get(DISMISSED_FOR_KEY) !== reason
          return { sandboxed: reason === null, reason, noticeDue }
        },
        { sandboxed: true, reason: null, noticeDue: false },
      ),
    'security:dismiss-sandbox-notice': () => {
      if (!reason) return false
      return guarded(
        '[Security] dismiss-sandbox-notice failed:',
        () => {
          store.set(DISMISSED_FOR_KEY, reason)
          return true
        },
        false,
      )
    },
  } satisfies Handlers
}
