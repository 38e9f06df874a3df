/**
 * Pairs a name with an HTML body; the constructor turns null or missing content into '' and leaves
 * `id` for `fromDbRow` to fill.
 */
export class Signature {
  id?: number
  name: string
  content_html: string

  constructor(name: string, content_html?: string | null) {
    this.name = name
    this.content_html = content_html || ''
  }

  static fromDbRow(source: object): Signature {
    const row = source as { id: number; name: string; content_html: string | null }
    const signature = new Signature(row.name, row.content_html)
    signature.id = row.id
    return signature
  }
}
