/*
 * Turns the stored PGP and S/MIME columns of a mail into one shared set of yes/no states. The
 * states are not exclusive: a locked mail is also encrypted. A signature that is pending or
 * unchecked is neither valid nor invalid.
 */
import { isPgpEncryptedStatus, signatureCoversOnlyPart } from '#main/openpgp/shared/verdicts.ts'
import type { CryptoState } from '../shared/catalogue.ts'
import { valueAsText } from '../shared/ruleTypes.ts'
import type { ConditionFacts } from './contextTypes.ts'

const SMIME_ENCRYPTED = ['encrypted', 'signed+encrypted', 'encrypted-locked', 'encrypted-key-missing']

const plain = (value: unknown) => valueAsText(value).toLowerCase()

export function pgpStatesOf(facts: ConditionFacts): Record<CryptoState, boolean> {
  const status = plain(facts.pgpStatus)
  const state = plain(facts.pgpSignatureState)
  // A decrypted mail may carry a signature too; the two checks below decide whether it counts.
  const isSigned = status === 'decrypted' || status === 'signed'
  // A stored state outranks the boolean column: "pending" beside true gives neither valid nor
  // invalid.
  const isValid = state
    ? state === 'valid' || state === 'valid-unconfirmed'
    : facts.pgpSignatureValid === true
  const isInvalid = state ? state === 'invalid' || state === 'mismatch' : facts.pgpSignatureValid === false
  return {
    encrypted: isPgpEncryptedStatus(status),
    signed_only: status === 'signed',
    signed_valid: isSigned && isValid && !signatureCoversOnlyPart(facts.pgpSignatureReasons),
    signed_invalid: isSigned && isInvalid,
    locked: status === 'encrypted-locked',
    key_missing: status === 'encrypted-key-missing',
    error: status === 'error',
  }
}

export function smimeStatesOf(facts: ConditionFacts): Record<CryptoState, boolean> {
  const status = plain(facts.smimeStatus)
  // The status "error" alone proves nothing. Only with failed content does it count, and then as
  // encrypted and as an error.
  const decryptionFailed = status === 'error' && plain(facts.cryptoContentStatus) === 'failed'
  const kind = plain(facts.smimeSignatureKind) || kindFromColumns(status, facts.smimeSignatureValid)
  return {
    encrypted: SMIME_ENCRYPTED.includes(status) || decryptionFailed,
    signed_only: status === 'signed',
    signed_valid: kind === 'verified' || kind === 'unconfirmed',
    signed_invalid: kind === 'invalid' || kind === 'mismatch' || kind === 'revoked',
    locked: status === 'encrypted-locked',
    key_missing: status === 'encrypted-key-missing',
    error: decryptionFailed,
  }
}

/**
 * Stands in when no kind is stored. Mere columns never yield "verified", but "unconfirmed" counts
 * as valid as well.
 */
function kindFromColumns(status: string, isValid: boolean | null): string {
  if (status !== 'signed' && status !== 'signed+encrypted') return 'none'
  if (isValid == null) return 'unchecked'
  return isValid ? 'unconfirmed' : 'invalid'
}
