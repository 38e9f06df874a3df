import type { X509Certificate } from 'node:crypto'
import { openKeyForReading } from '#main/database/encryption/SecureStorage.ts'
import { errorMessage, guarded } from '#main/foundation/failures.ts'
import { canonicalizeCrlf } from '#main/foundation/lineEnds.ts'
import { onMainThread } from '#main/mime/parser/mainThread.ts'
import { inThreadWhenLong } from '#main/mime/parser/messageThreads.ts'
import { parseMessage } from '#main/mime/parser/parseMessage.ts'
import { isEncryptedContainerSource, ownCryptoType } from '#main/mime/parts/cryptoStructure.ts'
import { asEntity, decodeTransferEncoding, findHeaderBodySeparator } from '#main/mime/raw/MimeRaw.ts'
import { shownBodyOf } from '#main/mime/shownBody.ts'
import { smimeCertCoversAddress } from '#main/openpgp/CryptoIdentity.ts'
import {
  readDetachedSigned,
  SMIME_SIGNATURE_PART_TYPES,
} from '#main/openpgp/signatures/DetachedSignedParts.ts'
import { trustedAnchors, validateChain } from './certificates/chain.ts'
import {
  getByFingerprint,
  listDecryptionCertificates,
  upsertRecipientCert,
} from './certificates/SMIMECertificateDAO.ts'
import { type CertificateFacts, factsOf } from './certificates/SmimeX509.ts'
import { OID } from './cms/algorithms.ts'
import { decryptEnveloped } from './cms/enveloped.ts'
import { type CmsSignatureCheck, checkCmsSignature, cmsContentType } from './cms/SmimeCms.ts'
import { scheduleRevocationCheck } from './revocation/SmimeRevocation.ts'

const PKCS7_TYPES = ['application/pkcs7-mime', 'application/x-pkcs7-mime']
/** As the header or the content itself names them. */
const ENCRYPTED_KINDS: readonly string[] = [
  'enveloped-data',
  'authenveloped-data',
  OID.envelopedData,
  OID.authEnvelopedData,
]
/** Anyone who has the user's certificate can wrap a message as often as they like. */
const MAX_ENCRYPTION_LAYERS = 4
const SIGNING_TIME_TOLERANCE_MS = 86_400_000
const NO_PAYLOAD = 'No PKCS#7 payload found in message'
const OTHER_CERTIFICATE = 'The message is encrypted for a certificate whose key is not on this device.'
const KEY_LOCKED =
  'S/MIME private key is passphrase-protected. Passphrase-unlock is not supported yet — re-import the .p12 with the password applied.'

interface IncomingSmimeOptions {
  /** The sender that the reader is shown. */
  senderAddress?: string | null
  /** Keeps the signer's certificate out of the store. */
  skipAutoCollect?: boolean
}

interface SignatureFindings {
  signatureValid: boolean
  /** Missing when no chain was judged. */
  chainValid?: boolean
  signerFingerprint?: string
  signerEmail?: string | null
  /** Why the signature failed, or else the chain. */
  reason?: string
}

interface Content {
  html: string | null
  text: string | null
}

export type IncomingSmimeResult =
  | { status: 'not-smime' }
  | ({
      status: 'signed'
      /** What an opaque signature holds, valid or not. */
      innerMime?: Buffer
    } & SignatureFindings &
      Partial<Content>)
  | ({ status: 'encrypted' | 'signed+encrypted'; decryptedRaw: Buffer } & Content &
      Partial<SignatureFindings>)
  | { status: 'encrypted-key-missing' | 'encrypted-locked' | 'error'; reason: string }

interface Context extends IncomingSmimeOptions {
  accountId: number
  layer: number
}

/**
 * Decrypts a message or checks its signature, and collects the certificate of a valid signer. Only the message's own
 * type counts: a signed mail that is attached to a plain one is no S/MIME. Touches no mail row.
 */
