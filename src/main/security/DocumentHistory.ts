import { type DocumentBase, isAppRendererUrl } from '#main/runtime/AppOrigin.ts'

const strangers = new Set<number>()

/** Must hear of every document that a window's main frame has shown. */
export function noteCommittedDocument(pageId: number, url: string, base: DocumentBase | null): void {
  if (!isAppRendererUrl(url, base)) strangers.add(pageId)
}

/** Whether the page ever showed anything but the app; coming back does not clear it. */
export function hasLeftAppDocument(pageId: number): boolean {
  return strangers.has(pageId)
}

export function forgetWebContents(pageId: number): void {
  strangers.delete(pageId)
}
