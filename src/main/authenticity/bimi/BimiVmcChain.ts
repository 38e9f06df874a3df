/*
 * Decides whether a mark certificate vouches for a domain's logo. verifyMarkCertificate checks the
 * first certificate of the bundle by itself (dates, purpose, domain), takes the logo out of it,
 * and then has pathProblem look for a chain of signatures up to a pinned root. The helpers report
 * a refusal as a short reason text, and for pathProblem undefined means success. The logo is
 * handed out only after the whole path has held.
 */
import { createHash, type X509Certificate } from 'node:crypto'
import { gunzipSync } from 'node:zlib'
import { fieldsOf } from '#main/connections/errorFields.ts'
import { VMC_ROOTS, type VmcRoot } from '#main/connections/trust/VmcTrustAnchors.ts'
import { organizationOf } from '#main/foundation/addresses/organization.ts'
import {
  type Asn1Node,
  boolOf,
  contextChild,
  integerOf,
  type MaybeNode,
  octetsOf,
  oidOf,
  primitiveOf,
  universal,
} from '#main/smime/asn1/Asn1Tlv.ts'
import {
  alternativeNames,
  certDerParts,
  certificateBlocks,
  extendedKeyUsages,
  fingerprintOf,
  OID_EKU_ANY,
  readCerts,
  validAt,
} from '#main/smime/certificates/SmimeX509.ts'
import { DIGESTS } from '#main/smime/cms/algorithms.ts'
import { domainOfAuthValue } from '../shared/alignment.ts'

// The sender chose the bundle, so its certificates are mere candidates until a path reaches a pinned root.

const BIMI_PURPOSE = '1.3.6.1.5.5.7.3.31'
const LOGOTYPE = '1.3.6.1.5.5.7.1.12'
const BASIC_CONSTRAINTS = '2.5.29.19'
/**
 * Counts both ends: the leaf, up to three issuers and the pinned certificate.
 */
const MAX_PATH_LENGTH = 5
const MAX_BUNDLE_CERTIFICATES = 8
export const MAX_LOGO_BYTES = 32_768
export const SVG_DATA_URI_PREFIX = 'data:image/svg+xml;base64,'

type MarkCertificateVerdict = { verified: true; logoSvg: Buffer } | { verified: false; reason: string }

/** Whether a PEM bundle is a valid mark certificate of the domain, and then the logo inside it. Never throws. */
export function verifyMarkCertificate(
  bundle: string,
  domain: string,
  roots: readonly VmcRoot[] = VMC_ROOTS,
): MarkCertificateVerdict {
  const refuse = (reason: string) => ({ verified: false, reason }) as const
  try {
    const blocks = certificateBlocks(bundle).slice(0, MAX_BUNDLE_CERTIFICATES)
    const [leaf, ...others] = readCerts(blocks)
    // Fewer certificates than blocks refuse the whole bundle. If an unreadable first block were
    // just skipped, the next certificate would be taken for the leaf.
    if (!leaf || others.length + 1 < blocks.length) return refuse('no-certificate')
    // A truthy result of validAt means that the certificate is not valid at that time.
    if (validAt(leaf, Date.now())) return refuse('leaf-not-valid-now')
    if (!extendedKeyUsages(leaf).includes(BIMI_PURPOSE)) return refuse('leaf-without-bimi-eku')
    if (constraintsOf(leaf).isCa) return refuse('leaf-is-ca')
    const names = alternativeNames(leaf, 'DNS').map(domainOfAuthValue)
    // For news.shop.com a certificate that names shop.com is enough as well.
    if (!names.includes(domain) && !names.includes(organizationOf(domain))) return refuse('domain-not-named')
    const logo = readMarkLogo(certDerParts(leaf).extension(LOGOTYPE))
    if (typeof logo === 'string') return refuse(logo)
    const problem = pathProblem(leaf, others, roots)
    return problem ? refuse(problem) : { verified: true, logoSvg: logo }
  } catch {
    return refuse('no-certificate')
  }
}

