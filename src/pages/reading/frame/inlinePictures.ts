import { cidKey } from '#main/attachments/shared/cidImages.ts'

/** Not an attribute, which a sender could write too. */
const contentIds = new WeakMap<Element, string>()

/** Puts in the pictures that a mail names by Content-ID. `pictures` holds `data:` addresses by those. */
export function placeInlinePictures(root: ParentNode, pictures: Record<string, string>): void {
  const byKey = new Map(Object.entries(pictures).map(([id, address]) => [cidKey(id), address]))
  for (const picture of root.querySelectorAll('img[src^="cid:" i]')) {
    const key = cidKey(picture.getAttribute('src'))
    const address = byKey.get(key)
    if (!address?.startsWith('data:image/')) continue
    picture.setAttribute('src', address)
    contentIds.set(picture, key)
  }
}

/** The `cidKey` of a picture that was put in. */
export const contentIdOf = (picture: Element) => contentIds.get(picture)
