/*
 * Declares the two tag settings, each with true as its default.
 */
import { setting } from '#main/foundation/settings.ts'

export const tagSettings = {
  enabled: setting('mail.tagsFeatureEnabled', true),
  confirmDelete: setting('confirmDialogs.deleteTag', true),
}
