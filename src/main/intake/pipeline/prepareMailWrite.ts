import type { FetchMessageObject, MessageEnvelopeObject } from 'imapflow'
import { owedCryptoColumns } from '#main/decryption/owedCryptoWork.ts'
import { guarded } from '#main/foundation/failures.ts'
import {
  isPlaceholderBody,
  MAX_EMAIL_SIZE_INITIAL_SYNC,
  METADATA_BODY_PLACEHOLDER,
  PARSE_FAILED_PLACEHOLDER,
  TOO_LARGE_BODY_BYTES,
  TOO_LARGE_PLACEHOLDER,
  UNAVAILABLE_MAIL_BODY,
} from '#main/foundation/mails/MailBodyPlaceholders.ts'
import type { MailAccount } from '#main/foundation/records/MailAccount.ts'
import { wallAgeMs } from '#main/foundation/wallClock.ts'
import { listByAccount } from '#main/localCopy/accounts/MailAccountAliasDAO.ts'
import { normalizeAddress } from '#main/localCopy/accounts/OwnAddresses.ts'
import type { MailRow } from '#main/localCopy/mails/MailWriteSql.ts'
import type { AssembledBody } from '#main/mime/content/bodyAssembly.ts'
import { mailPreview } from '#main/mime/content/MailPreviewText.ts'
import { previewFromSource } from '#main/mime/content/sourcePreview.ts'
import { parseMailInWorker } from '#main/mime/parser/nativeParserPool.ts'
import type { ParsedMessage } from '#main/mime/parser/parsedMessage.ts'
import { assembleBody, descriptionOf } from '#main/mime/parser/parseMessage.ts'
import { bodyStructureHasReactionMarker } from '#main/mime/parser/ReactionParser.ts'
import { isEncryptedContainerMessage } from '#main/mime/parts/cryptoStructure.ts'
import { type BodyDescription, shownBodyOf } from '#main/mime/shownBody.ts'
import { bodyForTextlessSource } from '#main/mime/TextlessMailBody.ts'
import { readSendersKey } from '#main/openpgp/autocrypt/AutocryptParser.ts'
import { newsletterEntryOf } from '../kinds/NewsletterArrival.ts'
import {
  detectMailKinds,
  type EnvelopedMessage,
  hasEnvelope,
  type MailKinds,
  metadataRow,
  restorePeople,
} from '../mailColumns.ts'
import { activeProfiler } from '../SyncProfiler.ts'
import { noteReactionCandidate } from './reactions.ts'

// The first of three steps from a fetched message to its rows. It parses, detects and decides all that does not
// depend on what is stored, and writes nothing, so that many can run beside the one batch writer.

const MAX_TEXTLESS_SOURCE_BYTES = 256 * 1024
const ALIAS_CACHE_MS = 30_000

/** The folder that a message was fetched from. */
export interface FolderContext {
  mailAccount: MailAccount
  mailbox: { path: string; specialUse?: string | null }
  mailboxId: string
}

export interface PrepareParams extends FolderContext {
  message: FetchMessageObject
  uidValidity: number | null
}

export interface PrepareOptions {
  mode?: 'full' | 'metadata'
  /** The message's text parts, when the caller has put them together already. */
  assembled?: AssembledBody
  /** When the caller has read that already. */
  body?: Body
}

export interface DetectedKinds {
  readReceiptMark: MailKinds['readReceiptMark']
  newsletterUpsert: ReturnType<typeof newsletterEntryOf> | null
  structuralBounce: boolean
}

const NO_KINDS: DetectedKinds = { readReceiptMark: null, newsletterUpsert: null, structuralBounce: false }

export interface PreparedMailItem extends DetectedKinds {
  messageId: string
  uid: number
  metadataOnly: boolean
  /** The body is left to the background hydration: it is large, slow to parse or incomplete. */
  deferredForBackground: boolean
  row: MailRow
  parsed: ParsedMessage | null
  message: EnvelopedMessage
  /** The row of another folder that has its long body. */
  longBodyFrom?: number
  /** The row of another folder that lists the files inside the encrypted mail. */
  innerFilesFrom?: number
  /** What the item weighs in the batch writer's queue. */
  approxBytes: number
}

