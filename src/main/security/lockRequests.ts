/*
 * Handlers through which pages lock the app, read and change the auto-lock settings and ask for
 * biometrics. Settings live in the store, and a change is also broadcast, so that windows can
 * follow it. The biometric answers keep two things apart: whether the request could be carried
 * out, and what came of it.
 */
import { answerOrFailure, errorMessage } from '#main/foundation/failures.ts'
import { revealMainWindow } from '#main/runtime/mainWindowState.ts'
import type { Handlers } from '#main/runtime/requests.ts'
import { store } from '#main/runtime/Store.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { biometrics } from '#platform/biometrics.ts'
import { boundedTimeout, DEFAULT_TIMEOUT_MINUTES, lockApp } from './AppLockMain.ts'
import type { BiometricAvailability, BiometricResult } from './channels.ts'

export const lockRequests = {
  'security:lock': () => {
    const locked = lockApp('requested by a window')
    // Whoever locks from another window may want to type the password at once.
    if (locked) revealMainWindow()
    // Success is true even when lockApp did not lock; only locked tells the difference.
    return { success: true as const, locked }
  },

  'security:auto-lock-get': () =>
    answerOrFailure('[Security] Failed to get auto-lock settings:', () => ({
      success: true,
      enabled: store.get('autoLockEnabled') === true,
      timeout: Number(store.get('autoLockTimeout')) || DEFAULT_TIMEOUT_MINUTES,
    })),
  'security:auto-lock-set': (_event, settings) =>
    answerOrFailure('[Security] Failed to set auto-lock settings:', () => {
      // Anything but a real true switches it off, just as the getter reads it.
      const enabled = settings.enabled === true
      const timeout = boundedTimeout(settings.timeout)
      store.set('autoLockEnabled', enabled)
      store.set('autoLockTimeout', timeout)
      // Sends the bounded timeout that was stored, which may differ from the one the page asked
      // for.
      broadcast('security:auto-lock-settings-changed', { enabled, timeout })
      return { success: true }
    }),

  'security:check-biometric-available': biometricAvailability,
  'security:prompt-biometric': (_event, reason) => promptBiometric(reason),
} satisfies Handlers

function biometricAvailability(): BiometricAvailability {
  if (process.platform === 'darwin') {
    return { success: true, available: biometrics.canPrompt(), type: 'touchid' }
  }
  // Having no biometrics is a valid answer, so success stays true and the reason says why.
  const reason = `Biometric authentication not available on ${process.platform}`
  return { success: true, available: false, type: null, reason }
}

/** It tells the page who is there, and opens nothing. */
async function promptBiometric(reason = 'Authentication required'): Promise<BiometricResult> {
  // For a prompt that could not be shown at all. Once it was shown, a failure or a cancellation
  // has success true and authenticated false.
  const refused = (error: string) => ({ success: false, authenticated: false, error })
  if (process.platform !== 'darwin') return refused('Biometric authentication only available on macOS')
  if (!biometrics.canPrompt()) return refused('Touch ID is not available on this system')
  try {
    await biometrics.prompt(reason)
    return { success: true, authenticated: true }
  } catch (error) {
    const { message } = error as Error
    return {
      success: true,
      authenticated: false,
      cancelled: isCancellation(error),
      error: message || 'Authentication failed',
    }
  }
}

export function isCancellation(error: unknown): boolean {
  // Matches anywhere and in any case, so both "Canceled by user" and "Operation aborted" count.
  return /cancel|aborted/i.test(errorMessage(error))
}
