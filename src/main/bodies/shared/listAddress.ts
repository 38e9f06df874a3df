import type { Newsletter } from '../channels.ts'

/** Of a newsletter, its sender's; of a mailing list, whose id is its address with a dot, that of the list. */
export const listAddressOf = ({ sender_name, sender_email, list_id }: Newsletter): string =>
  sender_name && sender_name.replace('@', '.') === list_id?.toLowerCase() ? sender_name : sender_email
