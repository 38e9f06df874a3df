// The undo of a move across the boundary of the spam folder takes back exactly the keywords that the move changed.

/** "mark" into the spam folder, "clear" out of it. */
export type JunkFlagMode = 'mark' | 'clear'

interface KeywordChange {
  added: string[]
  removed: string[]
}

const NOTES_PER_MAIL = 5
const MAX_MAILS = 1000

/** By pid, the mail that was noted least recently first. */
const notes = new Map<number, (KeywordChange & { mode: JunkFlagMode })[]>()

/** What adding and removing really changes on a mail that has the keywords `before`. */
export function junkKeywordChange(
  before: readonly string[],
  add: readonly string[],
  remove: readonly string[],
): KeywordChange {
  const had = new Set(before.map(keyword => keyword.toLowerCase()))
  return {
    added: add.filter(keyword => !had.has(keyword.toLowerCase())),
    removed: remove.filter(keyword => had.has(keyword.toLowerCase())),
  }
}

export function noteJunkChange(pid: number, mode: JunkFlagMode, change: KeywordChange): void {
  const stack = notes.get(pid) ?? []
  // No mail crosses twice in one direction: this is a retry, and the undo must take back what the first run did.
  if (stack.at(-1)?.mode === mode) return
  notes.delete(pid)
  notes.set(pid, [...stack, { ...change, mode }].slice(-NOTES_PER_MAIL))
  if (notes.size > MAX_MAILS) notes.delete(notes.keys().next().value!)
}

/** The change that an undo in this direction takes back; it is handed out once. */
export function takeJunkChangeToUndo(pid: number, mode: JunkFlagMode): KeywordChange | undefined {
  const stack = notes.get(pid)
  if (!stack || stack.at(-1)?.mode === mode) return undefined
  if (stack.length === 1) notes.delete(pid)
  const { added, removed } = stack.pop()!
  return { added, removed }
}
