import type Squire from 'squire-rte'
import squireFile from 'squire-rte/dist/squire.js?url'
import type { ComposeFont } from '#main/compose/shared/composeDefaultFont.ts'
import { editableNodes, ownNodes } from './editableHtml.ts'
import { withWholeQuotes } from './longQuotes.ts'
import { holdBlanks, noteCopied } from './pasting.ts'
import { knownNamed, replaceHtml, withPhotos } from './pictures.ts'
import { keepPartsApart } from './signatureLines.ts'

export type EditorWindow = Window & typeof globalThis & { Squire: typeof Squire }

const STYLES = `
html { height: 100%; scrollbar-width: thin; color: var(--text) }
body { margin: 0; height: 100% }
#text { position: relative; box-sizing: border-box; min-height: 100%; padding: 8px var(--inset) 16px; outline: none;
  line-height: 1.5; overflow-wrap: break-word }
#text > div:not([dir]), #text > div:not([data-quote]) > div:not([dir]), #text > * > li { unicode-bidi: plaintext }
:where(#text > :not([data-quote])) { max-width: 43rem }
:where(#text > :is(ul, ol, blockquote)) { box-sizing: border-box }
:where(img) { max-width: 100% }
:where(#text > :not([data-quote]) img) { height: auto }
.squire-image-resize-container { max-width: none !important }
:where(a:any-link) { color: var(--accent-text) }
:where(pre) { white-space: pre-wrap }
:where(blockquote) { margin: 8px 0; padding-inline-start: 14px; border-inline-start: 2px solid var(--line) }
[data-quote] { contain: paint; overflow-x: auto; line-height: normal; color: var(--text-3) }
[data-quote] > blockquote { border-color: var(--line) !important }
[data-quote] > blockquote ~ :not(blockquote) { line-height: 1.5; color: var(--text) }
[data-long-quote] { padding: 8px; border: 1px solid var(--line); border-radius: 6px; cursor: pointer;
  content: url("data:image/svg+xml,%3Csvg xmlns='http://www.w3.org/2000/svg' width='16' height='4' fill='%23888'%3E%3Ccircle cx='2' cy='2' r='1.5'/%3E%3Ccircle cx='8' cy='2' r='1.5'/%3E%3Ccircle cx='14' cy='2' r='1.5'/%3E%3C/svg%3E") }
[data-quote] > :is(blockquote, :last-child):has([style*="color"], [style*="background"], [bgcolor], [color]) {
  color-scheme: only light; color: #16181d; background: #fff; --accent-text: #1a4fc4 }
::highlight(marked) { color: #16181d }
::highlight(misspelled) { text-decoration: spelling-error }
/* A misspelled word would look selected. */
@media (forced-colors: active) {
  #text > :not([data-quote], [style], :has([style], [color], [bgcolor], a)) { forced-color-adjust: preserve-parent-color } }`

const TOKENS = ['--text', '--text-3', '--line', '--accent-text']

/**
 * The editor lives in a document of its own, whose policy lets quoted and pasted HTML request
 * nothing and run nothing, whatever the cleaning may have missed.
 */
export function editorDocument(): string {
  const script = new URL(squireFile, location.href).href
  const policy = [
    "default-src 'none'",
    `script-src ${script}`,
    "style-src 'unsafe-inline'",
    'img-src data:',
    'font-src data:',
    "base-uri 'none'",
    "form-action 'none'",
  ].join('; ')
  return `<!doctype html><meta http-equiv="Content-Security-Policy" content="${policy}"><style>${STYLES}</style>
<div id="text" role="textbox" aria-multiline="true" spellcheck="true"></div><script src="${script}"></script>`
}

export function styleEditor(
  { document: { documentElement: root } }: EditorWindow,
  font: ComposeFont,
  inset: number,
): void {
  const page = getComputedStyle(document.documentElement)
  for (const name of TOKENS) root.style.setProperty(name, page.getPropertyValue(name))
  root.style.setProperty('--inset', `${inset}px`)
  root.style.colorScheme = page.colorScheme
  root.style.fontFamily = font.family
  root.style.fontSize = font.size
}

export function createSquire(frame: EditorWindow): Squire {
  knowNodesOfPage(frame)
  const root = frame.document.getElementById('text')!
  const squire = new frame.Squire(root, {
    sanitizeToDOMFragment: html =>
      frame.document.importNode(holdBlanks(withPhotos(editableNodes(knownNamed(html))), html), true),
    // Their bullets and bars stand where the text begins.
    tagAttributes: { ul: { dir: 'auto' }, ol: { dir: 'auto' }, blockquote: { dir: 'auto' } },
    willCutCopy: html => noteCopied(withWholeQuotes(html)),
    undo: { documentSizeThreshold: 200_000, undoLimit: 50 },
  })
  // Undo goes through here; the original adds line breaks that change the layout of a quote.
  squire._setRawHTML = html => {
    replaceHtml(root, html)
    squire._ignoreChange = true
    return squire
  }
  // Behind an undo, the next one would bring the caret back to where that one left it.
  const record = squire._recordUndoState.bind(squire)
  squire._recordUndoState = (range, replace) => {
    const isKnown = squire._isInUndoState && replace
    record(range, replace)
    if (!isKnown) return squire
    const [html, at] = [squire._getRawHTML(), squire._undoIndex]
    if (withoutCaret(html) === withoutCaret(squire._undoStack[at]!)) squire._undoStack[at] = html
    return squire
  }
  return squire
}

const withoutCaret = (html: string): string =>
  html.replaceAll(/<input id="squire-selection-(?:start|end)" type="hidden">/g, '')

/**
 * The browser takes some nodes of a long text for the page's own, since it is the page that puts them in. Squire, which
 * asks for a `Text` of the frame, would pass over them, and format only a part of what the user selected.
 */
function knowNodesOfPage(frame: EditorWindow): void {
  Object.defineProperty(frame.Node, Symbol.hasInstance, {
    value(this: typeof Node, node: object) {
      const ofPage = Reflect.get(window, this.name) as typeof Node
      return [this, ofPage].some(({ prototype }) => Object.prototype.isPrototypeOf.call(prototype, node))
    },
  })
}

/** Replaces the text with one of the user and forgets what could be undone. Squire's own `setHTML` would rewrite a quote. */
export function startText(squire: Squire, html: string): void {
  const root = squire.getRoot()
  squire.modifyDocument(() => {
    root.replaceChildren(root.ownerDocument.importNode(ownNodes(html), true))
    if (!root.hasChildNodes()) root.append(squire.createDefaultBlock())
    keepPartsApart(root)
  })
  Object.assign(squire, { _undoIndex: -1, _undoStack: [], _undoStackLength: 0, _isInUndoState: false })
  const start = root.ownerDocument.createRange()
  start.setStart(root.firstChild?.hasChildNodes() ? root.firstChild : root, 0)
  squire.modifyDocument(() => squire.saveUndoState(start))
  squire.setSelection(start)
}

/** In the frame's own coordinates. */
export function caretRect(squire: Squire): DOMRect {
  const range = squire.getSelection()
  const { startContainer: node, startOffset } = range
  // On an empty line the range itself has no place.
  const beside = node.childNodes[startOffset] ?? node
  const element = beside.nodeType === Node.ELEMENT_NODE ? (beside as Element) : beside.parentElement!
  return range.getClientRects()[0] ?? element.getBoundingClientRect()
}
