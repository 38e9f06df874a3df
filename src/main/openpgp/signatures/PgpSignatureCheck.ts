/*
 * Finds out in which of three ways a mail is signed with OpenPGP, and returns a verdict together
 * with the content it speaks of. `checkSourceSignature` tries PGP/MIME first, then a cleartext
 * block within the text, then an armored message; the first that applies decides. The
 * cryptographic check is left to the verifier, while the code here makes sure that the bytes
 * checked are those the reader sees, and notes what lies outside the signature.
 */
import { structurePartFilename } from '#main/mime/content/EmbeddedMessageFilter.ts'
import { decodeBodyPart } from '#main/mime/content/partDecoding.ts'
import type { ParsedMessage } from '#main/mime/parser/parsedMessage.ts'
import { isPgpMimeSignedMessage } from '#main/mime/parts/cryptoStructure.ts'
import {
  canonicalSignedText,
  extractCleartextSignedBytes,
  unwrapInlineSignedText,
} from '#main/mime/parts/inlineSignedText.ts'
import { CUT_MARK, contentOf } from '#main/mime/parts/mailContent.ts'
import { filesOf, hasMoreThanSignatures, partsOfStructure } from '#main/mime/parts/partRoles.ts'
import { bodyBytes } from '#main/mime/parts/splitSource.ts'
import {
  extractMimePartWithCharset,
  type MimePart,
  readMimeParts,
  toImapflowBodyStructure,
} from '#main/mime/raw/RawMimeWalk.ts'
import {
  isEncryptedMessage,
  type LocatedPgpMessage,
  locatePgpMessage,
  readLocatedMessage,
} from '../pgpMessage.ts'
import { keylessVerdict, type PgpSignatureVerdict, type SignatureReason } from '../shared/verdicts.ts'
import type { VerificationContext } from './candidateKeys.ts'
import { extractPgpMimeSignedParts } from './DetachedSignedParts.ts'
import { verifyDetached, verifySignedMessage } from './PgpSignatureVerifier.ts'

/** Each one costs a walk through the message. */
const MAX_TEXT_PARTS_TRIED = 20

/**
 * `signedBytes` is null when the parts could not be told apart with certainty, and `literal` when
 * the message yielded no bytes. Otherwise both are there even under a bad verdict.
 */
export type SignatureCheckResult = { verdict: PgpSignatureVerdict } & (
  | { kind: 'pgp-mime'; signedBytes: Buffer | null }
  | { kind: 'inline' }
  | { kind: 'armored'; literal: Uint8Array | null; located: LocatedPgpMessage }
)

/** Checks a whole message, whichever way it is signed. Null when it is not signed, or is encrypted. */
export async function checkSourceSignature(
  raw: Buffer,
  parsed: ParsedMessage,
  context: VerificationContext,
): Promise<SignatureCheckResult | null> {
  // A multipart/signed that cannot be split still gives a verdict and ends the search here, so a
  // signature further inside cannot replace it.
  const detached = await checkPgpMimeSigned(raw, context)
  if (detached) return detached
  if (parsed.pgpInlineSigned)
    return { kind: 'inline', verdict: await checkInlineSigned(raw, context, parsed.pgpInlineSigned) }

  const located = await locatePgpMessage(raw, parsed.text)
  // A block that cannot be read counts as no signature, not as a failed one.
  const message = located && (await readLocatedMessage(located).catch(() => null))
  // Reading the key IDs needs no key, so an unsigned message is dropped before any candidates are
  // loaded.
  if (!message || isEncryptedMessage(message) || message.getSigningKeyIDs().length === 0) return null
  const { verdict, data } = await verifySignedMessage(message, context)
  return {
    kind: 'armored',
    verdict: withCoverage(verdict, {
      attachments: hasFilesBeside(located, parsed),
      partial: Boolean(located.textBelow),
    }),
    literal: data,
    located,
  }
}

