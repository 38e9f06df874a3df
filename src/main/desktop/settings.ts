import { setting } from '#main/foundation/settings.ts'

export const desktopSettings = {
  defaultMailClient: setting('dock.defaultMailClient', false),
  dndEnabled: setting('dnd.enabled', false),
  /** Without an end time, do not disturb lasts until the user ends it. */
  dndEndTime: setting<number | null>('dnd.endTime', null),
}
