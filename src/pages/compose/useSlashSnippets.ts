/*
 * Offers snippets while a word after a slash stands before the caret. The editor's owner calls
 * `follow` after a change of text, which sets `typed`; `matches` derives from that, and `active`
 * marks the entry that Tab or Enter would take. `pressed` gets the keys first and cancels those it
 * uses. The word is read from the editor again before anything is replaced, since the caret may
 * have moved.
 */
import { computed, ref, shallowRef } from 'vue'
import type { Snippet } from '#main/foundation/records/Snippet.ts'
import { editor } from './composition.ts'

const SHOWN = 8
const SLASH_WORD = /(?:^|\s)\/([^\s/]*)$/
const MAX_KEYWORD_LENGTH = 100

/** 2 for the snippet of that keyword, 1 for one that begins like the word. One letter is no beginning, as in "60 km /h". */
function closeness({ name, trigger_keyword: keyword = '' }: Snippet, word: string): number {
  const texts = [name, keyword].map(text => text.toLowerCase())
  if (word && texts[1] === word) return 2
  return Number(word.length > 1 && texts.some(text => text.startsWith(word)))
}

/** A "/" at the start of a word lists the snippets at the caret; what follows narrows the list, and Tab or Enter inserts. */
export function useSlashSnippets(snippets: () => readonly Snippet[]) {
  const typed = shallowRef<{ word: string; style: Record<string, string> } | null>(null)
  /** Below zero, Tab and Enter mean the text. */
  const active = ref(-1)

  // An empty word, right after the slash, is included in every text and so lists the first eight
  // snippets. The sort is stable, so equally close ones keep their given order.
  const matches = computed(() => {
    if (!typed.value) return []
    const word = typed.value.word.toLowerCase()
    return snippets()
      .filter(({ name, trigger_keyword = '' }) => `${name} ${trigger_keyword}`.toLowerCase().includes(word))
      .sort((a, b) => closeness(b, word) - closeness(a, word))
      .slice(0, SHOWN)
  })

  function wordAtCaret(): string | undefined {
    const { collapsed, startContainer: node, startOffset: offset } = editor.value!.squire.getSelection()
    if (!collapsed || node.nodeType !== Node.TEXT_NODE) return undefined
    return SLASH_WORD.exec((node as Text).data.slice(Math.max(0, offset - MAX_KEYWORD_LENGTH), offset))?.[1]
  }

  /** After every change of the text. */
  function follow(): void {
    const word = snippets().length > 0 ? wordAtCaret() : undefined
    if (word === undefined) return close()
    const { left, top, bottom } = editor.value!.caretPlace()
    const { offsetHeight: height } = document.body
    // In a body 1000px high, a caret ending at 500 puts the list at top 504px. One from 680 to 700
    // puts it at bottom 324px, so that it grows upwards.
    const side: Record<string, string> =
      bottom < height * 0.6 ? { top: `${bottom + 4}px` } : { bottom: `${height - top + 4}px` }
    typed.value = { word, style: { ...side, left: `min(${left}px, 100cqw - 260px)` } }
    // `matches` depends on `typed`, which therefore has to be set before the best match is read.
    const [best] = matches.value
    active.value = best && closeness(best, word.toLowerCase()) > 0 ? 0 : -1
  }

  function close(): void {
    typed.value = null
  }

  function insert(snippet: Snippet): void {
    const word = wordAtCaret()
    close()
    if (word === undefined) return
    const { squire } = editor.value!
    const range = squire.getSelection().cloneRange()
    // One more than the word's length, so that the slash is replaced too.
    range.setStart(range.startContainer, range.startOffset - word.length - 1)
    squire.setSelection(range)
    editor.value!.insert(snippet.content_html)
  }

  function pressed(event: KeyboardEvent): void {
    const count = matches.value.length
    if (count === 0 || event.ctrlKey || event.metaKey) return
    // The caret has moved since the last `follow`. The list closes, and the key keeps its usual
    // effect.
    if (wordAtCaret() !== typed.value?.word) return close()
    const chosen = matches.value[active.value]
    // From -1, down goes to 0, and up to the last one: with three matches, (0 + 3 - 1) % 3 is 2.
    if (event.key === 'ArrowDown') active.value = (active.value + 1) % count
    else if (event.key === 'ArrowUp') active.value = (Math.max(active.value, 0) + count - 1) % count
    else if (chosen && (event.key === 'Tab' || event.key === 'Enter')) insert(chosen)
    else if (event.key === 'Escape') close()
    else return
    event.preventDefault()
  }

  return { matches, active, style: computed(() => typed.value?.style), follow, close, insert, pressed }
}
