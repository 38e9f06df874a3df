/** Finds the word under a right-click in editable text, and puts another one in its place. */

type Field = HTMLInputElement | HTMLTextAreaElement

interface Word {
  text: string
  replace(replacement: string): void
}

const REPLACE_EVENT = 'shell-replace-word'

let clicked: Word | null = null

/** Returns the word that was clicked, or the empty text; `replaceClickedWord` then means this one. */
export function noteClickedWord(event: MouseEvent): string {
  const target = event.composedPath()[0]
  clicked = null
  if (!(target instanceof HTMLElement) || !target.spellcheck) return ''
  if (isTextField(target)) clicked = wordInField(target)
  else if (target.isContentEditable) clicked = wordInText(event)
  return clicked?.text ?? ''
}

/** As typed by the user: the page gets its input events, and undo brings the old word back. */
export function replaceClickedWord(replacement: string): void {
  // A click in a frame has given it the focus, and only the frame's own script knows the word.
  const frame = document.activeElement instanceof HTMLIFrameElement ? document.activeElement : null
  if (frame) frame.contentDocument?.dispatchEvent(new CustomEvent(REPLACE_EVENT, { detail: replacement }))
  else clicked?.replace(replacement)
  clicked = null
}

/** For a frame: takes the replacements that the document around it passes on. */
export function takeReplacements(): void {
  window.addEventListener(
    REPLACE_EVENT,
    event => replaceClickedWord(String((event as CustomEvent<string>).detail)),
    true,
  )
}

function isTextField(target: HTMLElement): target is Field {
  const isText = target instanceof HTMLInputElement && ['text', 'search'].includes(target.type)
  return (isText || target instanceof HTMLTextAreaElement) && !target.readOnly && !target.disabled
}

function wordInField(field: Field): Word | null {
  // The click has put the caret, or a selection, where the pointer is.
  const found = wordAround(field.value, field.selectionStart ?? 0)
  return (
    found && {
      text: found.text,
      replace(replacement) {
        field.focus()
        field.setSelectionRange(found.start, found.end)
        document.execCommand('insertText', false, replacement)
      },
    }
  )
}

function wordInText({ clientX, clientY }: MouseEvent): Word | null {
  const caret = document.caretPositionFromPoint(clientX, clientY)
  if (!(caret?.offsetNode instanceof Text)) return null
  const node = caret.offsetNode
  const found = wordAround(node.data, caret.offset)
  return (
    found && {
      text: found.text,
      replace(replacement) {
        // First, since an editor that gets the focus back restores its old selection.
        node.parentElement?.closest<HTMLElement>('[contenteditable]')?.focus({ preventScroll: true })
        const range = document.createRange()
        range.setStart(node, found.start)
        range.setEnd(node, found.end)
        getSelection()?.removeAllRanges()
        getSelection()?.addRange(range)
        document.execCommand('insertText', false, replacement)
      },
    }
  )
}

function wordAround(text: string, offset: number): { text: string; start: number; end: number } | null {
  for (const { segment, index, isWordLike } of new Intl.Segmenter(undefined, { granularity: 'word' }).segment(
    text,
  )) {
    const end = index + segment.length
    if (isWordLike && index <= offset && offset <= end) return { text: segment, start: index, end }
  }
  return null
}
