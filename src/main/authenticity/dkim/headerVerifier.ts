/*
 * Adapts the DKIM functions to header blocks that come without a body; block text is turned into
 * bytes and parsed anew on each call.
 */
import type { HeaderVerifier } from '#main/bodies/newsletters/signedHeaders.ts'
import { lookupDkimPublicKey, type PublishedKey } from './dkimKeys.ts'
import { type DkimSignature, parseDkimSignatures, readDkimMessage } from './dkimMessage.ts'
import { rsaKeyBits, verifyDkimSignatureWithKeys } from './verifySignature.ts'

/** Tells unsubscribing whether the sender's domain signed a header block. */
export const headerVerifier: HeaderVerifier<DkimSignature, PublishedKey> = {
  signaturesOf: block => parseDkimSignatures(readDkimMessage(Buffer.from(block))),
  keysOf: async ({ domain, selector }) => (await lookupDkimPublicKey(domain, selector)).keys,
  rsaBitsOf: rsaKeyBits,
  // Skips the body hash. Without verifiedAt the time counts as 0, so an expiry date that has
  // passed doesn't fail the signature.
  passes: (block, signature, keys) =>
    verifyDkimSignatureWithKeys(readDkimMessage(Buffer.from(block)), signature, keys, { headersOnly: true })
      .status === 'pass',
}
