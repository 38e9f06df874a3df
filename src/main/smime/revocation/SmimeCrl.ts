/*
 * Reads certificate revocation lists and decides whether a certificate is good, revoked or of
 * unknown status. Parsing stays shallow at first and notes a reason when the list has a scope or
 * extension that is not supported. The status check then tests scope, issuer, signature and dates
 * before it searches the entries, and a failed test gives 'unknown' and not 'good'. The two
 * functions for long lists take raw bytes and parse them again, so callers need not pass parsed
 * nodes along.
 */
import { X509Certificate } from 'node:crypto'
import { inThreadWhenLong } from '#main/mime/parser/messageThreads.ts'
import {
  type Asn1Node,
  boolOf,
  contextChild,
  type DerExtension,
  integerHex,
  isContext,
  type MaybeNode,
  nodeBytes,
  nodeContent,
  parseAsn1,
  primitiveOf,
  readChildren,
  readExtensions,
  timeOf,
  universal,
} from '../asn1/Asn1Tlv.ts'
import { certDerParts, epochSeconds } from '../certificates/SmimeX509.ts'
import { type Signature, verifyWithAlgorithm } from '../cms/algorithms.ts'

// Certificate revocation lists (RFC 5280, section 5). A list counts only when its whole scope is understood.

const CRL_DISTRIBUTION_POINTS = '2.5.29.31'
const DELTA_CRL_INDICATOR = '2.5.29.27'
const ISSUING_DISTRIBUTION_POINT = '2.5.29.28'
const REASON_CODE = '2.5.29.21'
const INVALIDITY_DATE = '2.5.29.24'
const CERTIFICATE_ISSUER = '2.5.29.29'
/** cRLNumber, authorityKeyIdentifier, freshestCRL, authorityInfoAccess, expiredCertsOnCRL. */
const HARMLESS_EXTENSIONS = ['2.5.29.20', '2.5.29.35', '2.5.29.46', '1.3.6.1.5.5.7.1.1', '2.5.29.60']
const REASONS: Record<number, string> = {
  1: 'keyCompromise',
  2: 'cACompromise',
  3: 'affiliationChanged',
  4: 'superseded',
  5: 'cessationOfOperation',
  6: 'certificateHold',
  8: 'removeFromCRL',
  9: 'privilegeWithdrawn',
  10: 'aACompromise',
}
/**
 * One day: 24 × 60 × 60 × 1000 milliseconds.
 */
const CLOCK_TOLERANCE_MS = 86_400_000

/** In epoch seconds. */
interface CrlEntry {
  revokedAt: number
  reason: string | null
  invalidSince: number | null
}

export interface ParsedCrl {
  issuer: Buffer
  /**
   * In milliseconds, as they are compared with Date.now(), unlike the seconds in CrlEntry.
   */
  thisUpdate: number
  nextUpdate: number | undefined
  /** Why the list cannot be used. */
  unsupported?: string
  scope: 'all' | 'user' | 'ca'
  /** What the signature covers. */
  tbs: Buffer
  signature: Signature
  /** Not read yet: a large authority has hundreds of thousands of entries. */
  revoked: MaybeNode
}

export type CrlCertStatus =
  { status: 'good' } | ({ status: 'revoked' } & CrlEntry) | { status: 'unknown'; problem: string }

