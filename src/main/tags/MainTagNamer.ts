import { t } from '#main/i18n/mainI18n.ts'

const DEFAULT_KEYS = [
  'thunderbirdImportant',
  'thunderbirdWork',
  'thunderbirdPersonal',
  'thunderbirdToDo',
  'thunderbirdLater',
] as const

/** Names for server keywords that carry none themselves, in the user's language. */
export const mainTagNamer = {
  /** The name of Thunderbird's built-in tag 1 to 5. */
  thunderbirdDefault: (index: number): string => t(`mailActions.tags.serverTags.${DEFAULT_KEYS[index - 1]!}`),
  unreadable: (hint: string): string => t('mailActions.tags.serverTags.unreadable', { id: hint }),
}

export type TagNamer = typeof mainTagNamer
