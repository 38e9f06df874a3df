import { isObject, textOf } from '../errorFields.ts'

/** Why a server's certificate was refused, in the words the user can act on. */
export type CertificateProblem = 'untrusted' | 'hostname' | 'expired'

const PROBLEM_BY_CODE = new Map<string, CertificateProblem>([
  ['DEPTH_ZERO_SELF_SIGNED_CERT', 'untrusted'],
  ['SELF_SIGNED_CERT_IN_CHAIN', 'untrusted'],
  ['UNABLE_TO_VERIFY_LEAF_SIGNATURE', 'untrusted'],
  ['UNABLE_TO_GET_ISSUER_CERT', 'untrusted'],
  ['UNABLE_TO_GET_ISSUER_CERT_LOCALLY', 'untrusted'],
  ['CERT_SIGNATURE_FAILURE', 'untrusted'],
  ['CERT_UNTRUSTED', 'untrusted'],
  ['CERT_REJECTED', 'untrusted'],
  ['INVALID_CA', 'untrusted'],
  ['ERR_TLS_CERT_ALTNAME_INVALID', 'hostname'],
  ['CERT_HAS_EXPIRED', 'expired'],
  ['CERT_NOT_YET_VALID', 'expired'],
])

const PROBLEM_BY_WORDING: [RegExp, CertificateProblem][] = [
  [/self[- ]signed certificate/i, 'untrusted'],
  [/unable to verify the first certificate/i, 'untrusted'],
  [/unable to get (local )?issuer certificate/i, 'untrusted'],
  [/certificate signature failure/i, 'untrusted'],
  [/certificate not trusted/i, 'untrusted'],
  [/does not match certificate's altnames/i, 'hostname'],
  [/certificate has expired/i, 'expired'],
  [/certificate is not yet valid/i, 'expired'],
]

const CODE_IN_TEXT = new RegExp(`(?<![A-Z_])(${[...PROBLEM_BY_CODE.keys()].join('|')})(?![A-Z_])`)

const MAX_NAMES = 5

/** Reads the problem out of an error or its `cause`: their codes first, then their texts. */
export function certificateProblemOf(error: unknown): CertificateProblem | undefined {
  const errors = withCause(error)
  for (const { code } of errors) {
    const problem = PROBLEM_BY_CODE.get(textOf(code))
    if (problem) return problem
  }
  for (const { message } of errors) {
    const problem = certificateProblemOfText(message)
    if (problem) return problem
  }
  return undefined
}

/** The same for a stored error text, such as a queued action's last error. */
export function certificateProblemOfText(text: unknown): CertificateProblem | undefined {
  if (typeof text !== 'string' || text === '') return undefined
  const code = CODE_IN_TEXT.exec(text)?.[1]
  if (code) return PROBLEM_BY_CODE.get(code)
  return PROBLEM_BY_WORDING.find(([wording]) => wording.test(text))?.[1]
}

/** Up to five names that the refused certificate is valid for. */
export function certificateNamesOf(error: unknown): string[] {
  for (const { cert } of withCause(error)) {
    if (!isObject(cert)) continue
    const names = textOf(cert.subjectaltname)
      .split(',')
      .map(entry => /^\s*(?:DNS|IP Address):(.*)$/is.exec(entry)?.[1]?.trim() ?? '')
      .filter(name => name !== '')
    if (names.length > 0) return [...new Set(names)].slice(0, MAX_NAMES)
    const commonName = isObject(cert.subject) ? textOf(cert.subject.CN).trim() : ''
    if (commonName !== '') return [commonName]
  }
  return []
}

/** What a pinned local bridge's changed certificate looks like, at the handshake or in the chain. */
export function isCertificateRejectedError(error: unknown): boolean {
  return withCause(error).some(({ code }) => {
    const problem = PROBLEM_BY_CODE.get(textOf(code))
    return code === 'BRIDGE_CERT_CHANGED' || problem === 'untrusted' || problem === 'hostname'
  })
}

function withCause(error: unknown): Record<string, unknown>[] {
  if (!isObject(error)) return []
  return isObject(error.cause) ? [error, error.cause] : [error]
}
