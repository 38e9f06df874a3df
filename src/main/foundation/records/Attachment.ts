/** One row of `attachments`, without its cache columns. */
export class Attachment {
  id: number
  mail_pid: number
  filename: string
  /** Path of a copy the app keeps itself, such as a draft's own file; empty when there is none. */
  filepath: string
  size: number
  mime_type: string
  hash: string | null
  cid: string | null
  /** The type that the part itself declares. */
  disposition: string | null
  /** 1 for a picture of the mail's text, 0 for a file, null while that is undecided. */
  is_inline: number | null

  constructor(source: object) {
    const row = source as Attachment
    this.id = row.id
    this.mail_pid = row.mail_pid
    this.filename = row.filename
    this.filepath = row.filepath
    this.size = row.size
    this.mime_type = row.mime_type
    this.hash = row.hash
    this.cid = row.cid || null
    this.disposition = row.disposition ?? null
    this.is_inline = row.is_inline ?? null
  }
}
