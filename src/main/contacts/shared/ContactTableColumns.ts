/** In their default order. The name always stands before them. */
export const CONTACT_TABLE_COLUMNS = [
  { key: 'company', label: 'contactManagement.fields.company', sortKey: 'company', isShown: true },
  { key: 'contact_group', label: 'contactManagement.fields.group', sortKey: 'contact_group', isShown: true },
  { key: 'email', label: 'contactManagement.fields.email', sortKey: 'email', isShown: true },
  { key: 'created', label: 'contactManagement.fields.created', sortKey: 'created_at', isShown: true },
  { key: 'phone_business', label: 'contactManagement.fields.phone_business', sortKey: null, isShown: false },
  { key: 'phone_mobile', label: 'contactManagement.fields.phone_mobile', sortKey: null, isShown: false },
  { key: 'phone_private', label: 'contactManagement.fields.phone_private', sortKey: null, isShown: false },
  { key: 'website', label: 'contactLinks.kinds.website', sortKey: null, isShown: false },
  { key: 'links', label: 'contactManagement.fields.links', sortKey: null, isShown: false },
  { key: 'messengers', label: 'contactManagement.fields.messengers', sortKey: null, isShown: false },
] as const

/**
 * Builds a new array at each call, so a caller may reorder it without touching the shared table.
 * It starts with company, contact_group, email and created, and includes the columns that are
 * hidden by default, because order and visibility are separate. The name is not in it, so it
 * cannot be moved through this list.
 */
export const defaultColumnOrder = (): string[] => CONTACT_TABLE_COLUMNS.map(({ key }) => key)