interface Body {
  state: 'read' | 'not-asked' | 'deferred' | 'too-large' | 'parse-failed'
  parsed?: ParsedMessage | null
  html?: string | null
  text?: string | null
  description?: BodyDescription | undefined
}

const aliasCache = new Map<number, { readAt: number; aliases: ReturnType<typeof listByAccount> }>()

/** Null for a message without envelope or uid. No message is too odd for a row: its body is put off or marked. */
export async function prepareMailWrite(
  { message, mailAccount, mailbox, mailboxId, uidValidity }: PrepareParams,
  options: PrepareOptions = {},
): Promise<PreparedMailItem | null> {
  if (!hasEnvelope(message) || !(message.uid > 0)) return null
  const { uid, envelope } = message
  if (!message.source && envelope.inReplyTo && bodyStructureHasReactionMarker(message.bodyStructure)) {
    noteReactionCandidate(mailAccount.id, {
      mailboxId,
      mailboxPath: mailbox.path,
      uid,
      inReplyTo: envelope.inReplyTo,
    })
  }

  const body = options.body ?? (await readBody(message, options))
  const parsed = body.parsed ?? null
  const restored = restorePeople(message, parsed)
  // Only so that the key is known by then: an answer shall be encrypted as soon as the mail is shown.
  if (parsed) await readSendersKey(parsed.headers, normalizeAddress(envelope.from?.[0]?.address))
  const row = metadataRow(message, { accountId: mailAccount.id, mailboxId, uid }, parsed)
  const columns = await bodyColumns(body, message.source)
  Object.assign(
    row,
    columns,
    { uid_validity: uidValidity, bounce_checked: 1 },
    restored,
    owedCryptoColumns(message, parsed, body.state === 'read'),
  )
  const kinds = body.state === 'read' && parsed ? readKinds(row, parsed, envelope, mailAccount) : NO_KINDS

  return {
    messageId: String(row.message_id),
    uid,
    metadataOnly: options.mode === 'metadata',
    deferredForBackground: body.state === 'deferred',
    row,
    parsed,
    message,
    approxBytes: columns.mail_body.length + columns.mail_preview.length,
    ...kinds,
  }
}

/** Sets the row's columns for its kind, and returns what else that kind asks for. */
export function readKinds(
  row: MailRow,
  parsed: ParsedMessage,
  envelope: MessageEnvelopeObject,
  mailAccount: MailAccount,
): DetectedKinds {
  const { readReceiptMark, newsletter, structuralBounce } = detectMailKinds(row, parsed, envelope)
  const newsletterUpsert =
    newsletter &&
    newsletterEntryOf(newsletter.found, newsletter.mail, mailAccount, aliasesForAccount(mailAccount.id))
  return { readReceiptMark, newsletterUpsert, structuralBounce }
}

/** The body of a new mail. What takes long to read is left to the background hydration: the others wait behind it. */
async function readBody(message: FetchMessageObject, { mode, assembled }: PrepareOptions): Promise<Body> {
  if (isTooLarge(message)) return { state: 'too-large' }
  if (mode === 'metadata') return { state: 'not-asked' }
  if ((message.source?.length ?? 0) > MAX_EMAIL_SIZE_INITIAL_SYNC) return { state: 'deferred' }
  return readContent(message, assembled, false)
}

/** The body that a row still lacks. It gets the time that it takes, and one that cannot be parsed is not put off again. */
export async function readMissingBody(message: FetchMessageObject, assembled?: AssembledBody): Promise<Body> {
  if (isTooLarge(message)) return { state: 'too-large' }
  const body = await readContent(message, assembled)
  return message.source && body.state === 'deferred' ? { state: 'parse-failed' } : body
}

