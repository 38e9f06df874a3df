/** Best first: of several signatures the best one counts. The last two are only ever stored. */
export const SIGNATURE_STATES = [
  'valid',
  'valid-unconfirmed',
  'mismatch',
  'unknown-key',
  'invalid',
  'error',
  'pending',
  'none',
] as const

export type SignatureState = (typeof SIGNATURE_STATES)[number]

export type SignatureReason =
  | 'key-revoked'
  | 'key-expired'
  | 'bad-signature'
  | 'key-rejected'
  | 'sender-mismatch'
  | 'key-from-this-mail'
  | 'key-unconfirmed'
  | 'partial'
  | 'unsigned-attachments'
  | 'unsigned-content'
  | 'malformed'
  | 'source-unavailable'

export interface PgpSignatureVerdict {
  state: SignatureState
  /** The key's fingerprint; of an unknown key the key ID that the signature names. */
  signedBy: string | null
  reasons: SignatureReason[]
}

const VALIDITY: Partial<Record<SignatureState, number>> = {
  valid: 1,
  'valid-unconfirmed': 1,
  invalid: 0,
  mismatch: 0,
}

/** A verdict that names no key. */
export function keylessVerdict(state: SignatureState, ...reasons: SignatureReason[]): PgpSignatureVerdict {
  return { state, signedBy: null, reasons }
}

/** Every writer of a verdict takes its columns of `mails` from here. */
export function pgpSignatureColumns(verdict: PgpSignatureVerdict | null | undefined) {
  return {
    pgp_signature_state: verdict?.state ?? null,
    pgp_signature_valid: (verdict && VALIDITY[verdict.state]) ?? null,
    pgp_signed_by: verdict?.signedBy ?? null,
    pgp_error: verdict?.reasons.join(',') || null,
  }
}

export function signatureReasons(pgpError: string | null | undefined): SignatureReason[] {
  return pgpError?.split(',').map(reason => reason.trim() as SignatureReason) ?? []
}

/** The mail came encrypted, whether or not it was opened. */
export function isPgpEncryptedStatus(status: unknown): boolean {
  return typeof status === 'string' && status !== '' && status !== 'signed'
}

export function signatureCoversOnlyPart(pgpError: string | null | undefined): boolean {
  return signatureReasons(pgpError).some(reason => reason === 'partial' || reason === 'unsigned-attachments')
}

/** Whether a mail owes a check of its OpenPGP signature, or was never looked at for one. */
export function awaitsCheck(
  mail: Record<'pgp_status' | 'pgp_signature_state' | 'smime_status', string | null>,
): boolean {
  const { pgp_status: status, pgp_signature_state: state } = mail
  if (mail.smime_status || (isPgpEncryptedStatus(status) && status !== 'decrypted')) return false
  return state === 'pending' || (status === null && state === null)
}
