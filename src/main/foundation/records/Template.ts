/** A whole mail body to start from. */
export class Template {
  /**
   * Unset on a template built by the constructor alone; `fromDbRow` copies it from the row.
   */
  id?: number
  name: string
  content_html: string
  order_number: number
  is_favorite: boolean
  /** Epoch milliseconds, like `updated_at`. */
  created_at?: number
  updated_at?: number

  constructor(name: string, content_html?: string | null, order_number = 0, is_favorite = false) {
    this.name = name
    // Null and undefined both end up as '', so the field holds a string.
    this.content_html = content_html || ''
    this.order_number = order_number
    this.is_favorite = is_favorite
  }

  static fromDbRow(source: object): Template {
    const row = source as {
      id: number
      name: string
      content_html: string | null
      order_number: number | null
      is_favorite: number | null
      created_at: number
      updated_at: number
    }
    // A null order becomes 0, and the numeric favourite column becomes a boolean: 1 gives true, 0
    // or null gives false.
    const template = new Template(row.name, row.content_html, row.order_number || 0, Boolean(row.is_favorite))
    template.id = row.id
    template.created_at = row.created_at
    template.updated_at = row.updated_at
    return template
  }
}
