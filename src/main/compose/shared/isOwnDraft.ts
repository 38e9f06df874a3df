import { comparableAddress } from '#main/foundation/addresses/comparableAddress.ts'
import type { Mail } from '#main/foundation/records/Mail.ts'

/**
 * For a mail in Drafts. A received one may lie there as well, and a window for writing would replace it on the server.
 * `ownAddresses` are those of the account that holds it.
 */
export function isOwnDraft(
  { hasDraftFlag, mail_from: [sender] }: Pick<Mail, 'hasDraftFlag' | 'mail_from'>,
  ownAddresses: ReadonlySet<string>,
): boolean {
  const address = comparableAddress(sender?.address)
  return hasDraftFlag || !address || ownAddresses.has(address)
}
