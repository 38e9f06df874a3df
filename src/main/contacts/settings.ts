import { setting } from '#main/foundation/settings.ts'

export const contactSettings = {
  /** Whose addresses become contacts: "all", "senders", "recipients" or "off". */
  autoCreate: setting<string>('contacts.autoCreate', 'all'),
  /** Keys of `CONTACT_TABLE_COLUMNS`; those that it lacks follow in their default order. */
  columnOrder: setting<string[]>('contacts.columnOrder', []),
  /** Only the columns that the user switched on or off. */
  shownColumns: setting<Record<string, boolean>>('contacts.shownColumns', {}),
}
