/** Origins of tags that another program made: deleting one here may only hide it. */
const SERVER_ORIGINS: ReadonlySet<string> = new Set(['server', 'thunderbird-import', 'gmail-label'])

export class MailTag {
  id: number
  name: string
  /** Six hexadecimal digits without "#". */
  color_hex: string
  /** Where the tag came from; only the tag list knows it. */
  declare origin?: string

  constructor(source: object) {
    const row = source as { id: number; name: string; color_hex?: string | null; origin?: unknown }
    this.id = row.id
    this.name = row.name
    this.color_hex = row.color_hex || '000000'
    if (row.origin) this.origin = String(row.origin)
  }

  static isFromServer(tag: { origin?: string | null } | null | undefined): boolean {
    return SERVER_ORIGINS.has(tag?.origin ?? '')
  }

  static fromDatabase(row: object): MailTag {
    return new MailTag(row)
  }

  static fromObject(object: object): MailTag {
    return new MailTag(object)
  }
}
