import type { InlinePictures } from '#main/attachments/channels.ts'
import { cidKey, isSafePictureUrl } from '#main/mime/shared/cidImages.ts'
import { pictureRoom } from '#main/mime/shared/pictureRoom.ts'

const HELD = 'data-content-id'
/** Neither what is matched nor what is put there can end the address, or whatever else it stands in. */
const CSS_REFERENCE = /(?<=(?<![\w-])url\(\s*["']?)cid:[\w.@%$+=&~!# -]{1,1000}(?=["'\s)])/gi
/** Not an attribute, which a copied mail would take along. */
const contentIds = new WeakMap<Element, string>()

/** All pictures of a mail's text: data URLs by Content-ID. */
export async function loadInlinePictures(mailPid: number): Promise<Record<string, string>> {
  const all: Record<string, string> = {}
  for (let from: number | null = 0; from !== null; ) {
    const portion: InlinePictures = await window.attachmentAPI.getInlineImagePortion(mailPid, from)
    Object.assign(all, portion.pictures)
    from = portion.next
  }
  return all
}

/** Notes the pictures that a mail names by Content-ID. The browser would try to load each of them, and fail. */
export function holdInlinePictures(root: ParentNode): void {
  for (const forged of root.querySelectorAll(`[${HELD}]`)) forged.removeAttribute(HELD)
  for (const picture of root.querySelectorAll('img[src^="cid:" i]')) {
    picture.setAttribute(HELD, cidKey(picture.getAttribute('src')))
    picture.removeAttribute('src')
  }
}

/**
 * Puts in the pictures that were held. `pictures` holds `data:` addresses by Content-ID; more may come later. Returns
 * false when it took longer than `maxMs`: the rest comes with the next call.
 */
export function placeInlinePictures(
  root: ParentNode,
  pictures: Record<string, string>,
  hasRoomFor = pictureRoom(),
  maxMs = Infinity,
): boolean {
  const end = performance.now() + maxMs
  const byKey = new Map(Object.entries(pictures).map(([id, address]) => [cidKey(id), address]))
  if (byKey.size === 0) return true
  for (const picture of root.querySelectorAll(`img[${HELD}]:not([src])`)) {
    const key = picture.getAttribute(HELD)!
    const address = byKey.get(key)
    if (!address) continue
    if (performance.now() > end) return false
    if (!address.startsWith('data:image/') || !hasRoomFor(address)) {
      picture.removeAttribute(HELD)
      continue
    }
    picture.setAttribute('src', address)
    contentIds.set(picture, key)
  }
  placeBackgrounds(root, reference => {
    const address = byKey.get(cidKey(reference))
    return isSafePictureUrl(address) && hasRoomFor(address) ? address : reference
  })
  return true
}

function placeBackgrounds(root: ParentNode, addressOf: (reference: string) => string): void {
  for (const element of root.querySelectorAll('[background^="cid:" i]'))
    element.setAttribute('background', addressOf(element.getAttribute('background')!))
  for (const element of root.querySelectorAll('[style*="cid:" i]'))
    element.setAttribute('style', element.getAttribute('style')!.replace(CSS_REFERENCE, addressOf))
  for (const sheet of root.querySelectorAll('style')) {
    const css = sheet.textContent.replace(CSS_REFERENCE, addressOf)
    if (css !== sheet.textContent) sheet.textContent = css
  }
}

/** The `cidKey` of a picture that was put in. */
export const contentIdOf = (picture: Element) => contentIds.get(picture)