function isTooLarge({ source, uid }: FetchMessageObject): boolean {
  if (!source || source.length <= TOO_LARGE_BODY_BYTES) return false
  const size = (source.length / 2 ** 20).toFixed(2)
  console.warn(
    `[Sync] Marking extremely large email: uid=${uid}, size=${size}MB (> 50MB limit) - saving metadata only`,
  )
  return true
}

/** Reads a source of any size; a patient reader gives it the time that it takes. */
export async function readContent(
  message: FetchMessageObject,
  assembled?: AssembledBody,
  isPatient = true,
): Promise<Body> {
  const { source, uid } = message
  const startedAt = performance.now()
  if (!source) {
    // What cannot be put together here, the hydration reads from the source.
    if (!message.bodyParts?.size || !message.bodyStructure) return { state: 'deferred' }
    const { html, parsed, description, deferredForBackground } =
      assembled ?? (await assembleBody(message, { uid }))
    activeProfiler().record('selective', performance.now() - startedAt)
    const isIncomplete = deferredForBackground || (!html && isSourceWorthALook(message))
    return { state: isIncomplete ? 'deferred' : 'read', parsed, html, text: parsed?.text, description }
  }
  const parsed = await parseInPool(source, uid, isPatient)
  activeProfiler().record('parse:email-body', performance.now() - startedAt, { size: source.length })
  return parsed ? { state: 'read', parsed, ...shownBodyOf(parsed) } : { state: 'deferred' }
}

/**
 * For a mail whose text parts gave no text. Only its source tells whether it has none or the server could not
 * find it, as with a broken boundary; a large one is not downloaded for that.
 */
export function isSourceWorthALook(message: FetchMessageObject): boolean {
  return (message.size ?? 0) <= MAX_TEXTLESS_SOURCE_BYTES && !isEncryptedContainerMessage(message)
}

/**
 * The pool logs why a parse gave nothing. What ended one of its threads would end the app, so no message is parsed
 * here instead.
 */
async function parseInPool(source: Buffer, uid: number, isPatient: boolean): Promise<ParsedMessage | null> {
  const result = await guarded(`Worker pool error for uid=${uid}:`, () =>
    parseMailInWorker(source, uid, isPatient),
  )
  if (!result || result.error) return null
  activeProfiler().record('parse:worker-queue-wait', result.queueTimeMs ?? 0)
  return result
}

async function bodyColumns(
  body: Body,
  source: Buffer | undefined,
): Promise<{ mail_body: string; mail_preview: string; body_search_text?: string }> {
  const { state, parsed, html, text } = body
  if (state === 'not-asked') return { mail_body: METADATA_BODY_PLACEHOLDER, mail_preview: '' }
  if (state === 'read' && html && !isPlaceholderBody(html)) {
    const { preview, searchText } = await descriptionOf(body)
    return { mail_body: html, mail_preview: preview, body_search_text: searchText }
  }
  const preview = mailPreview({ html, text })
  if (state === 'read') {
    return {
      mail_body: source && parsed ? bodyForTextlessSource(source) : UNAVAILABLE_MAIL_BODY,
      mail_preview: preview,
    }
  }
  const markers = {
    deferred: METADATA_BODY_PLACEHOLDER,
    'too-large': TOO_LARGE_PLACEHOLDER,
    'parse-failed': PARSE_FAILED_PLACEHOLDER,
  }
  return { mail_body: markers[state], mail_preview: preview || (source ? previewFromSource(source) : '') }
}

/** Cached for a short while: a first sync asks once for every newsletter. */
function aliasesForAccount(accountId: number): ReturnType<typeof listByAccount> {
  const cached = aliasCache.get(accountId)
  if (cached && wallAgeMs(cached.readAt) < ALIAS_CACHE_MS) return cached.aliases
  const aliases = guarded(
    '[MailSync] alias lookup failed (non-critical):',
    () => listByAccount(accountId),
    [],
  )
  aliasCache.set(accountId, { readAt: Date.now(), aliases })
  return aliases
}