/** The web addresses of the lists that cover the certificate for every reason. */
export function crlUrlsOf(cert: X509Certificate): string[] {
  // In a distribution point, [1] limits the reasons and [2] names another CRL issuer; points with
  // either are skipped. The addresses lie under [0] for the point, then [0] for the full name, and
  // there [6] marks a URI.
  const urls = (certDerParts(cert).extension(CRL_DISTRIBUTION_POINTS)?.children ?? [])
    .filter(point => !contextChild(point, 1) && !contextChild(point, 2))
    .flatMap(point => contextChild(contextChild(point, 0), 0)?.children ?? [])
    .filter(name => isContext(name, 6) && !name.constructed)
    .map(name => nodeContent(name).toString('latin1').trim())
  // Other schemes such as ldap are dropped, and duplicates too, while the order of the certificate
  // is kept.
  return [...new Set(urls.filter(url => /^https?:\/\//i.test(url)))]
}

/** Throws for what is no list. Does not check the signature. */
export function parseCrl(der: Buffer): ParsedCrl {
  // The limit of 2 keeps the entries from being unfolded here; small parts that are needed whole
  // are parsed again by wholeOf.
  const [tbs, algorithm, bits] = universal(parseAsn1(der, 2), 'SEQUENCE')?.children ?? []
  const signature = primitiveOf(bits, 'BIT_STRING')
  if (!tbs || !universal(tbs, 'SEQUENCE') || !signature) throw new Error('not a CRL')
  // The version is optional, so a leading INTEGER is cut off first. What remains begins with the
  // signature algorithm, which is skipped, then issuer and thisUpdate.
  const [, issuer, issued, ...optional] = tbs.children.slice(universal(tbs.children[0], 'INTEGER') ? 1 : 0)
  const thisUpdate = timeOf(issued)
  if (!issuer || !universal(issuer, 'SEQUENCE') || thisUpdate === undefined)
    throw new Error('CRL without issuer or thisUpdate')

  const extensions = contextChild(tbs, 0)
  // Entries are searched by tag because nextUpdate may be absent, which shifts them forward. The
  // first byte of a BIT STRING counts its unused bits and is not part of the signature, hence
  // subarray(1).
  return {
    issuer: nodeBytes(issuer),
    thisUpdate,
    nextUpdate: timeOf(optional[0]),
    ...readScope(readExtensions(extensions && wholeOf(extensions).children[0])),
    tbs: nodeBytes(tbs),
    signature: { algorithm: algorithm && wholeOf(algorithm), value: signature.subarray(1) },
    revoked: optional.find(field => universal(field, 'SEQUENCE')),
  }
}

const wholeOf = (node: Asn1Node) => parseAsn1(nodeBytes(node))

function readScope(extensions: DerExtension[]): Pick<ParsedCrl, 'scope' | 'unsupported'> {
  let scope: ParsedCrl['scope'] = 'all'
  let unsupported: string | undefined
  // A later finding may replace an earlier text, but nothing clears it again, so one unsupported
  // extension is enough to rule out the list.
  for (const { oid, critical, value } of extensions) {
    if (oid === DELTA_CRL_INDICATOR) unsupported = 'delta CRL'
    else if (oid === ISSUING_DISTRIBUTION_POINT) {
      if (!value) unsupported = 'unreadable issuingDistributionPoint'
      // Flags [1] and [2] narrow the list to user or CA certificates, which can still be used and
      // is compared with the certificate later. The fields after them rule the list out.
      if (boolOf(contextChild(value, 1))) scope = 'user'
      if (boolOf(contextChild(value, 2))) scope = 'ca'
      if (contextChild(value, 3)) unsupported = 'CRL for some reasons only'
      if (boolOf(contextChild(value, 4))) unsupported = 'indirect CRL'
      if (boolOf(contextChild(value, 5))) unsupported = 'attribute certificate CRL'
    } else if (critical && !HARMLESS_EXTENSIONS.includes(oid)) unsupported = `critical CRL extension ${oid}`
  }
  return { scope, unsupported }
}

/** Of several for one certificate the last counts. */
function findEntry(list: Asn1Node, serialHex: string): CrlEntry | 'unsupported' | undefined {
  let found: Asn1Node | undefined
  try {
    // Just the serial number of each entry is read, and the match is unfolded afterwards. The loop
    // runs to the end, since a later entry for the same serial replaces an earlier one.
    for (const entry of readChildren(list)) {
      const [serial] = readChildren(entry)
      if (integerHex(serial) === serialHex) found = entry
    }
    return found && readEntry(wholeOf(found))
  } catch {
    // A damaged list must not look like one without the certificate, so a read error has a result
    // of its own.
    return 'unsupported'
  }
}

function readEntry({ children: [, date, extensions] }: Asn1Node): CrlEntry | 'unsupported' {
  const revokedAt = timeOf(date)
  if (revokedAt === undefined) return 'unsupported'
  const entry: CrlEntry = { revokedAt: epochSeconds(revokedAt), reason: null, invalidSince: null }
  for (const { oid, critical, value } of readExtensions(extensions)) {
    const code = oid === REASON_CODE && primitiveOf(value, 'ENUMERATED')
    // The bytes are joined with the highest first: a single byte 1 gives 'keyCompromise', and 7,
    // which is not in the table, gives 'unspecified'.
    if (code) entry.reason = REASONS[code.reduce((sum, byte) => sum * 256 + byte, 0)] ?? 'unspecified'
    else if (oid === INVALIDITY_DATE && value) entry.invalidSince = epochSeconds(timeOf(value) ?? 0) || null
    else if (oid === CERTIFICATE_ISSUER || critical) return 'unsupported'
  }
  return entry
}

/** Both take a while for a long list. Certificates come as their bytes. */
export const isSignedCrl = inThreadWhenLong('isSignedCrl', (der: Buffer, issuer: Buffer): boolean => {
  const { signature, tbs } = parseCrl(der)
  return verifyWithAlgorithm(new X509Certificate(issuer), signature, tbs).ok
})
export const checkCertificateAgainstCrl = inThreadWhenLong(
  'checkCertificateAgainstCrl',
  (der: Buffer, cert: Buffer, issuer: Buffer) =>
    statusIn(parseCrl(der), new X509Certificate(cert), new X509Certificate(issuer)),
)

function statusIn(crl: ParsedCrl, cert: X509Certificate, issuer: X509Certificate): CrlCertStatus {
  const unknown = (problem: string): CrlCertStatus => ({ status: 'unknown', problem })
  // The order matters: the entries are searched only once scope, issuer, signature and dates have
  // passed, so an unverified list can neither clear nor revoke a certificate.
  if (crl.unsupported) return unknown(crl.unsupported)
  const facts = certDerParts(cert)
  if (!facts.issuer.equals(crl.issuer)) return unknown('CRL from another issuer')
  if (crl.scope === 'user' && cert.ca) return unknown('CRL for end-entity certificates only')
  if (crl.scope === 'ca' && !cert.ca) return unknown('CRL for CA certificates only')
  const { keyUsage } = certDerParts(issuer)
  // An issuer without a key usage extension is not restricted; if usages are listed, cRLSign has
  // to be among them.
  if (keyUsage.length > 0 && !keyUsage.includes('cRLSign')) return unknown('issuer may not sign CRLs')
  const { ok, unsupported } = verifyWithAlgorithm(issuer, crl.signature, crl.tbs)
  if (!ok) return unknown(unsupported ? `unsupported ${unsupported}` : 'CRL signature does not verify')
  // The tolerance covers just the start: a list dated an hour ahead is accepted, but one past its
  // nextUpdate is refused at once. Without nextUpdate a list does not expire here.
  if (crl.thisUpdate > Date.now() + CLOCK_TOLERANCE_MS) return unknown('CRL issued in the future')
  if (crl.nextUpdate !== undefined && crl.nextUpdate < Date.now()) return unknown('CRL expired')

  const entry = crl.revoked && findEntry(crl.revoked, facts.serialHex)
  if (entry === 'unsupported') return unknown('unreadable CRL entry')
  // No entry means good, and so does 'removeFromCRL', which lifts an earlier hold.
  return !entry || entry.reason === 'removeFromCRL' ? { status: 'good' } : { status: 'revoked', ...entry }
}
