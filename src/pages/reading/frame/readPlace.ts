/** Between two paragraphs there is no text. */
const TRIALS = [8, 24, 48, 96]

/**
 * What can be seen of a mail's frame. After `follow`, `restore` scrolls the line that is being read back to where it
 * was before the text around it took another height.
 */
export function readPlace(frame: HTMLIFrameElement) {
  const scroller = scrollerOf(frame)
  let line: Range | null = null
  let lineTop = 0

  /** In the frame's own pixels, which the window's zoom makes larger. */
  function inSight(): { top: number; bottom: number } {
    const [around, own] = [scroller.getBoundingClientRect(), frame.getBoundingClientRect()]
    const zoom = own.width / frame.offsetWidth || 1
    return { top: (around.top - own.top) / zoom, bottom: (around.bottom - own.top) / zoom }
  }

  const topOf = (range: Range) => range.getBoundingClientRect().top - inSight().top

  function note(): void {
    const { top } = inSight()
    // While the beginning of the mail is in sight, it stays there.
    line = top > 0 ? lineAt(frame.contentDocument!, top) : null
    if (line) lineTop = topOf(line)
  }

  return {
    inSight,
    follow: () => scroller.addEventListener('scroll', note, { passive: true }),
    restore(): void {
      if (line?.startContainer.isConnected) scroller.scrollTop += topOf(line) - lineTop
    },
    forget: () => scroller.removeEventListener('scroll', note),
  }
}

function scrollerOf(element: Element): Element {
  let parent = element.parentElement!
  while (parent.parentElement && !/auto|scroll/.test(getComputedStyle(parent).overflowY))
    parent = parent.parentElement
  return parent
}

function lineAt(page: Document, top: number): Range | null {
  for (const trial of TRIALS) {
    const found = page.caretPositionFromPoint(page.documentElement.clientWidth / 2, top + trial)
    if (found?.offsetNode.nodeType !== Node.TEXT_NODE) continue
    const start = Math.min(found.offset, found.offsetNode.nodeValue!.length - 1)
    const line = page.createRange()
    line.setStart(found.offsetNode, start)
    line.setEnd(found.offsetNode, start + 1)
    return line
  }
  return null
}
