/*
 * Merges two settings, an order of keys and a map of shown flags, into one computed list of
 * columns, and turns a contact into the text of a cell. The setters change no column directly:
 * each writes a new value to its setting, from which the list follows.
 */
import { computed } from 'vue'
import { contactSettings } from '#main/contacts/settings.ts'
import { CONTACT_TABLE_COLUMNS, defaultColumnOrder } from '#main/contacts/shared/ContactTableColumns.ts'
import { LINK_FIELD_KINDS } from '#main/contacts/shared/linkKinds.ts'
import type { Contact } from '#main/foundation/records/Contact.ts'
import { useSetting } from '#pages/composables/useSetting.ts'
import { formatDay } from '#pages/formats.ts'

type ColumnKey = (typeof CONTACT_TABLE_COLUMNS)[number]['key']

/** The columns after the name, hidden ones included, as the user arranged them. */
export function useContactColumns() {
  const order = useSetting(contactSettings.columnOrder)
  const shown = useSetting(contactSettings.shownColumns)
  // The Set keeps the first place of a key: saved b, a and default a, b, c give b, a, c.
  const columns = computed(() =>
    [...new Set([...order.value, ...defaultColumnOrder()])]
      .flatMap(key => CONTACT_TABLE_COLUMNS.filter(column => column.key === key))
      .map(column => ({ ...column, isShown: shown.value[column.key] ?? column.isShown })),
  )
  return {
    columns,
    show(key: ColumnKey, isShown: boolean): void {
      shown.value = { ...shown.value, [key]: isShown }
    },
    moveBy(key: ColumnKey, step: 1 | -1): void {
      const keys = columns.value.map(column => column.key)
      const from = keys.indexOf(key)
      // At either end there is no neighbour and nothing moves. In a, b, c, a step of 1 for a gives
      // b, a, c.
      if (keys[from + step]) order.value = keys.toSpliced(from, 1).toSpliced(from + step, 0, key)
    },
  }
}

export function cellText(contact: Contact, key: ColumnKey): string {
  if (key === 'created') return formatDay(`${contact.created_at.replace(' ', 'T')}Z`)
  if (key !== 'website' && key !== 'links' && key !== 'messengers') return contact[key] ?? ''
  return contact.links
    .flatMap(({ kind, value }) => (LINK_FIELD_KINDS[key].includes(kind) ? value : []))
    .join(', ')
}
