import { setting } from '#main/foundation/settings.ts'

export const composeSettings = {
  /** `resolveComposeDefaultFont` turns the two into a font that is on offer. */
  defaultFontFamily: setting('compose.defaultFontFamily', ''),
  defaultFontSize: setting('compose.defaultFontSize', ''),
  /**
   * Who sends a new mail: the account in view, the identity used last, or the one that last wrote to the recipient. An
   * identity ("acct:3") sends where no account is in view, as in All Inboxes.
   */
  senderMode: setting('compose.senderMode', 'in-view'),
  autoSaveDrafts: setting('compose.autoSaveDrafts', true),
  recipientInsights: setting('compose.recipientInsights', true),
  /** The identity ("acct:3", "alias:7") of the last mail that was sent or queued; the main process writes it. */
  lastUsedSender: setting('compose.lastUsedSender', ''),
}
