import type { SessionKey } from 'openpgp'
import type { VERDICT_COLUMNS } from '#main/localCopy/columns/decryptedSql.ts'
import { inThread } from '#main/mime/parser/messageThreads.ts'
import type { ParsedMessage } from '#main/mime/parser/parsedMessage.ts'
import { parseMessage } from '#main/mime/parser/parseMessage.ts'
import { isEncryptedContainerStructure } from '#main/mime/parts/cryptoStructure.ts'
import { topLevelContentType } from '#main/mime/raw/boundedHeader.ts'
import { findHeaderBodySeparator } from '#main/mime/raw/MimeRaw.ts'
import { readMimeParts, toImapflowBodyStructure } from '#main/mime/raw/RawMimeWalk.ts'
import {
  ENCRYPTED_FAILED_NOTICE_BODY,
  PGP_FAILED_NOTICE_BODY,
  PGP_KEY_MISSING_NOTICE_BODY,
  PGP_LOCKED_NOTICE_BODY,
} from '#main/mime/shared/encryptedNotices.ts'
import { locatePgpMessage } from '#main/openpgp/pgpMessage.ts'
import { pgpSignatureColumns } from '#main/openpgp/shared/verdicts.ts'
import { verificationContextOf } from '#main/openpgp/signatures/candidateKeys.ts'
import { checkSignedMessage, type DecryptionOptions, tryDecryptPgpMessage } from './pgpDecryption.ts'
import { processSmime } from './smimeContent.ts'
import { textAsShown, unwrapMessage, withBelow, withNote } from './wrappedMessage.ts'

// What OpenPGP and S/MIME make of one complete message. Every path ends here, so a mail reads the same whichever
// way it came in.

export interface MailCryptoContext extends DecryptionOptions {
  accountId: number | null
  /** The displayed sender, in lower case. */
  senderAddress: string | null
  /** Leaves the certificate of an S/MIME signer out of the store. */
  skipAutoCollect?: boolean
}

export interface MailCryptoResult {
  /** The nine verdict columns of `mails`. */
  columns: Record<keyof typeof NO_VERDICTS, string | number | null>
  /** Absent for a mail whose content lies open. */
  encryption?: 'decrypted' | 'locked' | 'key-missing' | 'failed'
  /** Takes the place of the mail's own body, also when it is empty. */
  shown?: { html: string | null; text: string | null }
  /** What the sender has kept out of the header; it stands above the text as well. */
  subject?: string
  /** What others have added below the encrypted part. */
  note?: string | undefined
  /** The MIME entity that was inside. */
  innerMime?: Buffer
  /** The same parsed, of an OpenPGP message only. */
  pgpInner?: ParsedMessage
  sessionKeys?: readonly SessionKey[]
}

const FAILED_NOTICE = { html: ENCRYPTED_FAILED_NOTICE_BODY, text: 'Encrypted message – unable to decrypt.' }

/** Names only the columns of its own method. */
export type MethodResult = Omit<MailCryptoResult, 'columns'> & {
  columns: Partial<MailCryptoResult['columns']>
}

/** Anyone who has the user's key can wrap a message as often as they like. */
const MAX_ENCRYPTION_LAYERS = 4

const NO_VERDICTS = {
  pgp_status: null,
  pgp_signature_state: null,
  pgp_signature_valid: null,
  pgp_signed_by: null,
  pgp_error: null,
  smime_status: null,
  smime_signed_by: null,
  smime_signature_valid: null,
  smime_error: null,
} satisfies Record<(typeof VERDICT_COLUMNS)[number], null>

/** For a mail that no thread has the memory for. */
export const TOO_LARGE: MailCryptoResult = {
  columns: NO_VERDICTS,
  encryption: 'failed',
  shown: FAILED_NOTICE,
}

const CLOSED = {
  'encrypted-locked': {
    encryption: 'locked',
    shown: { html: PGP_LOCKED_NOTICE_BODY, text: 'Encrypted message – passphrase required.' },
  },
  'encrypted-key-missing': {
    encryption: 'key-missing',
    shown: { html: PGP_KEY_MISSING_NOTICE_BODY, text: 'Encrypted message – private key missing.' },
  },
  error: {
    encryption: 'failed',
    shown: { html: PGP_FAILED_NOTICE_BODY, text: 'Encrypted message – unable to decrypt.' },
  },
} as const

/**
 * S/MIME is looked at only when OpenPGP finds nothing. What is wrong with the message is a verdict. A throw tells of the
 * rest, such as keys that can't be read: the mail may well be encrypted, and must be tried again.
 */
export const processMailCrypto = inThread(
  'processMailCrypto',
  (source: Buffer, parsed: ParsedMessage, context: MailCryptoContext) =>
    processMessage(source, parsed, context, MAX_ENCRYPTION_LAYERS),
)