/** Null when the message's own type is not PGP/MIME signed. */
export async function checkPgpMimeSigned(
  raw: Buffer,
  context: VerificationContext,
): Promise<SignatureCheckResult | null> {
  if (!isPgpMimeSignedMessage({ source: raw })) return null
  const parts = extractPgpMimeSignedParts(raw)
  if (!parts.ok) {
    // "malformed" becomes `error`, stored with a validity of null; "unsigned-content" becomes
    // `invalid`, stored as 0.
    const verdict = keylessVerdict(parts.problem === 'malformed' ? 'error' : 'invalid', parts.problem)
    return { kind: 'pgp-mime', verdict, signedBytes: null }
  }
  const { signedBytes, armoredSignature } = parts
  return {
    kind: 'pgp-mime',
    verdict: await verifyDetached(signedBytes, armoredSignature, context),
    signedBytes,
  }
}

/** The block that is checked must be the one that is shown. */
async function checkInlineSigned(
  raw: Buffer,
  context: VerificationContext,
  shown: NonNullable<ParsedMessage['pgpInlineSigned']>,
): Promise<PgpSignatureVerdict> {
  // Attached text files are left out, since their text is not what the mail shows as its body.
  const texts = readMimeParts(raw).filter(
    part => part.contentType === 'text/plain' && part.disposition !== 'attachment',
  )
  // Stands if no part tried holds a cleartext block. Once one was found that differs from the
  // shown text, the verdict is `invalid` instead, and later parts without a block don't change
  // that.
  let verdict = keylessVerdict('error', 'malformed')
  for (const text of texts.slice(0, MAX_TEXT_PARTS_TRIED)) {
    const part = extractMimePartWithCharset(raw, text.partId)
    const block = part && extractCleartextSignedBytes(part.buf)
    if (!block) continue
    verdict = keylessVerdict('invalid', 'unsigned-content')
    // Decoded as the shown text was, so that the two can differ only when the bytes do.
    const signedText = canonicalSignedText(decodeBodyPart(block.blockBytes, part.charset))
    // Without this comparison, a good signature in one text part could vouch for a different text
    // on the screen. The search goes on, as a later part may hold the shown block.
    if (signedText !== shown.signedText && !isShownCut(raw, text, signedText, shown.signedText)) continue
    // Either side may have noticed text around the block, and one is enough.
    const coverage = { partial: block.partial || shown.partial, attachments: shown.attachments }
    return withCoverage(await verifyDetached(block.signedBytes, block.armoredSignature, context), coverage)
  }
  return verdict
}

/** Whether `shown` is the beginning of the signed text, and ends where the app itself cuts this part. */
function isShownCut(raw: Buffer, text: MimePart, signedText: string, shown: string): boolean {
  // The mark is taken off before comparing, as it is not in the signed text. This is only a quick
  // test: a sender can write the same mark at the end of a text.
  if (!shown.endsWith(CUT_MARK) || !signedText.startsWith(shown.slice(0, -CUT_MARK.length).trimEnd()))
    return false
  // The part is made the only one of a mail, numbered 1 to match the key of the map below, and is
  // then cut again as for display. Only if that gives exactly `shown` was the text shortened by
  // the app.
  const alone = partsOfStructure(toImapflowBodyStructure([{ ...text, partId: '1', parentPartId: null }])!)
  const cut = contentOf(alone, new Map([['1', bodyBytes(raw, text.source)]])).text
  return unwrapInlineSignedText(cut)?.signedText === shown
}

/** Whether the mail shows files that lie outside its OpenPGP message. */
export function hasFilesBeside(located: LocatedPgpMessage, parsed: ParsedMessage): boolean {
  if (located.isWholeMail || located.hasNote) return false
  // Without a structure the roles of the parts are unknown, so any attachment counts.
  if (!parsed.structure) return parsed.attachments.length > 0
  const root = partsOfStructure(parsed.structure)
  // A text that its sender named is listed as a file too.
  const hasNamedFile = filesOf(root).some(({ node }) => structurePartFilename(node) !== '')
  return hasNamedFile || hasMoreThanSignatures(root, parsed.attachments)
}

/**
 * Adds reasons but leaves the state alone: a `valid` verdict on a partly signed mail stays
 * `valid`, with "partial" among its reasons. Whoever shows the verdict must therefore look at
 * both.
 */
export function withCoverage(
  verdict: PgpSignatureVerdict,
  { partial = false, attachments = false },
): PgpSignatureVerdict {
  // A copy, so that the caller's verdict keeps its own list.
  const reasons: SignatureReason[] = [...verdict.reasons]
  if (partial) reasons.push('partial')
  if (attachments) reasons.push('unsigned-attachments')
  return { ...verdict, reasons }
}
