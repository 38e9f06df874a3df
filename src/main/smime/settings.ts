import { setting } from '#main/foundation/settings.ts'

export const smimeSettings = {
  checkRevocation: setting('smime.checkRevocation', true),
}
