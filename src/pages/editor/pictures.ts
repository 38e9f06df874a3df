import { namesIn, newPictureName, withNamedData, withNames } from '#main/foundation/mails/namedPictures.ts'

const dataByName = new Map<string, string>()
const nameByData = new Map<string, string>()

/** HTML with a name in place of each photo, as undo keeps it and drafts go to the main process. */
export const named = (html: string): string => withNames(html, nameOf)

export const whole = (html: string): string => withNamedData(html, dataOf)

/** Words that look like a name stand for themselves. */
const dataOf = (name: string): string => dataByName.get(name) ?? name

function nameOf(data: string): string {
  const known = nameByData.get(data)
  if (known) return known
  const name = newPictureName()
  nameByData.set(data, name)
  dataByName.set(name, data)
  return name
}

const handedOver = new Set<string>()

/** Gives the main process the photos that the text names and that it does not have yet. */
export function handOverPictures(html: string): void {
  for (const name of namesIn(html)) {
    if (handedOver.has(name)) continue
    window.windowAPI.handOverPicture(name, dataOf(name))
    handedOver.add(name)
  }
}
