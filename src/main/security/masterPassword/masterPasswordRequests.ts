/*
 * Answers a page's requests to look up, set, change, remove and verify the master password. All
 * but the status go through one queue and so never overlap; changing, removing and verifying also
 * share one attempt limiter. Queue and limiter are made anew by each call of
 * `masterPasswordRequests`, so two sets of handlers would not wait for each other. A pause is
 * looked at before an entry is tested, a right entry clears the count and a wrong one raises it.
 * An entry that could not be tested leaves the count alone.
 */
import { isDatabaseOpenedEncrypted } from '#main/database/sqliteDatabase.ts'
import { answerOrFailure, errorMessage } from '#main/foundation/failures.ts'
import type { Handlers } from '#main/runtime/requests.ts'
import { store } from '#main/runtime/Store.ts'
import { isAppLocked, isMasterPasswordSet, unlockApp } from '../AppLockMain.ts'
import type { MasterPasswordEntryResult, PasswordRefusal } from '../channels.ts'
import { type AttemptLimiter, createMasterPasswordAttemptLimiter } from './MasterPasswordAttempts.ts'
import {
  forgetMasterPassword,
  persistMasterPassword,
  verifyMasterPasswordInternal,
} from './masterPassword.ts'

/**
 * The error texts below spell this number out and have to change with it.
 */
const MIN_LENGTH = 12

export function masterPasswordRequests() {
  const attempts = createMasterPasswordAttemptLimiter()
  const inTurn = createQueue()

  return {
    'security:master-password-status': () =>
      answerOrFailure('[Security] Failed to check master password status:', () => ({
        success: true,
        enabled: isMasterPasswordSet(),
        locked: isAppLocked(),
        hint: (store.get('masterPasswordHint') as string | undefined) || undefined,
        retryAfterMs: attempts.retryAfterMs(),
        databaseEncrypted: isDatabaseOpenedEncrypted(),
      })),

    'security:master-password-set': (_event, request) =>
      answerOrFailure('[Security] Failed to set master password:', () =>
        inTurn(async () => {
          const { password, hint } = request
          if (!isLongEnough(password)) return failure('Password must be at least 12 characters')
          // Asked inside the queue: of two requests sent together, the second sees the record that
          // the first has written and is refused. Setting asks for no current password, so this
          // check is what keeps it from replacing one.
          if (isMasterPasswordSet()) {
            return failure('Master password is already set. Use change password instead.')
          }
          await persistMasterPassword(password)
          storeHint(hint)
          return { success: true }
        }),
      ),

    'security:master-password-change': (_event, request) =>
      answerOrFailure('[Security] Failed to change master password:', () =>
        inTurn(async () => {
          const { currentPassword, newPassword, hint } = request
          // Comes before the test of the current password, so a new one that is too short costs no
          // attempt.
          if (!isLongEnough(newPassword)) return failure('New password must be at least 12 characters')
          const refusal = await checkCurrentMasterPassword(attempts, currentPassword)
          if (refusal) return refusal
          await persistMasterPassword(newPassword)
          // Without a new hint the old one is deleted, since it belonged to the old password.
          storeHint(hint)
          return { success: true }
        }),
      ),

    'security:master-password-remove': (_event, request) =>
      answerOrFailure('[Security] Failed to remove master password:', () =>
        inTurn(async () => {
          const refusal = await checkCurrentMasterPassword(attempts, request.currentPassword)
          if (refusal) return refusal
          // The record goes first. Should that throw, `unlockApp` is not reached and the lock
          // stays.
          forgetMasterPassword()
          unlockApp()
          return { success: true }
        }),
      ),

    'security:master-password-verify': async (_event, password) => {
      // Has a catch of its own because a failed answer must carry `valid: false` as well.
      try {
        return await inTurn(() => testEntry(attempts, password))
      } catch (error) {
        console.error('[Security] Failed to verify master password:', error)
        return { success: false, valid: false as const, error: errorMessage(error) }
      }
    },
  } satisfies Handlers
}

/**
 * Tests one entry and unlocks the app if it is right. It has to run in the queue: between the look
 * at the pause and `recordFailure` it awaits, and a second entry could slip in there.
 */
async function testEntry(attempts: AttemptLimiter, password: string): Promise<MasterPasswordEntryResult> {
  const pause = attempts.retryAfterMs()
  if (pause > 0) return { success: true, valid: false, code: 'LOCKED_OUT', retryAfterMs: pause }
  const { valid, error } = await verifyMasterPasswordInternal(password)
  if (valid) {
    attempts.recordSuccess()
    unlockApp()
    return { success: true, valid: true }
  }
  // No verdict on the entry, for example when the record cannot be opened, so no attempt is used
  // up.
  if (error) return { success: true, valid: false, error }
  const { attemptsLeft, retryAfterMs } = attempts.recordFailure()
  // The first wrong entry gives INCORRECT with 6 left; the seventh gives LOCKED_OUT with 0 left
  // and 30,000 ms to wait.
  const code = retryAfterMs > 0 ? 'LOCKED_OUT' : 'INCORRECT'
  return { success: true, valid: false, code, attemptsLeft, retryAfterMs }
}

/** Null when the password is right. */
async function checkCurrentMasterPassword(
  attempts: AttemptLimiter,
  password: string,
): Promise<PasswordRefusal | null> {
  // A function, so that the time left is read when the answer is made, after the failure that may
  // have begun the pause.
  const lockedOut = () => ({
    ...failure('Too many failed attempts'),
    code: 'LOCKED_OUT' as const,
    retryAfterMs: attempts.retryAfterMs(),
  })
  if (attempts.retryAfterMs() > 0) return lockedOut()
  const { valid, error } = await verifyMasterPasswordInternal(password)
  if (valid) {
    // Clears the count but leaves the lock as it is; the caller decides about that.
    attempts.recordSuccess()
    return null
  }
  if (error) return failure(error)
  // The wrong entry that begins a pause is already answered as locked out, not as incorrect.
  if (attempts.recordFailure().retryAfterMs > 0) return lockedOut()
  return { ...failure('Current password is incorrect'), code: 'INCORRECT' }
}

/**
 * The type is tested too, as an array of 12 items would also have a sufficient length. Eleven
 * characters fail, twelve pass.
 */
function isLongEnough(password: unknown): boolean {
  return typeof password === 'string' && password.length >= MIN_LENGTH
}

function storeHint(hint: string | undefined): void {
  if (hint) store.set('masterPasswordHint', hint)
  else store.delete('masterPasswordHint')
}

function failure(error: string) {
  return { success: false as const, error }
}

/**
 * One after the other: entries sent at the same time would all be tested before the
 * first pause, and the renewal of an old record could bring a changed password back.
 */
function createQueue(): <T>(work: () => Promise<T>) => Promise<T> {
  let last: Promise<unknown> = Promise.resolve()
  return work => {
    const run = last.then(work)
    // The chain goes on from a promise that cannot reject; otherwise one failed request would make
    // all later ones fail unrun. The caller gets `run` and still sees the failure.
    last = run.catch(() => {})
    return run
  }
}
