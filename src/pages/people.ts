import { comparableAddress } from '#main/foundation/addresses/comparableAddress.ts'
import {
  cleanSenderName,
  displayedSender,
  type SenderEntry,
  visibleDisplayText,
  withoutFilledIn,
} from '#main/foundation/addresses/displayTexts.ts'
import type { Mail } from '#main/foundation/records/Mail.ts'
import { useMailAccounts } from '#pages/composables/useMailAccounts.ts'
import { t } from '#pages/i18n.ts'
import type { MailSummary } from '#pages/mailCommands/MailSummary.ts'

interface Person {
  name: string
  address: string
}

export function personOf(entry: SenderEntry | null | undefined): Person {
  const written = withoutFilledIn(entry ?? {})
  const address = visibleDisplayText(written.address)
  return { name: cleanSenderName(written.name, address) || t('reading.unknownSender'), address }
}

/** As the heads of mails have them. */
export const addressLine = (entries: readonly SenderEntry[]): string =>
  entries
    .map(personOf)
    .map(({ name, address }) => (address && name !== address ? `${name} <${address}>` : name))
    .join(', ')

export const senderOf = (mail: Pick<MailSummary, 'mail_from'>) => personOf(displayedSender(mail.mail_from))

/**
 * Also where the address is the user's own, somebody may share it, such as that of an office. A web form may send under
 * any of them, and asks for answers elsewhere.
 */
export async function isWrittenByUser(
  mail: Pick<Mail, 'pid' | 'mail_account_id' | 'mail_from' | 'mail_replyto'>,
): Promise<boolean> {
  const { address } = senderOf(mail)
  if (!isOwnIn(mail.mail_account_id, address)) return false
  const isAlias = useMailAccounts().aliases.value.some(
    ({ email_address }) => comparableAddress(email_address) === comparableAddress(address),
  )
  const mayBeForm = mail.mail_replyto.some(entry => !isOwnIn(mail.mail_account_id, personOf(entry).address))
  return !(isAlias || mayBeForm) || !(await window.emailAPI.isFromSharedAlias(mail.pid))
}

/** Whether the address is the user's own, in a mail that the account holds. */
export const isOwnIn = (accountId: number, address: string): boolean =>
  useMailAccounts().ownAddressesIn(accountId).has(comparableAddress(address))
