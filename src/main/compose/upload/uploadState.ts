import { wallAgeMs } from '#main/foundation/wallClock.ts'

/** What the uploads of drafts remember between two calls; nothing of it outlives the process. */

/** Longer than the period of the retries. */
const TOMBSTONE_MS = 600_000
const TOMBSTONE_EXTENSION_MS = 60_000
const IDLE_STATE_MS = 1_800_000

export interface AppendState {
  /** It was sent or discarded here a short while ago. */
  isDeleted: boolean
  /** The fingerprint of the revision that the server is known to hold. */
  lastAppendedFingerprint: string | null
  /** When the last upload began; 0 for never. */
  lastAppendAt: number
  /** When the server last took one; 0 for never. */
  lastTakenAt: number
  /** How many uploads in a row have lost their connection. */
  cutOffs: number
  /** Resolves with the end of the upload that runs. */
  running: Promise<void> | null
  /** What the last upload noted of its APPEND. */
  noteId: number | null
  /** A further upload waits for the running one, or for its timer. */
  parked: { force: boolean; timer?: NodeJS.Timeout } | null
}

const states = new Map<number, AppendState>()
let suspended = false

export function appendStateOf(pid: number): AppendState {
  const state = states.get(pid) ?? {
    isDeleted: false,
    lastAppendedFingerprint: null,
    lastAppendAt: 0,
    lastTakenAt: 0,
    cutOffs: 0,
    running: null,
    noteId: null,
    parked: null,
  }
  states.set(pid, state)
  return state
}

export function dropParkedUpload(state: AppendState): void {
  clearTimeout(state.parked?.timer)
  state.parked = null
}

export function isUploadRunning(pid: number): boolean {
  return Boolean(states.get(pid)?.running)
}

/** Its copy belongs to a draft that is about to name it. */
export function isNoteOfRunningUpload(id: number): boolean {
  return states.values().some(({ running, noteId }) => running !== null && noteId === id)
}

/** Also of those that waited for the running one. */
export async function uploadsEnded(pid: number): Promise<void> {
  while (isUploadRunning(pid)) await states.get(pid)?.running
}

export function isUploadOnItsWay(pid: number): boolean {
  const state = states.get(pid)
  return state !== undefined && (state.running !== null || state.parked !== null)
}

export function pruneDraftAppendState(): void {
  for (const [pid, { isDeleted, lastAppendAt }] of states)
    if (!isDeleted && !isUploadOnItsWay(pid) && wallAgeMs(lastAppendAt) >= IDLE_STATE_MS) states.delete(pid)
}

/** From now on no save writes the draft and no upload starts for it. The mark lasts while an upload of it runs. */
export function tombstoneDraft(pid: number): void {
  const state = appendStateOf(pid)
  state.isDeleted = true
  dropParkedUpload(state)
  const expire = () => {
    if (isUploadOnItsWay(pid)) setTimeout(expire, TOMBSTONE_EXTENSION_MS).unref()
    else state.isDeleted = false
  }
  setTimeout(expire, TOMBSTONE_MS).unref()
}

export function isDraftDeleted(pid: number): boolean {
  return states.get(pid)?.isDeleted === true
}

/** For good. What is saved from now on stays owed, and the next start uploads it. */
export function suspendDraftUploadsForExit(): void {
  suspended = true
}

export function areDraftUploadsSuspended(): boolean {
  return suspended
}

/** Pids belong to one database. */
export function forgetUploadStates(): void {
  for (const state of states.values()) dropParkedUpload(state)
  states.clear()
}
