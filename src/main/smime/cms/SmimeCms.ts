/*
 * Reads a CMS SignedData structure and judges its first signer. Parsing collects the signer's
 * fields, the embedded content and a bounded number of certificates; the check then finds the
 * signer's certificate, verifies the signature and compares the content's digest. Problems come
 * back as a reason in the result instead of an exception. Whether the certificate itself can be
 * trusted is not decided here.
 */
import { createHash, type X509Certificate } from 'node:crypto'
import { errorMessage } from '#main/foundation/failures.ts'
import {
  type Asn1Node,
  contextChild,
  isContext,
  nodeBytes,
  nodeContent,
  octetsOf,
  oidOf,
  parseAsn1,
  timeOf,
  tryAsn1,
  universal,
} from '../asn1/Asn1Tlv.ts'
import { set } from '../asn1/derWriter.ts'
import { tryCert } from '../certificates/SmimeX509.ts'
import { DIGESTS, OID, verifyWithAlgorithm } from './algorithms.ts'
import { matchesSid } from './identifiers.ts'

/** Each may cost a signature check, and the sender chooses how many there are. */
const MAX_CERTIFICATES = 32
/** One with thousands of names would be read and stored with all of them. */
const MAX_CERTIFICATE_BYTES = 64 * 1024

/** A failure keeps what was found, so that content and signer can be shown with the verdict. */
export interface CmsSignatureCheck {
  valid: boolean
  reason?: string
  /**
   * May be set on a failed check too, so its presence proves nothing without `valid`.
   */
  signerCert?: X509Certificate
  otherCerts: X509Certificate[]
  /**
   * The time the signer claims, taken from the attributes.
   */
  signingTime?: number
  content?: Buffer
}

export function cmsContentType(der: Buffer): string | undefined {
  return oidOf(universal(tryAsn1(der), 'SEQUENCE')?.children[0])
}

/** Checks the first signer of a SignedData, over `detached` or else the content inside. Never throws. */
export function checkCmsSignature(der: Buffer, detached?: Buffer): CmsSignatureCheck {
  let signed: ReturnType<typeof parseSignedData>
  try {
    signed = parseSignedData(der)
  } catch (error) {
    return {
      valid: false,
      reason: `Failed to parse PKCS#7 signature: ${errorMessage(error)}`,
      otherCerts: [],
    }
  }
  const { signer, certs } = signed
  const content = detached ?? signed.content
  // Having no reason is what makes a result valid, so every failure must pass one.
  const outcome = (signerCert: X509Certificate | undefined, reason?: string): CmsSignatureCheck => ({
    valid: reason === undefined,
    reason,
    signerCert,
    otherCerts: certs.filter(cert => cert !== signerCert),
    signingTime: signer.signingTime,
    content,
  })
  // Only absent content fails here; an empty buffer is still checked.
  if (!content) return outcome(certs[0], 'Signed content is missing')
  const digest = DIGESTS[signer.digestOid]
  if (!digest) return outcome(undefined, `Unsupported digest OID ${signer.digestOid}`)

  // With signed attributes the signature covers them and not the content, which is then bound only
  // by the messageDigest compared below.
  const verifyWith = (cert: X509Certificate) =>
    verifyWithAlgorithm(cert, signer, signer.signedAttrs ?? content)
  // The certificates are a sorted set: the place of the signer's among them means nothing.
  const cert = certs.find(cert => matchesSid(cert, signer.sid)) ?? certs.find(cert => verifyWith(cert).ok)
  if (!cert) return outcome(undefined, 'The signer certificate is not included in the signature')
  // A certificate found by its identifier has not been verified yet, so the signature is checked
  // here in either case.
  const { ok, unsupported } = verifyWith(cert)
  if (unsupported) return outcome(cert, `Unsupported ${unsupported}`)
  // A missing messageDigest counts as a mismatch. Without this step a valid signature over the
  // attributes would pass with any content.
  if (signer.signedAttrs && !signer.messageDigest?.equals(createHash(digest).update(content).digest()))
    return outcome(cert, 'messageDigest mismatch: signed content differs from received content')
  return outcome(cert, ok ? undefined : 'Signature verification failed')
}

function parseSignedData(der: Buffer) {
  const root = universal(parseAsn1(der), 'SEQUENCE')
  if (!root) throw new Error('PKCS#7 outer is not a SEQUENCE')
  const type = oidOf(root.children[0]) ?? null
  if (type !== OID.signedData) throw new Error(`Unexpected PKCS#7 contentType: ${type}`)
  const signedData = universal(root.children[1]?.children[0], 'SEQUENCE')
  if (!signedData) throw new Error('SignedData is not a SEQUENCE')
  // Version and digest algorithms are skipped. Certificates and revocation lists are optional, so
  // the signer infos are found as the last element and the certificates by their tag.
  const [, , encapsulated, ...rest] = signedData.children
  if (!universal(encapsulated, 'SEQUENCE')) throw new Error('SignedData has no encapContentInfo')
  const signerInfos = universal(rest.at(-1), 'SET')
  if (!signerInfos) throw new Error('SignedData has no signerInfos')
  const [first] = signerInfos.children
  if (!first) throw new Error('signerInfos is empty')
  const certificates = rest.find(node => isContext(node, 0))?.children ?? []
  // Oversized certificates are dropped before the cut and take none of the 32 places; unreadable
  // ones are dropped after it and do. Of 40 with two oversized, 38 remain and the first 32 are
  // parsed.
  return {
    signer: readSignerInfo(first),
    content: octetsOf(contextChild(encapsulated, 0)?.children[0]),
    certs: certificates
      .filter(node => node.end - node.start <= MAX_CERTIFICATE_BYTES)
      .slice(0, MAX_CERTIFICATES)
      .flatMap(node => tryCert(nodeBytes(node)) ?? []),
  }
}

function readSignerInfo({ children }: Asn1Node) {
  // Five fields are the least: version, identifier, digest algorithm, signature algorithm and
  // signature.
  if (children.length < 5) throw new Error('SignerInfo has too few fields')
  const [, sid, digest, ...rest] = children
  // A signer is named by issuer and serial number, a SEQUENCE, or by a key identifier under [0].
  if (!universal(sid, 'SEQUENCE') && !isContext(sid, 0))
    throw new Error('SignerInfo has an unknown signer identifier')
  const digestOid = oidOf(digest?.children[0])
  if (!digestOid) throw new Error('SignerInfo has no digest algorithm')
  // Taking the optional attributes off the front leaves the signature algorithm first in `rest`
  // either way.
  const attributes = isContext(rest[0], 0) && rest[0]?.constructed ? rest.shift() : undefined
  const [algorithm, signature] = rest
  if (!oidOf(algorithm?.children[0])) throw new Error('SignerInfo has no signature algorithm')
  const value = octetsOf(signature)
  if (!value) throw new Error('SignerInfo has no signature')
  // An attribute is a type followed by a SET of values, of which the first is taken.
  const attribute = (type: string) =>
    attributes?.children.find(({ children }) => oidOf(children[0]) === type)?.children[1]?.children[0]
  return {
    sid,
    digestOid,
    algorithm,
    value,
    // Signed as a SET, in the order in which they came.
    signedAttrs: attributes && set(nodeContent(attributes)),
    messageDigest: octetsOf(attribute(OID.messageDigest)),
    signingTime: timeOf(attribute(OID.signingTime)),
  }
}
