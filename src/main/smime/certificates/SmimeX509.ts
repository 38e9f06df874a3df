/*
 * Turns X.509 certificates into the plain facts that the certificate table stores. `tryCert`
 * parses the input, then `factsOf` joins what Node.js tells about the certificate with what
 * `certDerParts` takes from its DER encoding; `analyzeCertificate` does both steps for one input.
 * The name helpers split the text that Node.js makes of subjects and alternative names back into
 * attributes and addresses. Nothing is kept between calls, but the warnings depend on the time of
 * the call. Chains, signatures and revocation are not looked at here.
 */
import { createHash, X509Certificate } from 'node:crypto'
import { certificateAddress } from '#main/openpgp/CryptoIdentity.ts'
import {
  contextChild,
  integerHex,
  isContext,
  nodeBytes,
  octetsOf,
  oidOf,
  parseAsn1,
  primitiveOf,
  readExtensions,
} from '../asn1/Asn1Tlv.ts'

/**
 * The position is the bit number in the key usage extension, by which `certDerParts` picks the
 * names, so the order must stay.
 */
const KEY_USAGE_BITS = [
  'digitalSignature',
  'nonRepudiation',
  'keyEncipherment',
  'dataEncipherment',
  'keyAgreement',
  'keyCertSign',
  'cRLSign',
  'encipherOnly',
  'decipherOnly',
]
const OID_KEY_USAGE = '2.5.29.15'
const OID_SUBJECT_KEY_ID = '2.5.29.14'
const OID_EKU_EMAIL_PROTECTION = '1.3.6.1.5.5.7.3.4'
export const OID_EKU_ANY = '2.5.29.37.0'
const EKU_NAMES: Record<string, string> = {
  [OID_EKU_EMAIL_PROTECTION]: 'emailProtection',
  '1.3.6.1.5.5.7.3.1': 'serverAuth',
  '1.3.6.1.5.5.7.3.2': 'clientAuth',
  '1.3.6.1.5.5.7.3.3': 'codeSigning',
  '1.3.6.1.5.5.7.3.8': 'timeStamping',
}
const MIN_RSA_BITS = 2048

export const epochSeconds = (ms = Date.now()) => Math.floor(ms / 1000)

/** Reads PEM or DER. */
export function tryCert(input: string | Buffer): X509Certificate | undefined {
  try {
    // Only text is trimmed; DER bytes must arrive unchanged.
    return new X509Certificate(typeof input === 'string' ? input.trim() : input)
  } catch {
    return undefined
  }
}

/** Leaves out what it cannot read. */
export function readCerts(pems: readonly string[]): X509Certificate[] {
  return pems.flatMap(pem => tryCert(pem) ?? [])
}

export function certificateBlocks(text: string): string[] {
  // Base64 has no hyphen, so `[^-]+` keeps a match from running on into the next block.
  return text.match(/-----BEGIN CERTIFICATE-----[^-]+-----END CERTIFICATE-----/g) ?? []
}

/** Signing and encryption are for RSA keys only. */
export function rsaCertificate(pem: string): X509Certificate {
  const cert = tryCert(pem)
  // An unreadable certificate ends here too, as its key type is then undefined. So does an
  // `rsa-pss` key, although `factsOf` lists it as RSA.
  if (cert?.publicKey.asymmetricKeyType !== 'rsa') throw new Error('The certificate holds no RSA key.')
  return cert
}

/** The stored form: upper-case hexadecimal without separators. */
export function normalizeFingerprint(text: unknown): string {
  // Upper case comes first, since the filter would drop small letters: "ab:0c" becomes "AB0C", and
  // null an empty string.
  return String(text ?? '')
    .toUpperCase()
    .replace(/[^0-9A-F]/g, '')
}

export function fingerprintOf(cert: X509Certificate): string {
  return normalizeFingerprint(cert.fingerprint256)
}

/** What `X509Certificate` does not tell, or not exactly as it was encoded. */
export function certDerParts(cert: X509Certificate) {
  const [tbs, algorithm] = parseAsn1(cert.raw).children
  const fields = tbs?.children ?? []
  // The version is optional and tagged [0]. Without this shift, its presence would move the serial
  // number, the issuer and the key by one place.
  const [serial, , issuer, , , keyInfo] = isContext(fields[0], 0) ? fields.slice(1) : fields
  if (!serial || !issuer) throw new Error('certificate without TBSCertificate')
  const extensions = readExtensions(contextChild(tbs, 3)?.children[0])
  const extension = (type: string) => extensions.findLast(({ oid }) => oid === type)?.value
  // The first content byte counts the unused bits, hence the 1 in the index below. Bit 0 is the
  // highest of the next byte: a0 means bits 0 and 2, digitalSignature and keyEncipherment. Bit 8,
  // decipherOnly, is in the byte after that.
  const usageBits = primitiveOf(extension(OID_KEY_USAGE), 'BIT_STRING')
  // Skips the count of unused bits, which is not part of the key and must stay out of the hash.
  const keyBits = primitiveOf(keyInfo?.children[1], 'BIT_STRING')?.subarray(1)
  // Without the extension, the identifier of RFC 5280, 4.2.1.2.
  const keyId =
    octetsOf(extension(OID_SUBJECT_KEY_ID)) ?? (keyBits && createHash('sha1').update(keyBits).digest())
  return {
    issuer: nodeBytes(issuer),
    serial: nodeBytes(serial),
    serialHex: integerHex(serial) ?? '',
    subjectKeyIdHex: keyId?.toString('hex'),
    /** Empty sets no limit. */
    keyUsage: KEY_USAGE_BITS.filter((_, bit) => (usageBits?.[1 + (bit >> 3)] ?? 0) & (0x80 >> (bit & 7))),
    signatureAlgorithmOid: oidOf(algorithm?.children[0]),
    extension,
  }
}