/** The first subject logo of RFC 3709, or why there is none. */
function readMarkLogo(extension: MaybeNode): Buffer | string {
  const firstSequence = (node: MaybeNode) => node?.children.find(child => universal(child, 'SEQUENCE'))
  // A missing level yields undefined for the ones below it and ends as “logo-missing”.
  const images = firstSequence(contextChild(contextChild(extension, 2), 0))
  const [mediaType, hashes, uris] = firstSequence(firstSequence(images))?.children ?? []
  const textOf = (node: MaybeNode) => primitiveOf(node, 'IA5_STRING')?.toString('latin1') ?? ''
  const uri = textOf(uris?.children[0])
  if (
    textOf(mediaType).toLowerCase() !== 'image/svg+xml' ||
    !uri.toLowerCase().startsWith(SVG_DATA_URI_PREFIX)
  )
    return 'logo-missing'
  let svg: Buffer
  try {
    // The limit works during unpacking, so a small input cannot fill the memory first.
    svg = gunzipSync(Buffer.from(uri.slice(SVG_DATA_URI_PREFIX.length), 'base64'), {
      maxOutputLength: MAX_LOGO_BYTES,
    })
  } catch (error) {
    return fieldsOf(error).code === 'ERR_BUFFER_TOO_LARGE' ? 'logo-too-large' : 'logo-missing'
  }
  if (svg.length === 0) return 'logo-missing'
  // The digest is over the unpacked SVG. Hashes of unknown algorithms have no vote. Of the known
  // ones there must be at least one, and all must match: right plus unknown is accepted, right
  // plus wrong is not.
  const matches = (hashes?.children ?? []).flatMap(({ children: [algorithm, value] }: Asn1Node) => {
    const hash = DIGESTS[oidOf(algorithm?.children[0]) ?? '']
    return hash ? octetsOf(value)?.equals(createHash(hash).update(svg).digest()) === true : []
  })
  return matches.length > 0 && matches.every(Boolean) ? svg : 'logo-hash-mismatch'
}

function constraintsOf(cert: X509Certificate) {
  const [flag, limit] = certDerParts(cert).extension(BASIC_CONSTRAINTS)?.children ?? []
  return {
    isCa: boolOf(universal(flag, 'BOOLEAN')),
    pathLength: integerOf(limit) ?? Number.POSITIVE_INFINITY,
  }
}

function pathProblem(
  leaf: X509Certificate,
  others: X509Certificate[],
  roots: readonly VmcRoot[],
): string | undefined {
  const isPinned = (cert: X509Certificate) =>
    roots.some(({ sha256 }) => sha256.toUpperCase() === fingerprintOf(cert))
  // Roots that bring a PEM join the candidates if its fingerprint is pinned. A root without a PEM
  // can be reached only when the bundle contains it.
  const pool = [...others, ...readCerts(roots.flatMap(({ pem }) => pem ?? [])).filter(isPinned)]
  const path = [leaf]
  while (path.length < MAX_PATH_LENGTH) {
    const current = path.at(-1)!
    // Equal names prove nothing without a fitting signature. Leaving out what is already on the
    // path keeps a self-signed certificate from being its own issuer.
    const signers = pool.filter(
      cert =>
        !path.some(({ raw }) => raw.equals(cert.raw)) &&
        current.issuer === cert.subject &&
        current.verify(cert.publicKey),
    )
    const problems = signers.map(signer => issuerProblem(signer, path.length - 1, isPinned(signer)))
    // When no signer is free of problems, indexOf gives -1, and no entry has that index.
    const accepted = signers[problems.indexOf(undefined)]
    if (!accepted) return problems.at(-1) ?? 'issuer-missing'
    if (isPinned(accepted)) return undefined
    path.push(accepted)
  }
  return 'path-too-long'
}

function issuerProblem(
  issuer: X509Certificate,
  authoritiesBelow: number,
  isPinned: boolean,
): string | undefined {
  const { isCa, pathLength } = constraintsOf(issuer)
  const { keyUsage } = certDerParts(issuer)
  if (!isCa || (keyUsage.length > 0 && !keyUsage.includes('keyCertSign'))) return 'issuer-not-ca'
  // A limit of 0 lets an authority sign the leaf (0 > 0 is false) but not another authority (1 >
  // 0).
  if (authoritiesBelow > pathLength) return 'path-length-exceeded'
  if (validAt(issuer, Date.now())) return 'issuer-not-valid-now'
  const purposes = extendedKeyUsages(issuer)
  // An issuer that lists no purposes is not restricted. A pinned one is accepted whatever it
  // lists.
  const servesBimi =
    purposes.length === 0 || purposes.includes(BIMI_PURPOSE) || purposes.includes(OID_EKU_ANY)
  return isPinned || servesBimi ? undefined : 'issuer-for-other-purpose'
}
