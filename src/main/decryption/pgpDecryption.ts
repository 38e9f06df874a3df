/*
 * Opens encrypted OpenPGP messages and checks the signatures of those that are not encrypted.
 * Decryption has two stages: private keys yield the session keys, and these open the content, so a
 * caller that has kept session keys can skip the first stage. `decryptMessage` answers null when
 * there is nothing to decrypt, which leaves the mail to `checkSignedMessage`. Both paths render
 * through `readPgpPayload` or `shownBodyOf`. An unreadable message comes back as a status, while a
 * failure to list the private keys is thrown.
 */
import type { Message, PrivateKey, SessionKey } from 'openpgp'
import { openKeyForReading } from '#main/database/encryption/SecureStorage.ts'
import { errorMessage, guarded } from '#main/foundation/failures.ts'
import { onMainThread } from '#main/mime/parser/mainThread.ts'
import { inThread } from '#main/mime/parser/messageThreads.ts'
import type { ParsedMessage } from '#main/mime/parser/parsedMessage.ts'
import { parseMessage } from '#main/mime/parser/parseMessage.ts'
import { asBuffer, asEntity } from '#main/mime/raw/MimeRaw.ts'
import { plainTextToHtml } from '#main/mime/shared/PlainTextToHtml.ts'
import { shownBodyOf } from '#main/mime/shownBody.ts'
import { listDecryptionKeys } from '#main/openpgp/keys/PGPKeyDAO.ts'
import { ensurePrivateKeyDecrypted, readArmoredPrivateKey } from '#main/openpgp/keys/PGPManager.ts'
import { storedPassphrase } from '#main/openpgp/keys/sealedSecrets.ts'
import { loadOpenPgp, unpackingLimit } from '#main/openpgp/library.ts'
import {
  decodePgpPlaintext,
  isEncryptedMessage,
  type LocatedPgpMessage,
  locatePgpMessage,
  looksLikeMimeEntity,
  readLocatedMessage,
} from '#main/openpgp/pgpMessage.ts'
import type { PgpSignatureVerdict } from '#main/openpgp/shared/verdicts.ts'
import {
  loadVerificationCandidates,
  type VerificationCandidate,
  type VerificationContext,
} from '#main/openpgp/signatures/candidateKeys.ts'
import {
  checkPgpMimeSigned,
  checkSourceSignature,
  hasFilesBeside,
  type SignatureCheckResult,
  withCoverage,
} from '#main/openpgp/signatures/PgpSignatureCheck.ts'
import { classifySignatures, verificationBy } from '#main/openpgp/signatures/PgpSignatureVerifier.ts'
import { unwrapSigned, withNote } from './wrappedMessage.ts'

/**
 * Bare text that is empty gives `text` '' and `html` null.
 */
interface PgpPayload {
  html: string | null
  text: string
  /** Null for the bare text of an inline message. */
  entity: { bytes: Buffer; parsed: ParsedMessage } | null
}

interface Opened extends PgpPayload {
  status: 'decrypted'
  signature: PgpSignatureVerdict | null
  /** They open this one message again, without private key or passphrase. */
  sessionKeys: readonly SessionKey[]
}

interface StillClosed {
  status: 'encrypted-locked' | 'encrypted-key-missing' | 'error'
  error: string
  /**
   * Set only when a passphrase was typed and a matching key stayed locked all the same.
   */
  passphraseRejected?: true
}

export interface DecryptionOptions {
  /** Typed by the user; tried after the stored one. */
  passphrase?: string
  sessionKeys?: readonly SessionKey[] | null
}

/** Null for a mail that holds no encrypted OpenPGP message of its own. */
export const tryDecryptPgpMessage = inThread('tryDecryptPgpMessage', decryptMessage)