/** Node.js writes a name as one escaped attribute on each line, and an empty name not at all. */
function attributesOf(name: string | undefined): string[] {
  return (name ?? '')
    .split('\n')
    .filter(Boolean)
    .map(line => line.replace(/\\([,+"\\<>;# ])/g, '$1'))
}

export function dnField(name: string, attribute: string): string | undefined {
  // The "=" keeps a search for C from finding CN. Of a repeated attribute, the last one counts.
  return attributesOf(name)
    .findLast(line => line.startsWith(`${attribute}=`))
    ?.slice(attribute.length + 1)
}

const dnString = (name: string) => attributesOf(name).join(', ')

export function caDisplayName({ subject }: X509Certificate): string {
  // An empty attribute also falls through to the next choice, which `??` would not allow.
  return dnField(subject, 'CN') || dnField(subject, 'O') || dnString(subject)
}

/** The subject's alternative names with this GeneralName tag. */
export function alternativeNames(cert: X509Certificate, kind: 'email' | 'DNS'): string[] {
  // An entry with a comma in it comes quoted, with the comma escaped.
  return (cert.subjectAltName ?? '')
    .split(', ')
    .flatMap(entry => (entry.startsWith(`${kind}:`) ? entry.slice(kind.length + 1) : []))
}

export function emailsOf(cert: X509Certificate): string[] {
  const inSubject = attributesOf(cert.subject).flatMap(
    line => /^(?:emailAddress|E)=(.*)/.exec(line)?.[1] ?? [],
  )
  // The alternative names go first, as `factsOf` takes the first address for `email`. The set
  // keeps the first of equal addresses.
  return [
    ...new Set(
      [...alternativeNames(cert, 'email'), ...inSubject].flatMap(name => certificateAddress(name) ?? []),
    ),
  ]
}

/** As dotted OIDs. Node.js calls them `keyUsage`. */
export function extendedKeyUsages(cert: X509Certificate): string[] {
  return cert.keyUsage ?? []
}

export function allowsEmail(cert: X509Certificate): boolean {
  const usages = extendedKeyUsages(cert)
  // A certificate without the extension is not limited in its purposes.
  return usages.length === 0 || usages.includes(OID_EKU_EMAIL_PROTECTION) || usages.includes(OID_EKU_ANY)
}

export function validAt(cert: X509Certificate, at: number): 'not-yet-valid' | 'expired' | undefined {
  // `at` is in milliseconds, unlike the stored times. Both limits still count as valid.
  if (at < cert.validFromDate.getTime()) return 'not-yet-valid'
  return at <= cert.validToDate.getTime() ? undefined : 'expired'
}

/**
 * `insert` and `update` make column names of these keys, so each key must be a column of the
 * table.
 */
export type CertificateFacts = ReturnType<typeof factsOf>

/** The facts of a certificate, by the columns that store them. */
export function factsOf(cert: X509Certificate) {
  const { serialHex, keyUsage, signatureAlgorithmOid } = certDerParts(cert)
  const { asymmetricKeyType: type = '', asymmetricKeyDetails: details } = cert.publicKey
  const algorithm = type.startsWith('rsa') ? 'RSA' : type.toUpperCase() || 'unknown'
  // An RSA key of unknown length counts as weak; other algorithms are not measured.
  const isWeak = algorithm === 'RSA' && (details?.modulusLength ?? 0) < MIN_RSA_BITS
  // True only for this moment: the warning made from it stays in the row until `revalidate` runs.
  const validity = validAt(cert, Date.now())
  const day = (date: Date) => date.toISOString().slice(0, 10)
  const emails = emailsOf(cert)
  // Missing facts are null, not undefined: the table code leaves undefined out, so an update would
  // keep the old value.
  return {
    fingerprint: fingerprintOf(cert),
    serial_number: serialHex,
    subject_dn: dnString(cert.subject),
    subject_cn: dnField(cert.subject, 'CN') ?? null,
    issuer_dn: dnString(cert.issuer),
    email: emails[0] ?? null,
    emails_json: emails.length > 0 ? emails : null,
    cert_pem: cert.toString(),
    not_before: epochSeconds(cert.validFromDate.getTime()),
    not_after: epochSeconds(cert.validToDate.getTime()),
    key_algorithm: algorithm,
    key_bits: details?.modulusLength ?? null,
    key_curve: details?.namedCurve ?? null,
    signature_algorithm: cert.signatureAlgorithm ?? signatureAlgorithmOid ?? null,
    key_usage_json: keyUsage,
    ext_key_usage_json: extendedKeyUsages(cert).map(oid => EKU_NAMES[oid] ?? oid),
    is_weak: Number(isWeak),
    validation_warnings: [
      validity === 'expired' && `Certificate expired on ${day(cert.validToDate)}`,
      validity === 'not-yet-valid' && `Certificate not yet valid (starts ${day(cert.validFromDate)})`,
      isWeak && `Weak key: ${algorithm} ${details?.modulusLength ?? '?'} bits`,
      !allowsEmail(cert) && 'Certificate does not include emailProtection extended key usage',
    ].filter(warning => warning !== false),
  }
}

/** The facts of the first certificate in PEM or DER. Throws when there is none. */
export function analyzeCertificate(input: string | Buffer): CertificateFacts {
  const cert = tryCert(input)
  // `revalidate` gets this error before it writes, so the row stays as it was.
  if (!cert) throw new Error('The data holds no readable certificate.')
  return factsOf(cert)
}