export const processIncomingSMIME = inThreadWhenLong(
  'processIncomingSMIME',
  (source: Buffer, accountId: number, options: IncomingSmimeOptions = {}): Promise<IncomingSmimeResult> =>
    processLayer(source, { ...options, accountId, layer: 0 }),
)

async function processLayer(source: Buffer, context: Context): Promise<IncomingSmimeResult> {
  const { value: type, params } = ownCryptoType(source)
  if (
    type === 'multipart/signed' &&
    SMIME_SIGNATURE_PART_TYPES.includes(params.protocol?.toLowerCase() ?? '')
  )
    return verifyDetached(source, context)
  if (!PKCS7_TYPES.includes(type)) return { status: 'not-smime' }

  const separator = findHeaderBodySeparator(source)
  const body =
    separator &&
    decodeTransferEncoding(
      source.toString('latin1', 0, separator.headerEnd),
      source.subarray(separator.bodyStart),
    )
  const kind = params['smime-type']?.toLowerCase() || (body && cmsContentType(body))
  const isSigned = kind === 'signed-data' || kind === OID.signedData
  if (!isSigned && !ENCRYPTED_KINDS.includes(kind ?? '')) return { status: 'not-smime' }
  if (!body?.length)
    return { status: 'error', reason: body || isSigned ? NO_PAYLOAD : 'Could not locate MIME body' }
  return isSigned ? verifyOpaque(body, context) : decrypt(body, context)
}

const privateCertificates = onMainThread('smime: private certificates', () =>
  listDecryptionCertificates().map(certificate => ({
    recipientCertPem: certificate.cert_pem,
    privateKeyPem: openKeyForReading(certificate.encrypted_private_key),
  })),
)

async function decrypt(p7mDer: Buffer, context: Context): Promise<IncomingSmimeResult> {
  if (context.layer >= MAX_ENCRYPTION_LAYERS)
    return { status: 'error', reason: 'Too many layers of encryption' }
  const certificates = await privateCertificates()
  if (certificates.length === 0)
    return {
      status: 'encrypted-key-missing',
      reason: 'No S/MIME private certificate configured for this account.',
    }
  let failure: string | undefined
  let hasLockedKey = false
  for (const { recipientCertPem, privateKeyPem } of certificates) {
    if (!privateKeyPem) continue
    if (/ENCRYPTED PRIVATE KEY|4,ENCRYPTED/.test(privateKeyPem)) {
      hasLockedKey = true
      continue
    }
    let decrypted: Buffer | null = null
    try {
      decrypted = decryptEnveloped({ p7mDer, recipientCertPem, privateKeyPem })
    } catch (error) {
      failure = errorMessage(error)
    }
    if (decrypted) return readDecrypted(decrypted, context)
  }
  if (hasLockedKey) return { status: 'encrypted-locked', reason: KEY_LOCKED }
  // Not an error: the mail is tried again when the certificate that it was written for is imported.
  return failure === undefined
    ? { status: 'encrypted-key-missing', reason: OTHER_CERTIFICATE }
    : { status: 'error', reason: failure }
}

async function readDecrypted(decrypted: Buffer, context: Context): Promise<IncomingSmimeResult> {
  const inner = await processLayer(decrypted, { ...context, layer: context.layer + 1 })
  if ('decryptedRaw' in inner) return inner
  if (inner.status !== 'signed')
    return { status: 'encrypted', decryptedRaw: decrypted, ...(await contentOf(decrypted)) }
  const { innerMime: decryptedRaw = decrypted, ...findings } = inner
  return { ...findings, status: 'signed+encrypted', decryptedRaw, ...(await contentOf(decryptedRaw)) }
}

