import type Squire from 'squire-rte'
import { beginningOf } from '#main/bodies/shared/textBeginning.ts'
import { named, whole } from './pictures.ts'
import { type Filling, fillInPortions } from './portions.ts'
import { readerOf } from './readOut.ts'

/**
 * Laying out a long quote holds the window, at first and again with each undo. So the editor's text has a mark in its
 * place, which stands for the whole quote wherever the text is read out. Where the quote is open, the browser shows a
 * copy of it, which comes in portions. Once the user changes the copy, it is text like any other.
 */

const MIN_LENGTH = 20_000
/** A longer one opens when the user wants it. */
const LONGEST_OPEN = 170_000
const MARK = /<img [^<>]*data-long-quote="([\w-]+)"[^<>]*>/g
const COPY = / data-quote-copy="[\w-]+"/g

const quotes = new Map<string, string>()
const standIns = new Map<string, string>()
let coming: Promise<unknown> | null = null
const openIds = new Set<string>()

const markOf = (id: string) => `<img data-long-quote="${id}" alt="…">`

/** Takes and returns clean HTML. With `isOwn` it is the user's text, which is never left closed. */
export function markForLong(html: string, { isOwn = false } = {}): string {
  if (html.length < MIN_LENGTH) return html
  const id = crypto.randomUUID()
  hold(id, html, isOwn)
  return markOf(id)
}

function hold(id: string, html: string, isOwn = false): void {
  quotes.set(id, named(html.replace(COPY, '')))
  if (isOwn || beginningOf(html, LONGEST_OPEN) === html) openIds.add(id)
}

/** For a quote that is still being cleaned. A text that is saved meanwhile has `standIn` in its place. */
export function markForComing(clean: Promise<string>, standIn: string): string {
  const id = crypto.randomUUID()
  standIns.set(id, standIn)
  const all = Promise.all([coming, clean.then(html => hold(id, html))]).then(() => {
    if (coming === all) coming = null
  })
  coming = all
  return markOf(id)
}

/** Null when no quote is on its way. */
export const comingQuotes = (): Promise<unknown> | null => coming

const withQuotes = (html: string): string =>
  html.replace(COPY, '').replace(MARK, (mark, id) => quotes.get(id) ?? mark)

/** The text as it is copied. */
export const withWholeQuotes = (html: string): string => whole(withQuotes(html))

/** The text as it is saved and sent, but for its photos, which are named. */
export const withoutMarks = (html: string): string =>
  withQuotes(html).replace(MARK, (_, id) => standIns.get(id) ?? '')

/** Another window's marks mean nothing here. Returns whether there were any. */
export function dropForeignMarks(pasted: DocumentFragment): boolean {
  const foreign = [...pasted.querySelectorAll<HTMLElement>('[data-long-quote]')].filter(
    ({ dataset: { longQuote: id = '' } }) => !quotes.has(id) && !standIns.has(id),
  )
  for (const mark of foreign) mark.remove()
  return foreign.length > 0
}

interface Copy {
  id: string
  element: HTMLElement
  filling: Filling
  edits: MutationObserver
}

/** Returns what shows the quotes of a new text; with `all`, also those that are too long to be shown unasked. */
export function holdLongQuotes(squire: Squire): (options?: { all?: boolean }) => void {
  const root = squire.getRoot()
  const { defaultView: view } = root.ownerDocument
  const read = readerOf(root)
  let copies: Copy[] = []

  function show({ all = false } = {}): void {
    takeEdits()
    for (const mark of root.querySelectorAll<HTMLElement>('[data-long-quote]')) {
      const id = mark.dataset.longQuote!
      const html = quotes.get(id)
      if (all) openIds.add(id)
      if (html !== undefined && openIds.has(id)) showCopy(mark, id, html)
    }
  }

  function showCopy(mark: Element, id: string, html: string): void {
    const element = root.ownerDocument.createElement('div')
    const source = document.implementation.createHTMLDocument().body
    source.innerHTML = whole(html)
    element.dataset.quoteCopy = id
    squire.modifyDocument(() => mark.replaceWith(element))
    const edits = new MutationObserver(takeEdits)
    const filling = fillInPortions(source, element, {
      layOut(isLast) {
        element.getBoundingClientRect()
        if (isLast)
          edits.observe(element, { childList: true, characterData: true, attributes: true, subtree: true })
      },
      // It is no change of the text.
      change: put => squire.modifyDocument(put),
    })
    copies.push({ id, element, filling, edits })
  }

  /** From the first change on, a copy is the text itself. */
  function takeEdits(records?: MutationRecord[]): void {
    copies = copies.filter(({ id, element, filling, edits }) => {
      if (!root.contains(element)) {
        filling.stop()
        edits.disconnect()
        return false
      }
      const isEdited =
        edits.takeRecords().length > 0 || records?.some(({ target }) => element.contains(target))
      if (!isEdited) return true
      edits.disconnect()
      squire.modifyDocument(() => {
        for (const part of root.querySelectorAll(`[data-quote-copy="${id}"]`))
          part.removeAttribute('data-quote-copy')
      })
      return false
    })
  }

  /** Nothing may be cut, formatted or written into a quote that is not all there. */
  function finishSelected(): void {
    if (copies.length === 0) return
    const selection = squire.getSelection()
    // The editor's own is an older one as long as it does not have the focus.
    const shown = root.ownerDocument.getSelection()
    for (const { element, filling } of copies)
      if (selection.intersectsNode(element) || shown?.containsNode(element, true)) filling.finish()
  }
  for (const type of ['keydown', 'beforeinput', 'copy', 'cut', 'paste', 'dragstart', 'drop'])
    view!.addEventListener(type, finishSelected, true)
  // The buttons that format lie outside of the editor, and a busy browser tells of the selection after the click.
  root.ownerDocument.addEventListener('selectionchange', finishSelected)
  document.addEventListener('click', finishSelected, true)
  view!.addEventListener('pagehide', () => document.removeEventListener('click', finishSelected, true))

  squire._getRawHTML = () => {
    takeEdits()
    const inPlaceOf = new Map<Element, string>(copies.map(({ id, element }) => [element, markOf(id)]))
    const handles = root.querySelector('.squire-image-resize-container')
    if (handles) inPlaceOf.set(handles, '')
    return read(inPlaceOf)
  }
  // The original takes the handles of a picture away for a moment, and whoever pulls at one loses it.
  squire.getHTML = () => squire._getRawHTML().replaceAll('\u200b', '')
  return show
}