async function decryptMessage(
  source: Buffer,
  parsed: ParsedMessage,
  context: VerificationContext,
  { passphrase, sessionKeys }: DecryptionOptions,
): Promise<Opened | StillClosed | null> {
  const located = await locatePgpMessage(source, parsed.text)
  if (!located) return null
  const message = await guarded('Failed to parse PGP message:', () => readLocatedMessage(located))
  if (!message) return { status: 'error', error: 'Unable to parse PGP data.' }
  // A message that can be read but is only signed, for instance, gives null and so goes on to the
  // signature check. Data that can't be parsed has already ended as an error.
  if (!isEncryptedMessage(message)) return null

  const candidates = await loadVerificationCandidates(context)
  const open = (keys: readonly SessionKey[]) =>
    openMessage(located, keys, candidates, context, hasFilesBeside(located, parsed))
  // A failure here decides nothing: it becomes null, and the private keys get their turn.
  const reopened = sessionKeys && (await open(sessionKeys).catch(() => null))
  if (reopened) return reopened
  const { unlocked, isNamed, closed } = await unlockKeysFor(message, passphrase)
  if (unlocked.length === 0) return closed
  try {
    const { decryptSessionKeys } = await loadOpenPgp()
    // If the message names one of the unlocked keys, a failure is a real error and goes to the
    // catch below. If its recipients are hidden, the keys were only guesses, so the failure leads
    // to `closed` instead.
    const found = await decryptSessionKeys({ message, decryptionKeys: unlocked }).catch(error => {
      if (isNamed) throw error
    })
    return found ? await open(found as SessionKey[]) : closed
  } catch (error) {
    console.error('PGP decryption failed:', errorMessage(error))
    return { status: 'error', error: errorMessage(error) }
  }
}

interface DecryptionKeys {
  /** Only those that the message may be encrypted to: another one that happens to be open must not hide a locked one. */
  unlocked: PrivateKey[]
  /** False when they can only be tried, since the message hides its recipients. */
  isNamed: boolean
  /** What holds when none of them opens it. */
  closed: StillClosed
}

/**
 * The rows and their passphrases are read on the main thread, since the decryption may run in
 * another one. Keys cross over in armored form and are parsed on arrival.
 */
const ownPrivateKeys = onMainThread('pgp: private keys', () =>
  listDecryptionKeys().map(row => ({
    fingerprint: row.fingerprint,
    armored: openKeyForReading(row.encrypted_private_key),
    passphrase: storedPassphrase(row),
  })),
)

/**
 * Example: a message hides its recipient, and of two own keys A opens and B stays locked. Both are
 * possible recipients, so `unlocked` is [A], `isNamed` is false and `closed` says locked. If A
 * doesn't fit, the user is asked for a passphrase instead of being told that the key is missing.
 */
async function unlockKeysFor(
  message: Message<Uint8Array | string>,
  typed: string | undefined,
): Promise<DecryptionKeys> {
  const recipients = message.getEncryptionKeyIDs()
  const unlocked: PrivateKey[] = []
  let isNamed = false
  let hasLockedKey = false
  for (const { fingerprint, armored, passphrase } of await ownPrivateKeys()) {
    const key =
      armored &&
      (await guarded(`Failed to process private key ${fingerprint}`, () => readArmoredPrivateKey(armored)))
    // A key that can't be read is passed over and doesn't count as locked, so it neither stops the
    // others nor causes a request for a passphrase.
    if (!key) continue
    // With `orHidden`, the wildcard id that stands for a hidden recipient matches every key;
    // without it, only a key or subkey that the message really names does.
    const isRecipient = (orHidden: boolean) =>
      key.getKeyIDs().some(own => recipients.some(id => id.equals(own, orHidden)))
    if (!isRecipient(true)) continue
    // The second catch turns a wrong or absent passphrase into null, so the loop goes on to the
    // remaining keys.
    const usable = await ensurePrivateKeyDecrypted(key, passphrase)
      .catch(() => ensurePrivateKeyDecrypted(key, typed))
      .catch(() => null)
    if (usable) {
      unlocked.push(usable)
      isNamed ||= isRecipient(false)
    } else hasLockedKey = true
  }
  return { unlocked, isNamed, closed: stillClosed(hasLockedKey, typed) }
}

/**
 * The locked key is tested first: without one, a typed passphrase had nothing to open and must not
 * be called invalid.
 */
function stillClosed(hasLockedKey: boolean, typed: string | undefined): StillClosed {
  if (!hasLockedKey) return { status: 'encrypted-key-missing', error: 'No matching private key available.' }
  if (typed) return { status: 'encrypted-locked', error: 'Invalid passphrase.', passphraseRejected: true }
  return { status: 'encrypted-locked', error: 'PGP private key passphrase required.' }
}

