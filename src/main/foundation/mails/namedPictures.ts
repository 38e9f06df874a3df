import { pictureData } from './picturesApart.ts'

// Photos make a text megabytes long, and one that is being written is read out after every change. So a name stands for
// the data of each, which the page hands to the main process once.

const NAME = /(?<=;base64,)@named-[\w-]{36}/g
/** More data may follow where they fill several lines. */
const NAMED_PHOTO = /^data:image\/(?!svg)[\w.+-]{1,30};base64,@named-[\w-]{36}/
const MIN_LENGTH = 16 * 1024

export function withNames(html: string, nameOf: (data: string) => string, minLength = MIN_LENGTH): string {
  if (html.length < minLength) return html
  let named = ''
  let position = 0
  for (const { start, end } of pictureData(html)) {
    if (end - start < minLength) continue
    named += html.slice(position, start) + nameOf(html.slice(start, end))
    position = end
  }
  return named + html.slice(position)
}

export const newPictureName = (): string => `@named-${crypto.randomUUID()}`

/** False for a drawing. */
export const isNamedPhoto = (address: string): boolean => NAMED_PHOTO.test(address)

export const namesIn = (html: string): string[] => html.match(NAME) ?? []

export const withNamedData = (html: string, dataOf: (name: string) => string): string =>
  html.replace(NAME, dataOf)
