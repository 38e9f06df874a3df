import { setting } from '#main/foundation/settings.ts'

export const attachmentSettings = {
  /** Ask before opening a file that the system might execute. */
  confirmRiskyOpen: setting('confirmDialogs.openRiskyAttachment', true),
}