/**
 * Rejects when the session keys don't open the message; `decryptMessage` catches that at both of
 * its calls.
 */
async function openMessage(
  located: LocatedPgpMessage,
  sessionKeys: readonly SessionKey[],
  candidates: readonly VerificationCandidate[],
  context: VerificationContext,
  hasFilesOutside: boolean,
): Promise<Opened> {
  // The message is read afresh from `located`, so an earlier attempt can't have used it up. The
  // result stays binary because the charset is applied only when the text is rendered.
  const { data, signatures } = await (await loadOpenPgp()).decrypt({
    message: await readLocatedMessage(located),
    sessionKeys: [...sessionKeys],
    ...verificationBy(candidates),
    format: 'binary',
    config: unpackingLimit(located.content),
  })
  const payload = await renderPgpPayload(data, located)
  // Signatures found while decrypting come first. Only when they give no verdict is the decrypted
  // entity checked as a signed MIME message of its own, which bare text can't be.
  const verdict =
    (await classifySignatures(signatures, candidates, context.senderAddress)) ??
    (payload.entity && (await checkPgpMimeSigned(payload.entity.bytes, context))?.verdict)
  // A signature speaks only for what was inside. Files beside the encrypted part, a note, or text
  // below it are recorded as not covered, so the verdict doesn't seem to vouch for them.
  const signature = verdict
    ? withCoverage(verdict, {
        attachments: hasFilesOutside,
        partial: located.hasNote || Boolean(located.textBelow),
      })
    : null
  return { status: 'decrypted', ...payload, signature, sessionKeys }
}

/** Null when the message is not signed, or is encrypted. */
export const checkSignedMessage = inThread(
  'checkSignedMessage',
  async (source: Buffer, parsed: ParsedMessage, context: VerificationContext) => {
    const check = await checkSourceSignature(source, parsed, context)
    if (check) return { kind: check.kind, verdict: check.verdict, shown: await shownBySignature(check) }
    // Reached only when the source itself has no signature to check: others may have wrapped the
    // signed part and added a note. The note is shown too, so the verdict is marked partial.
    const wrapped = unwrapSigned(source, parsed)
    const signed = wrapped && (await checkPgpMimeSigned(wrapped.entity, context))
    if (!signed) return null
    const shown = await shownBySignature(signed)
    return {
      kind: signed.kind,
      verdict: withCoverage(signed.verdict, { partial: true }),
      shown: shown && withNote(shown, wrapped.note),
    }
  },
)

/** What a signed mail shows: the text of the very bytes that were checked. Null when it stays as it is. */
async function shownBySignature(
  check: SignatureCheckResult,
): Promise<{ html: string | null; text: string | null } | null> {
  if (check.kind === 'pgp-mime' && check.signedBytes)
    return shownBodyOf(await parseMessage(check.signedBytes))
  // Null also covers an armored signature without a literal and a MIME one without its signed
  // bytes.
  return check.kind === 'armored' && check.literal ? renderPgpPayload(check.literal, check.located) : null
}

/** What decrypted or signed bytes show, and below it what the sender wrote behind them. */
async function renderPgpPayload(data: Uint8Array, located: LocatedPgpMessage): Promise<PgpPayload> {
  const payload = await readPgpPayload(data, located)
  if (!located.textBelow) return payload
  const { html, text } = withNote(payload, located.textBelow)
  // `withNote` may return a null text, while a payload must have a string.
  return { ...payload, html, text: text ?? '' }
}

/** They are parsed alone: nothing of the mail around them gets in. */
async function readPgpPayload(data: Uint8Array, located: LocatedPgpMessage): Promise<PgpPayload> {
  const bytes = asBuffer(data)
  // An inline message can enclose a whole MIME entity. Taken as bare text, it would show its
  // headers and boundaries, so only what doesn't look like one is decoded with the charset of the
  // message around it.
  if (located.kind === 'inline' && !looksLikeMimeEntity(bytes)) {
    const text = decodePgpPlaintext(bytes, located.charset)
    return { html: text ? plainTextToHtml(text) : null, text, entity: null }
  }
  const entity = asEntity(bytes)
  const parsed = await parseMessage(entity)
  const { html, text } = shownBodyOf(parsed)
  return { html, text: text ?? '', entity: { bytes: entity, parsed } }
}
