import { normalizeEmailAddress } from '#main/foundation/addresses/outgoingAddresses.ts'
import type { SendRequest } from '../sendRequest.ts'
import { type CryptoSendErrorCode, cryptoSendError } from '../shared/cryptoSendErrors.ts'

export type MailParties = Pick<SendRequest, 'mail_account_id' | 'from' | 'to' | 'cc' | 'bcc'>

/** Bare addresses in lower case, each once. */
export interface CryptoParties {
  accountId: number
  from: string
  /** Everybody but the sender who must be able to read the mail. */
  recipients: string[]
  /** Those of them who see each other: not Bcc. */
  visible: string[]
}

export function cryptoPartiesOf(
  { mail_account_id, from, to, cc = [], bcc = [] }: MailParties,
  more: readonly string[] = [],
): CryptoParties {
  const sender = normalizeEmailAddress(from)
  const others = (list: string[]) =>
    [...new Set(list.map(normalizeEmailAddress))].filter(address => address && address !== sender)
  return {
    accountId: mail_account_id,
    from: sender,
    recipients: others([...more, ...to, ...cc, ...bcc]),
    visible: others([...to, ...cc]),
  }
}

/** Throws the typed error when there is an address to name. */
export function refuseFor(code: CryptoSendErrorCode, addresses: readonly string[]): void {
  if (addresses.length > 0) throw cryptoSendError(code, addresses)
}
