/*
 * Stores snippets through the shared text library and adds the rule for their keywords. Saving and
 * finding compare keywords through the same helper, so they agree on what counts as equal.
 */
import { normalizeSnippetKeyword, Snippet } from '#main/foundation/records/Snippet.ts'
import type { SnippetInput } from './channels.ts'
import { textLibrary } from './textLibrary.ts'

const snippets = textLibrary('snippet', Snippet.fromDbRow)

export const { findAll, toggleFavorite, remove, removeAll } = snippets

/** One keyword reaches one snippet. Older snippets that share theirs stay editable. */
export function upsert(snippet: SnippetInput): Snippet {
  const holders = withKeyword(snippet.trigger_keyword)
  // If snippets 1 and 2 share a keyword, saving 2 with it passes, while saving 3 throws.
  if (holders.length > 0 && !holders.some(({ id }) => id === snippet.id))
    throw new Error('SNIPPET_KEYWORD_TAKEN')
  return snippets.upsert(snippet, {
    trigger_keyword: normalizeSnippetKeyword(snippet.trigger_keyword) || null,
  })
}

/** With or without the slash, in any case. */
export function findByTrigger(keyword: string): Snippet | null {
  return withKeyword(keyword)[0] ?? null
}

function withKeyword(keyword: unknown): Snippet[] {
  // An empty keyword is saved as null, which does not equal the empty key.
  const key = normalizeSnippetKeyword(keyword).toLowerCase()
  return findAll().filter(snippet => snippet.trigger_keyword?.toLowerCase() === key)
}
