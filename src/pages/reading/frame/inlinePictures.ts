import { cidKey } from '#main/mime/shared/cidImages.ts'
import { pictureRoom } from '#main/mime/shared/pictureRoom.ts'

const HELD = 'data-content-id'
/** Not an attribute, which a copied mail would take along. */
const contentIds = new WeakMap<Element, string>()

/** Notes the pictures that a mail names by Content-ID. The browser would try to load each of them, and fail. */
export function holdInlinePictures(root: ParentNode): void {
  for (const forged of root.querySelectorAll(`[${HELD}]`)) forged.removeAttribute(HELD)
  for (const picture of root.querySelectorAll('img[src^="cid:" i]')) {
    picture.setAttribute(HELD, cidKey(picture.getAttribute('src')))
    picture.removeAttribute('src')
  }
}

/** Puts in the pictures that were held. `pictures` holds `data:` addresses by Content-ID; more may come later. */
export function placeInlinePictures(
  root: ParentNode,
  pictures: Record<string, string>,
  hasRoomFor = pictureRoom(),
): void {
  const byKey = new Map(Object.entries(pictures).map(([id, address]) => [cidKey(id), address]))
  if (byKey.size === 0) return
  for (const picture of root.querySelectorAll(`img[${HELD}]:not([src])`)) {
    const key = picture.getAttribute(HELD)!
    const address = byKey.get(key)
    if (!address?.startsWith('data:image/') || !hasRoomFor(address)) continue
    picture.setAttribute('src', address)
    contentIds.set(picture, key)
  }
}

/** The `cidKey` of a picture that was put in. */
export const contentIdOf = (picture: Element) => contentIds.get(picture)
