import { codeOf, errorMessage } from '#main/foundation/failures.ts'
import { t } from '#main/i18n/mainI18n.ts'

const MAX_SHOWN = 200

/** A sentence, the codes that lead to it, and the messages that do. The first row that fits counts. */
const CAUSES = [
  ['notFound', /^ENOTFOUND$/],
  ['dnsUnavailable', /^EAI_AGAIN$/],
  ['refused', /^ECONNREFUSED$/],
  ['reset', /^(ECONNRESET|EPIPE)$/],
  ['unreachable', /^(EHOSTUNREACH|ENETUNREACH|ENETDOWN)$/],
  ['timeout', /^E(SOCKET)?TIMEDOUT$/],
  ['certExpired', /^CERT_HAS_EXPIRED$/],
  ['certNotYetValid', /^CERT_NOT_YET_VALID$/],
  ['certSelfSigned', /^DEPTH_ZERO_SELF_SIGNED_CERT$/],
  ['certName', /^ERR_TLS_CERT_ALTNAME_INVALID$/],
  [
    'certUntrusted',
    /^(SELF_SIGNED_CERT_IN_CHAIN|UNABLE_TO_VERIFY_LEAF_SIGNATURE|UNABLE_TO_GET_ISSUER_CERT(_LOCALLY)?|CERT_(UNTRUSTED|REVOKED))$/,
  ],
  ['notHttps', /^ERR_SSL_WRONG_VERSION_NUMBER$/, /wrong[ _]version[ _]number/i],
  ['tls', /^(EPROTO$|ERR_SSL_)/, /SSL routines/i],
] as const

/** Why a request got no answer, in the user's language. */
export function networkErrorMessage(error: unknown): string {
  const code = codeOf(error)
  const message = errorMessage(error, '')
  const cause = CAUSES.find(([, codes, messages]) => codes.test(code) || messages?.test(message))
  if (cause) return t(`networkErrors.${cause[0]}`)
  return message
    ? t('networkErrors.other', { error: message.slice(0, MAX_SHOWN) })
    : t('networkErrors.unknown')
}
