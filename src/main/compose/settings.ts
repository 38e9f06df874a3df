import { setting } from '#main/foundation/settings.ts'

export const composeSettings = {
  /** `resolveComposeDefaultFont` turns the two into a font that is on offer. */
  defaultFontFamily: setting('compose.defaultFontFamily', ''),
  defaultFontSize: setting('compose.defaultFontSize', ''),
  /** The identity ("acct:3", "alias:7") of the last mail that was sent or queued; the main process writes it. */
  lastUsedSender: setting('compose.lastUsedSender', ''),
}
