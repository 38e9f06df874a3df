/** A short text that the compose window inserts, picked or by typing its keyword after a slash. */
export class Snippet {
  id?: number
  name: string
  content_html: string
  order_number: number
  is_favorite: boolean
  /** Without its slash; absent when the snippet has none. */
  trigger_keyword?: string
  /** Epoch milliseconds, like `updated_at`. */
  created_at?: number
  updated_at?: number

  constructor(
    name: string,
    content_html?: string | null,
    order_number = 0,
    is_favorite = false,
    trigger_keyword?: unknown,
  ) {
    this.name = name
    this.content_html = content_html || ''
    this.order_number = order_number
    this.is_favorite = is_favorite
    this.trigger_keyword = normalizeSnippetKeyword(trigger_keyword) || undefined
  }

  static fromDbRow(source: object): Snippet {
    const row = source as {
      id: number
      name: string
      content_html: string | null
      order_number: number | null
      is_favorite: number | null
      trigger_keyword: string | null
      created_at: number
      updated_at: number
    }
    const snippet = new Snippet(
      row.name,
      row.content_html,
      row.order_number || 0,
      Boolean(row.is_favorite),
      row.trigger_keyword,
    )
    snippet.id = row.id
    snippet.created_at = row.created_at
    snippet.updated_at = row.updated_at
    return snippet
  }
}

/** A keyword as it is stored and shown: without leading slashes and blanks; empty for none. */
export function normalizeSnippetKeyword(value: unknown): string {
  return typeof value === 'string' ? value.trim().replace(/^\/+/, '').trim() : ''
}
