import type { X509Certificate } from 'node:crypto'
import { isQuickToCheck } from '#main/foundation/quickKeys.ts'
import type { ChainReason, TrustedCA } from '../channels.ts'
import { limitProblemOf } from './issuerLimits.ts'
import { allowsEmail, epochSeconds, fingerprintOf, tryCert, validAt } from './SmimeX509.ts'
import { enabledAuthorities } from './TrustedCADAO.ts'

const MAX_STEPS = 10
/** Of signatures. A sender can enclose dozens of certificates that all seem to have issued each other. */
const MAX_CHECKS = 20

export interface ChainAnchor {
  cert: X509Certificate
  authority: TrustedCA
}

interface ChainResult {
  valid: boolean
  reason?: ChainReason
  /** From the leaf up, as far as the path was found. */
  chain: X509Certificate[]
  anchor?: ChainAnchor
}

/** Every signed mail is held against all roots, and reading them takes longer than the check. */
const parsedAuthorities = new Map<string, X509Certificate | undefined>()

/** The authorities that are switched on right now. */
export function trustedAnchors(): ChainAnchor[] {
  return enabledAuthorities().flatMap(authority => {
    const pem = authority.cert_pem
    if (!parsedAuthorities.has(pem)) parsedAuthorities.set(pem, tryCert(pem))
    const cert = parsedAuthorities.get(pem)
    return cert ? { cert, authority } : []
  })
}

function issuerCheck(): (child: X509Certificate, candidate: X509Certificate) => boolean {
  let checksLeft = MAX_CHECKS
  return (child, candidate) => {
    try {
      if (!child.checkIssued(candidate) || !isQuickToCheck(candidate.publicKey)) return false
      return checksLeft-- > 0 && child.verify(candidate.publicKey)
    } catch {
      return false
    }
  }
}

function unfitAt(cert: X509Certificate, at: number): ChainReason | undefined {
  return validAt(cert, at) ?? (allowsEmail(cert) ? undefined : 'not-for-email')
}

/** An anchor is trusted as it stands, also when it has expired. Revocation is not looked at. */
export function validateChain(
  leaf: X509Certificate,
  intermediates: readonly X509Certificate[],
  anchors: readonly ChainAnchor[],
  at = Date.now(),
): ChainResult {
  const chain = [leaf]
  const issuedBy = issuerCheck()
  const refuse = (reason: ChainReason): ChainResult => ({ valid: false, reason, chain })
  const leafProblem = anchors.length === 0 ? 'no-trusted-cas' : unfitAt(leaf, at)
  if (leafProblem) return refuse(leafProblem)

  for (let step = 0; step < MAX_STEPS; step++) {
    const current = chain.at(-1)!
    const fingerprint = fingerprintOf(current)
    const itself = anchors.find(({ authority }) => authority.fingerprint === fingerprint)
    const anchor = itself ?? anchors.find(({ cert }) => issuedBy(current, cert))
    if (anchor) {
      if (!itself) chain.push(anchor.cert)
      const until = anchor.authority.distrust_after
      const distrusted = until && epochSeconds(leaf.validFromDate.getTime()) > until
      const problem = distrusted ? 'distrusted' : limitProblemOf(chain)
      return problem ? { ...refuse(problem), anchor } : { valid: true, chain, anchor }
    }
    const issuer = intermediates.find(
      cert => !chain.some(({ raw }) => raw.equals(cert.raw)) && issuedBy(current, cert),
    )
    if (!issuer) return refuse(issuedBy(current, current) ? 'untrusted-root' : 'incomplete-chain')
    chain.push(issuer)
    const problem = issuer.ca ? unfitAt(issuer, at) : 'not-a-ca'
    if (problem) return refuse(problem)
  }
  return refuse('incomplete-chain')
}
