// A sender may write pictures into the markup, megabytes of them. Each mark and each move of a mail writes its row as a
// whole, so these pictures stand in `mail_pictures`, and a mark in the text says where each belongs.

const PICTURE = /data:image\/[\w.+-]{1,30};base64,/g
const NOT_BASE64 = /[^\w+/=]/g
/** In place of the data, none of which begins like this. */
export const MARK = '@apart'
/** The mark as a text with pictures apart has it; an address may well end in "@apartments.example". */
export const PICTURE_MARK = `;base64,${MARK}`
const MARKED = new RegExp(`(?<=;base64,)${MARK}`, 'g')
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

/** The data of the long pictures, and the text with marks in their place. */
export function splitPictures(html: string): { text: string; pictures: string[] } {
  // A text with marks of its own stays whole.
  if (html.includes(PICTURE_MARK)) return { text: html, pictures: [] }
  const pictures: string[] = []
  let text = ''
  let position = 0
  for (const { start, end } of pictureData(html)) {
    if (end - start < MIN_LENGTH) continue
    pictures.push(html.slice(start, end))
    text += html.slice(position, start) + MARK
    position = end
  }
  return { text: text + html.slice(position), pictures }
}

/** A line for each long picture; null without any. */
export const picturesOf = (html: unknown) => splitPictures(String(html)).pictures.join('\n') || null

export const withoutPictures = (html: unknown) => splitPictures(String(html)).text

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
