/** A message of more MIME parts than this is not read. */
export const MAX_MIME_PARTS = 20_000

/** Further parts of a mail are not listed: for each row, triggers search the mail's body and rewrite its row. */
export const MAX_ATTACHMENT_ROWS = 500
