import type { Mail } from '#main/foundation/records/Mail.ts'
import type { ListMail } from '#main/search/channels.ts'
import type { ConversationMail } from '#main/threads/shared/ConversationMail.ts'

/** What commands know of a mail: all that a whole `Mail`, a row of the list and a line of a conversation have in common. */
export type MailSummary = Pick<
  Mail,
  (keyof ListMail & keyof ConversationMail) | 'isSeen' | 'isFlagged' | 'isPinned' | 'hasDraftFlag'
> & { only_quotes?: boolean }
