/*
 * Both passes parse the raw source afresh and share no state, so the second must be given the same
 * bytes that its signatures were read from. Looked-up keys travel back in as candidates, and the
 * results keep the order of those.
 */
import { inThreadWhenLong } from '#main/mime/parser/messageThreads.ts'
import type { DkimSignatureResult } from '../channels.ts'
import type { KeyLookup } from './dkimKeys.ts'
import { type DkimSignature, hasArcChain, parseDkimSignatures, readDkimMessage } from './dkimMessage.ts'
import { signatureResult, verifyDkimSignatureWithKeys } from './verifySignature.ts'

// The two steps that read a whole message; the keys are looked up between them.

export const listDkimSignatures = inThreadWhenLong('listDkimSignatures', (source: Buffer) => {
  const message = readDkimMessage(source)
  return { signatures: parseDkimSignatures(message), arcPresent: hasArcChain(message) }
})

export const checkDkimSignatures = inThreadWhenLong(
  'checkDkimSignatures',
  (
    source: Buffer,
    candidates: readonly { signature: DkimSignature; found: KeyLookup }[],
    verifiedAt: number,
  ): DkimSignatureResult[] => {
    const message = readDkimMessage(source)
    return candidates.map(({ signature, found: { status, keys, error } }) => {
      if (status === 'found') return verifyDkimSignatureWithKeys(message, signature, keys, { verifiedAt })
      // A failed lookup says nothing about the signature, so it becomes temperror and not fail. An
      // empty error text also falls back to dns_error.
      if (status === 'error') return signatureResult(signature, 'temperror', error || 'dns_error')
      return signatureResult(signature, 'fail', status === 'revoked' ? 'key_revoked' : 'key_not_found')
    })
  },
)
