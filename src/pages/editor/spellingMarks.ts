/*
 * Marks misspelled words through the CSS highlight registry, so the mail's own HTML stays as it
 * is. Each call of the returned function restarts a timer; the run after it gathers words with
 * their places in the text nodes, asks the `spelling:misspelled` channel about them and turns the
 * wrong ones into ranges. A shared round number lets a newer call end an older run.
 */
import { inTurns } from '#pages/composables/turns.ts'
import type { EditorWindow } from './editorFrame.ts'
import { signatureIn, signatureLines } from './signatureLines.ts'

const PAUSE_MS = 400
const MAX_WORDS = 5_000
/** Addresses, paths and words with digits are nothing that a dictionary knows. */
const NO_PROSE = /[@\\\d_]|\/\S|\w\.\w/
const WORD = /\p{L}[\p{L}\p{M}]*(?:['’]\p{L}+)*/gu

interface Word {
  text: string
  node: Text
  start: number
}

/** Not the user's to correct. Answers stand between the parts of a quoted mail. */
const FOREIGN = 'blockquote, code, pre, [data-quote] > :not(blockquote ~ *)'

/** Returns a function that underlines the misspelled words once the user pauses. */
export function spellingMarks(frame: EditorWindow, root: HTMLElement): () => void {
  let timer = 0
  let round = 0

  async function mark(): Promise<void> {
    const ownRound = round
    const words: Word[] = []
    await inTurns(findingWords(root, words, () => ownRound === round))
    if (ownRound !== round) return
    const distinct = [...new Set(words.map(({ text }) => text))]
    const wrong = new Set(
      distinct.length > 0 ? await window.channelAPI.invoke('spelling:misspelled', distinct) : [],
    )
    // The text may have changed while the answer was on its way, and an offset past a node's end
    // would make `setEnd` throw.
    if (ownRound !== round) return
    const ranges = words
      .filter(({ text }) => wrong.has(text))
      .map(({ text, node, start }) => {
        const range = frame.document.createRange()
        range.setStart(node, start)
        range.setEnd(node, start + text.length)
        return range
      })
    const marks = new frame.Highlight(...ranges)
    // Screen readers say it.
    marks.type = 'spelling-error'
    // Takes the place of the former set, so an empty one clears the marks.
    frame.CSS.highlights.set('misspelled', marks)
  }

  return () => {
    round++
    frame.clearTimeout(timer)
    timer = frame.setTimeout(
      () => mark().catch(error => console.warn('Spelling was not checked:', error)),
      PAUSE_MS,
    )
  }
}

const isBehind = (node: Node, other: Node) =>
  (other.compareDocumentPosition(node) & Node.DOCUMENT_POSITION_FOLLOWING) !== 0

/** Ends when `isWanted` does not hold any more. */
function* findingWords(root: HTMLElement, words: Word[], isWanted: () => boolean): Generator {
  const signature = signatureIn(root)
  const signed = new Set<Node>(signature ? signatureLines(signature) : [])
  const caret = root.ownerDocument.getSelection()?.focusNode
  const walker = root.ownerDocument.createTreeWalker(
    root,
    NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_TEXT,
    node => {
      if (signed.has(node)) return NodeFilter.FILTER_REJECT
      if (node.nodeType === Node.TEXT_NODE) return NodeFilter.FILTER_ACCEPT
      // Skipping passes over the element but still visits its children; rejecting leaves those out
      // too. So the walk stops at text nodes alone.
      return (node as Element).matches(FOREIGN) ? NodeFilter.FILTER_REJECT : NodeFilter.FILTER_SKIP
    },
  )
  while (isWanted() && walker.nextNode()) {
    const node = walker.currentNode as Text
    // A word's place is the chunk's plus its own within the chunk: in "see (helo" the chunk starts
    // at 4 and the word at 1, so its range runs from 5 to 9.
    for (const { 0: chunk, index: start } of node.data.matchAll(/\S+/g)) {
      if (!NO_PROSE.test(chunk))
        for (const { 0: text, index } of chunk.matchAll(WORD))
          words.push({ text, node, start: start + index })
      if (words.length >= MAX_WORDS) {
        // With the caret further down, the first 2,500 words go and the search continues;
        // otherwise what was gathered is enough.
        if (!caret || !isBehind(caret, node)) return
        // What the user is writing further down counts more.
        words.splice(0, MAX_WORDS / 2)
      }
      yield
      if (!isWanted()) return
    }
    yield
  }
}
