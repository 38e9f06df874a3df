// A sender may write pictures into the markup, megabytes of them. Each mark and each move of a mail writes its row as a
// whole, so these pictures stand in `mail_pictures`, and a mark in the text says where each belongs.

const PICTURE = /data:image\/[\w.+-]{1,30};base64,/g
const NOT_BASE64 = /[^\w+/=]/g
/** No data of a picture begins like this. */
export const PICTURE_MARK = '@apart'
const MARKED = new RegExp(`(?<=;base64,)${PICTURE_MARK}`, 'g')
const MIN_LENGTH = 16 * 1024

/** Where the data of the pictures in a text begin and end. */
export function* pictureData(html: string): Generator<{ start: number; end: number }> {
  for (const { index, 0: address } of html.matchAll(PICTURE)) {
    const start = index + address.length
    // One expression for a whole picture would run out of stack.
    NOT_BASE64.lastIndex = start
    yield { start, end: NOT_BASE64.exec(html)?.index ?? html.length }
  }
}

function longPictures(html: string): { start: number; end: number }[] {
  // A text with marks of its own stays whole.
  if (html.includes(PICTURE_MARK)) return []
  return [...pictureData(html)].filter(({ start, end }) => end - start >= MIN_LENGTH)
}

/** The data of the long pictures, a line for each; null without any. */
export function picturesOf(text: unknown): string | null {
  const html = String(text)
  const data = longPictures(html).map(({ start, end }) => html.slice(start, end))
  return data.join('\n') || null
}

/** The text with marks in place of what `picturesOf` finds. */
export function withoutPictures(text: unknown): string {
  const html = String(text)
  let rest = ''
  let position = 0
  for (const { start, end } of longPictures(html)) {
    rest += html.slice(position, start) + PICTURE_MARK
    position = end
  }
  return rest + html.slice(position)
}

export function withPictures(html: unknown, pictures: unknown): string {
  const data = String(pictures).split('\n').values()
  return String(html).replace(MARKED, mark => data.next().value ?? mark)
}

/**
 * The whole text of the mail in the row `mail`, as SQL: for whoever shows, copies or sends it. What only looks for words
 * reads `mail_body`.
 */
export const wholeBodySql = (mail: string) => `ifnull(
  (SELECT zv_with_pictures(${mail}.mail_body, data) FROM mail_pictures WHERE mail_pid = ${mail}.pid), ${mail}.mail_body)`

/** Whether `mail_body` is all there is. */
export const hasWholeBodySql = (mail: string) =>
  `NOT EXISTS (SELECT 1 FROM mail_pictures WHERE mail_pid = ${mail}.pid)`