async function verifyDetached(source: Buffer, context: Context): Promise<IncomingSmimeResult> {
  const split = readDetachedSigned(source, SMIME_SIGNATURE_PART_TYPES)
  if (!split.ok) {
    if (split.problem === 'malformed') return { status: 'error', reason: split.detail }
    const reason = `The message carries content its signature does not cover (${split.detail})`
    return { status: 'signed', signatureValid: false, reason }
  }
  const { signature } = split
  let check = checkCmsSignature(signature, split.signedBytes)
  // A message that was stored with other line ends was signed with CRLF.
  const canonical = check.valid ? split.signedBytes : canonicalizeCrlf(split.signedBytes)
  if (!canonical.equals(split.signedBytes)) {
    const second = checkCmsSignature(signature, canonical)
    if (second.valid) check = second
  }
  return readSigned(split.signedBytes, await judgeSigner(withoutContent(check), context), context)
}

async function verifyOpaque(signedData: Buffer, context: Context): Promise<IncomingSmimeResult> {
  const check = checkCmsSignature(signedData)
  const findings = await judgeSigner(withoutContent(check), context)
  if (!check.content) return { status: 'signed', ...findings }
  const read = await readSigned(check.content, findings, context)
  return read.status === 'signed' ? { innerMime: check.content, ...read } : read
}

/**
 * The content of a signature may itself be encrypted. Only a signature inside vouches for its text: anybody can change the
 * closed mail of another and sign the result.
 */
async function readSigned(
  entity: Buffer,
  findings: SignatureFindings,
  context: Context,
): Promise<IncomingSmimeResult> {
  if (isEncryptedContainerSource(entity) && context.layer < MAX_ENCRYPTION_LAYERS) {
    const inner = await processLayer(entity, { ...context, layer: context.layer + 1 })
    if (inner.status !== 'not-smime') return inner
  }
  return { status: 'signed', ...findings, ...(await contentOf(entity)) }
}

/** What the reader sees comes from the very bytes that were checked. */
async function contentOf(entity: Buffer): Promise<Content> {
  const { html, text } = shownBodyOf(await parseMessage(asEntity(entity)))
  return { html: html || null, text: text || null }
}

const withoutContent = ({ content: _, ...check }: CmsSignatureCheck) => check

/** The store of certificates decides, and takes in the signer's. */
const judgeSigner = onMainThread(
  'smime: signer',
  (check: Omit<CmsSignatureCheck, 'content'>, context: Context): SignatureFindings => {
    const { signerCert, otherCerts, signingTime } = check
    const facts = signerCert && guarded('[S/MIME] Unreadable signer certificate:', () => factsOf(signerCert))
    const signer = { signerFingerprint: facts?.fingerprint, signerEmail: facts?.email }
    if (!check.valid || !signerCert || !facts)
      return { signatureValid: false, ...signer, reason: check.reason }

    // Judged when it was signed: a certificate that expired since still vouches for its mail.
    const isBelievable = signingTime !== undefined && signingTime <= Date.now() + SIGNING_TIME_TOLERANCE_MS
    const anchors = trustedAnchors()
    const chain =
      anchors.length > 0
        ? validateChain(signerCert, otherCerts, anchors, isBelievable ? signingTime : Date.now())
        : undefined
    if (!context.skipAutoCollect)
      guarded('[S/MIME] Auto-collect signer cert failed:', () =>
        collectSigner(facts, otherCerts, chain?.valid === true, context),
      )
    return { signatureValid: true, ...signer, chainValid: chain?.valid, reason: chain?.reason }
  },
)

function collectSigner(
  facts: CertificateFacts,
  others: X509Certificate[],
  chainValid: boolean,
  context: Context,
): void {
  const { fingerprint } = facts
  if (getByFingerprint(fingerprint, true)) return
  // The signature does not cover the other certificates: a copy of the mail with false ones must not replace a
  // chain that leads to the revocation lists.
  const takesChain =
    others.length > 0 && (chainValid || !getByFingerprint(fingerprint, false)?.intermediates_json)
  upsertRecipientCert({
    ...facts,
    mail_account_id: context.accountId || null,
    intermediates_json: takesChain ? others.map(String) : undefined,
    source: 'incoming-mail',
    trust_status:
      chainValid && smimeCertCoversAddress(facts, context.senderAddress) ? 'auto-collected' : 'pending',
  })
  if (chainValid) scheduleRevocationCheck(fingerprint)
}
