import { setting } from '#main/foundation/settings.ts'

const reminder = (name: string, minutes: number) => ({
  enabled: setting(`calendar.${name}.enabled`, true),
  minutes: setting(`calendar.${name}.minutes`, minutes),
})

export const calendarSettings = {
  /** Every invitation that is stored in a calendar gets them. */
  reminders: [reminder('reminder1', 15), reminder('reminder2', 1440)],
}
