import { type DocumentBase, isAppRendererUrl, parseAppBase } from '#main/runtime/AppOrigin.ts'

/** Who made a call, as far as it can be told. */
export interface IpcSender {
  /** Address of the calling frame; null when the frame is gone. */
  frameUrl: string | null
  isMainFrame: boolean
  pageUrl: string
  everLeftApp: boolean
}

/** Lets a window that is not the app's call exactly these channels from exactly these documents. */
export interface Exemption {
  channels: readonly string[]
  urls: readonly string[]
}

export type Refusal = 'no-frame' | 'subframe' | 'channel-not-exempt' | 'exempt-url-mismatch' | 'foreign-url'

/** Null when the call may proceed. */
export function refusalOf(
  sender: IpcSender,
  channel: string,
  base: DocumentBase | null,
  exemption: Exemption | undefined,
): Refusal | null {
  if (!sender.frameUrl) {
    const isApp = !exemption && !sender.everLeftApp && isAppRendererUrl(sender.pageUrl, base)
    return isApp ? null : 'no-frame'
  }
  if (!sender.isMainFrame) return 'subframe'
  if (exemption) {
    if (!exemption.channels.includes(channel)) return 'channel-not-exempt'
    const matches = exemption.urls.some(url => isAppRendererUrl(sender.frameUrl, parseAppBase(url)))
    return matches ? null : 'exempt-url-mismatch'
  }
  return isAppRendererUrl(sender.frameUrl, base) ? null : 'foreign-url'
}