async function processMessage(
  source: Buffer,
  parsed: ParsedMessage,
  context: MailCryptoContext,
  layers: number,
): Promise<MailCryptoResult> {
  const outer = await processLayer(source, parsed, context)
  const { innerMime, note = '' } = outer
  // A gateway may have encrypted by one method what its sender had encrypted by the other.
  const structure = innerMime && toImapflowBodyStructure(readMimeParts(innerMime))
  if (!structure || layers <= 1 || !isEncryptedContainerStructure(structure)) return outer
  const inner = await processMessage(innerMime, await parseMessage(innerMime), context, layers - 1)
  if (!inner.encryption) return outer
  const shown = inner.shown && withNote(inner.shown, note)
  if (inner.encryption !== 'decrypted') return { ...inner, shown }
  // Anybody can sign the closed mail of another.
  const isSignedWithin = !note && isSigned(outer) && isSigned(inner)
  const { columns } = isSignedWithin || isOpenToChange(inner) ? inner : outer
  return { ...inner, shown, columns, sessionKeys: outer.sessionKeys ?? inner.sessionKeys }
}

/** S/MIME encryption alone does not show that a stranger has written something around the text. */
const isOpenToChange = ({ columns }: MailCryptoResult) =>
  String(columns.smime_status).includes('encrypted') && columns.smime_signature_valid !== 1

const isSigned = ({ columns }: MailCryptoResult) =>
  (columns.pgp_signature_state ?? columns.smime_signature_valid) !== null

async function processLayer(
  source: Buffer,
  parsed: ParsedMessage,
  context: MailCryptoContext,
): Promise<MailCryptoResult> {
  const wrapped = unwrapMessage(source, parsed)
  const note = wrapped?.note
  const pgp = await processPgp(source, parsed, context)
  let result = pgp?.encryption || !wrapped ? pgp : null
  result ??= await processSmime(source, context)
  // What stands around it may be a signature of the other method.
  if (wrapped && !result?.encryption) result = (await processSmime(wrapped.entity, context)) ?? result ?? pgp
  const columns = { ...NO_VERDICTS, ...result?.columns }
  if (result?.encryption && result.encryption !== 'decrypted')
    return { ...result, columns, shown: withNote(result.shown ?? FAILED_NOTICE, note ?? '') }
  if (!result?.encryption || !result.shown) return { ...result, columns }
  const subject = await hiddenSubject(result.innerMime, parsed.subject)
  if (subject) Object.assign(result, { subject, shown: withBelow(textAsShown(subject), result.shown) })
  if (!note) return { ...result, columns }
  // Nobody signed the text below the content, and S/MIME has no verdict for a part of a mail.
  if (columns.smime_status)
    Object.assign(columns, NO_VERDICTS, {
      smime_status: columns.smime_status === 'signed' ? null : 'encrypted',
    })
  return { ...result, columns, note, shown: withNote(result.shown, note) }
}

/** Many programs encrypt the subject too, and put dots in its place. */
async function hiddenSubject(entity: Buffer | undefined, shown = ''): Promise<string | undefined> {
  // There it stands outside the signature, whose verdict is shown over the text.
  if (/^multipart\/signed/i.test((entity && topLevelContentType(entity)) ?? '')) return undefined
  const end = entity && findHeaderBodySeparator(entity)?.bodyStart
  const subject = end ? (await parseMessage(entity.subarray(0, end))).subject?.trim() : undefined
  // A mailing list adds its name to the one outside.
  return subject && !shown.includes(subject) ? subject : undefined
}

async function processPgp(
  source: Buffer,
  parsed: ParsedMessage,
  context: MailCryptoContext,
): Promise<MethodResult | null> {
  const verification = await verificationContextOf(parsed, context.accountId, context.senderAddress)
  const opened = await tryDecryptPgpMessage(source, parsed, verification, context)
  if (opened?.status === 'decrypted') {
    const { html, text, entity, signature, sessionKeys } = opened
    return {
      encryption: 'decrypted',
      columns: { pgp_status: 'decrypted', ...pgpSignatureColumns(signature) },
      shown: { html, text },
      innerMime: entity?.bytes,
      pgpInner: entity?.parsed,
      sessionKeys,
    }
  }
  if (opened) {
    const { encryption, shown } = CLOSED[opened.status]
    const below = (await locatePgpMessage(source, parsed.text))?.textBelow ?? ''
    const columns = { pgp_status: opened.status, pgp_error: opened.error }
    return { encryption, columns, shown: withNote(shown, below) }
  }

  const check = await checkSignedMessage(source, parsed, verification)
  if (!check) return null
  return {
    columns: { pgp_status: 'signed', ...pgpSignatureColumns(check.verdict) },
    shown: check.shown ?? undefined,
  }
}
