import {
  DEFAULT_COMPOSE_FONT_FAMILY,
  DEFAULT_COMPOSE_FONT_SIZE,
} from '#main/compose/shared/composeDefaultFont.ts'
import { defaultColumnOrder } from '#main/contacts/shared/ContactTableColumns.ts'
import { SOUND_SWITCH_DEFAULTS } from '#main/foundation/SoundDefaults.ts'
import { store } from '#main/runtime/Store.ts'

/** What the pages show as chosen before the user chose anything. */
const DEFAULTS = {
  compose: { defaultFontFamily: DEFAULT_COMPOSE_FONT_FAMILY, defaultFontSize: DEFAULT_COMPOSE_FONT_SIZE },
  contacts: { columnOrder: defaultColumnOrder() },
  sound: SOUND_SWITCH_DEFAULTS,
}

/** Writes the missing ones; what the user has set stays. */
export function fillAppSettingsDefaults(): void {
  for (const [group, defaults] of Object.entries(DEFAULTS)) {
    const key = `appSettings.${group}`
    const stored = (store.get(key) ?? {}) as Record<string, unknown>
    if (Object.keys(defaults).some(name => stored[name] === undefined))
      store.set(key, { ...defaults, ...stored })
  }
}
