import { normalizeLabel } from '../tagNameRules.ts'

/**
 * Notes on the copies whose keywords or labels could not be taken up when the server reported them. The notes
 * start nothing: the next sync of the folder, or the next poll of Gmail's All Mail, claims those that are due.
 */

export const HELD_BACK_RETRY_MS = 60_000
const MAX_AGE_MS = 24 * 60 * 60_000
const MAX_LOOKS = 10
const MAX_NOTES = 10_000

interface CopyPlace {
  accountId: number
  mailboxId: string
}

interface HeldBackCopy extends CopyPlace {
  pid: number
}

interface HeldBackChange extends CopyPlace {
  /** Keywords that the copy lost on the server meanwhile. */
  lost: readonly string[]
  /** Its flags must be fetched again. */
  refetch: boolean
  /** Until somebody may look again. */
  waitMs: number
}

interface HeldBackNote extends HeldBackCopy, Omit<HeldBackChange, 'waitMs'> {
  notBefore: number
  firstAt: number
  attempts: number
}

const notes = new Map<number, HeldBackNote>()

/** Replaces the note with what a look at the copy's complete state held back; its limits keep counting. */
export function settleKeywordEdges(pid: number, next?: HeldBackChange): void {
  const lost = keywordList(next?.lost ?? [])
  if (!next || (lost.length === 0 && !next.refetch)) {
    notes.delete(pid)
    return
  }
  const { accountId, mailboxId, refetch, waitMs } = next
  const now = Date.now()
  const { firstAt, attempts } = liveNote(pid) ?? { firstAt: now, attempts: 0 }
  keep({ pid, accountId, mailboxId, lost, refetch, notBefore: now + waitMs, firstAt, attempts })
}

export function requestRefetch(pid: number, copy: CopyPlace, waitMs = 0): void {
  const { lost = [], notBefore = 0 } = liveNote(pid) ?? {}
  settleKeywordEdges(pid, { ...copy, lost, refetch: true, waitMs: Math.max(waitMs, notBefore - Date.now()) })
}

export function heldBackLost(pid: number): readonly string[] {
  return liveNote(pid)?.lost ?? []
}

/** The wish for a fresh look stays until a reconcile has really seen the copy: the fetch may fail unreported. */
export function claimDueForMailbox(mailboxId: string): HeldBackCopy[] {
  return claim(note => note.mailboxId === mailboxId).map(copyOf)
}

/** Spends the wish for a fresh look: Gmail's reconciles never settle a note, they ask again. */
export function claimDueForAccount(accountId: number, limit: number): HeldBackCopy[] {
  const claimed = claim(note => note.accountId === accountId, limit)
  for (const note of claimed) note.refetch = false
  return claimed.map(copyOf)
}

export function hasDueForMailbox(mailboxId: string): boolean {
  return notes
    .values()
    .some(note => note.mailboxId === mailboxId && note.notBefore <= Date.now() && !isSpent(note))
}

export function forgetHeldBack(pids: Iterable<number>): void {
  for (const pid of pids) notes.delete(pid)
}

/** Another database may give the same pids to other mails. */
export function forgetAllHeldBack(): void {
  notes.clear()
}

export function snapshotHeldBack(): HeldBackNote[] {
  return [...notes.values()].filter(note => !isSpent(note))
}

/** Returns how many of the saved notes were taken; a note made since the start wins. */
export function restoreHeldBack(saved: unknown): number {
  let restored = 0
  for (const entry of Array.isArray(saved) ? saved.filter(isSavedNote) : []) {
    const note = { ...entry, lost: keywordList(entry.lost), firstAt: Math.min(entry.firstAt, Date.now()) }
    if (notes.has(note.pid) || isSpent(note)) continue
    keep(note)
    restored++
  }
  return restored
}

function claim(isWanted: (note: HeldBackNote) => boolean, limit = Infinity): HeldBackNote[] {
  const now = Date.now()
  const claimed: HeldBackNote[] = []
  for (const note of notes.values().filter(isWanted)) {
    if (claimed.length >= limit) break
    if (isSpent(note)) {
      notes.delete(note.pid)
    } else if (note.notBefore <= now) {
      note.attempts++
      note.notBefore = now + HELD_BACK_RETRY_MS
      claimed.push(note)
    }
  }
  return claimed
}

function keep(note: HeldBackNote): void {
  if (!notes.has(note.pid) && notes.size >= MAX_NOTES) notes.delete(notes.keys().next().value!)
  notes.set(note.pid, note)
}

function liveNote(pid: number): HeldBackNote | undefined {
  const note = notes.get(pid)
  if (note && isTooOld(note)) notes.delete(pid)
  return notes.get(pid)
}

function isSpent(note: HeldBackNote): boolean {
  const hasWork = note.refetch || note.lost.length > 0
  return !hasWork || isTooOld(note) || note.attempts >= MAX_LOOKS
}

/** Nobody looks behind a closed lid, or while the app is closed. */
const isTooOld = ({ attempts, firstAt }: HeldBackNote) => attempts > 0 && Date.now() - firstAt > MAX_AGE_MS

function copyOf({ pid, accountId, mailboxId }: HeldBackNote): HeldBackCopy {
  return { pid, accountId, mailboxId }
}

function keywordList(keywords: readonly string[]): string[] {
  return [...new Set(keywords.map(normalizeLabel))].filter(Boolean)
}

function isSavedNote(value: unknown): value is HeldBackNote {
  const { pid, accountId, mailboxId, lost, refetch, notBefore, firstAt, attempts } = Object(
    value,
  ) as HeldBackNote
  return (
    [pid, accountId].every(id => Number.isSafeInteger(id) && id > 0) &&
    typeof mailboxId === 'string' &&
    mailboxId.startsWith(`${accountId}-`) &&
    mailboxId !== `${accountId}-` &&
    Array.isArray(lost) &&
    lost.every(keyword => typeof keyword === 'string') &&
    typeof refetch === 'boolean' &&
    [notBefore, firstAt].every(time => Number.isFinite(time) && time >= 0) &&
    Number.isSafeInteger(attempts) &&
    attempts >= 0
  )
}
