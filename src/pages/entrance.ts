import { reactive, watch } from 'vue'
import type { EulaState } from '#main/security/EulaAcceptance.ts'
import { releaseKeys } from '#pages/betweenWindows/typedAhead.ts'
import { writeBootCache } from '#pages/boot/bootCache.ts'

/** What the user has to pass before the main window shows any mail. */
export const entrance = reactive({
  agreement: { needed: false, updated: false } as EulaState,
  isFirstRun: false,
  isLocked: false,
  passwordHint: '',
  /** What was left, when it was asked, of the pause after too many wrong passwords. */
  pauseMs: 0,
})

/** For what the user began before the lock: until the unlock, the main process refuses most of it. */
export function whenUnlocked(): Promise<void> {
  const { promise, resolve } = Promise.withResolvers<void>()
  const stop = watch(
    () => entrance.isLocked,
    isLocked => isLocked || resolve(),
    { immediate: true },
  )
  return promise.finally(stop)
}

/** Asks where the user stands, and follows the app lock from then on. */
export async function loadEntrance(): Promise<void> {
  window.securityAPI.onLockChanged(({ locked }) => {
    entrance.isLocked = locked
    if (!locked) return
    releaseKeys()
    void loadLock()
  })
  window.setupAPI.onNeedsFirstRunSetup(() => {
    entrance.isFirstRun = true
  })
  const [agreement, isFirstRun] = await Promise.all([
    window.setupAPI.eulaState(),
    window.setupAPI.checkNeeded(),
    loadLock(),
  ])
  Object.assign(entrance, { agreement, isFirstRun })
}

async function loadLock(): Promise<void> {
  const status = await window.securityAPI.isMasterPasswordSet()
  if (!status.success) return
  entrance.isLocked = status.locked
  entrance.passwordHint = status.hint ?? ''
  entrance.pauseMs = status.retryAfterMs
  writeBootCache({ masterPasswordLock: status.enabled })
}
