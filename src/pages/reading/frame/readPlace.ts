/** Between two paragraphs there is no text. */
const TRIALS = [8, 24, 48, 96]

/** Tells how far the line that is being read has moved when the text around it took another height. */
export function readPlace() {
  let line: Range | null = null
  let lineTop = 0
  /** What the window has not been told. */
  let moved = 0

  function follow(): void {
    // Where its text was taken away, nothing is left of the range.
    if (!line || line.collapsed) return
    const { top } = line.getBoundingClientRect()
    moved += top - lineTop
    lineTop = top
  }

  return {
    /** `top`: where the part in sight begins, as far as the window knows. While that is the mail's beginning, it stays in sight. */
    note(top: number): void {
      follow()
      line = top > 0 ? lineAt(top + moved) : null
      lineTop = line?.getBoundingClientRect().top ?? 0
    },
    takeMoved(): number {
      follow()
      const all = moved
      moved = 0
      return all
    },
  }
}

function lineAt(top: number): Range | null {
  for (const trial of TRIALS) {
    const found = document.caretPositionFromPoint(document.documentElement.clientWidth / 2, top + trial)
    if (found?.offsetNode.nodeType !== Node.TEXT_NODE) continue
    const start = Math.min(found.offset, found.offsetNode.nodeValue!.length - 1)
    const line = document.createRange()
    line.setStart(found.offsetNode, start)
    line.setEnd(found.offsetNode, start + 1)
    return line
  }
  return null
}
