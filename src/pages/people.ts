import {
  cleanSenderName,
  displayedSender,
  type SenderEntry,
  visibleDisplayText,
  withoutFilledIn,
} from '#main/foundation/addresses/displayTexts.ts'
import { useMailAccounts } from '#pages/composables/useMailAccounts.ts'
import { t } from '#pages/i18n.ts'
import type { MailSummary } from '#pages/mailCommands/MailSummary.ts'

interface Person {
  name: string
  address: string
  /** The address of one of the user's accounts or aliases. */
  isOwn: boolean
}

export function personOf(entry: SenderEntry | null | undefined): Person {
  const written = withoutFilledIn(entry ?? {})
  const address = visibleDisplayText(written.address)
  const isOwn = useMailAccounts().ownAddresses.value.has(address.toLowerCase())
  return {
    name: cleanSenderName(written.name, address) || t('reading.unknownSender'),
    address,
    isOwn: isOwn && address !== '',
  }
}

export const senderOf = (mail: Pick<MailSummary, 'mail_from'>) => personOf(displayedSender(mail.mail_from))
