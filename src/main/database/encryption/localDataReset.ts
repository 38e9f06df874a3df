import { settings } from '#main/foundation/settings.ts'

/** Kept when the local data was given up or its file was gone. */
interface LocalDataReset {
  /** Epoch milliseconds. */
  at: number
  /** Whether the user has yet to be shown the key of the new database. */
  keyNoticePending: boolean
}

const KEY = 'localDataReset'

function readReset(): Partial<LocalDataReset> {
  try {
    return Object(settings().get(KEY))
  } catch {
    return {}
  }
}

export function noteLocalDataReset(at = Date.now(), keyNoticePending = true): void {
  settings().set(KEY, { at, keyNoticePending } satisfies LocalDataReset)
}

export function localDataResetAt(): number | null {
  const { at } = readReset()
  return Number.isFinite(at) && at! > 0 ? at! : null
}

export function isNewKeyNoticePending(): boolean {
  return readReset().keyNoticePending === true
}

export function clearNewKeyNotice(): void {
  if (isNewKeyNoticePending()) settings().set(KEY, { ...readReset(), keyNoticePending: false })
}
