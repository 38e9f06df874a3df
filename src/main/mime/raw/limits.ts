/** What follows that many MIME parts is read as text of the last one. */
export const MAX_MIME_PARTS = 1_000

/** A multipart that is nested deeper is not taken apart. */
export const MAX_MIME_DEPTH = 100

/** Further parts of a mail are not listed: for each row, triggers search the mail's body and rewrite its row. */
export const MAX_ATTACHMENT_ROWS = 500
