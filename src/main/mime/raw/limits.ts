/** A message of more MIME parts than this is not read. */
export const MAX_MIME_PARTS = 20_000
