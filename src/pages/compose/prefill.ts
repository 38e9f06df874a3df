/*
 * Turns the request that opens a compose window into what the window starts with: fields, HTML,
 * the mail it stems from, and files. Requests that start from a stored mail read its record first
 * and then let one shared step fetch the text, decrypt it and draw its pictures. Where that text
 * is not at hand yet, a reply or forward receives a promise for the quote, so the window need not
 * wait for it. The sender is settled before the body is put together, because the signature
 * depends on it. Drafts may also point to another mail whose quote or files are still owed, and
 * that mail must prove to be the right one first.
 */
import {
  normalizeAddressEntries,
  replyAddressing,
  toAddressStrings,
  withoutRepeats,
} from '#main/bodies/shared/replyRecipients.ts'
import type {
  ComposePayload,
  DraftCryptoChoice,
  EditDraftPayload,
  EditOutboxPayload,
  KnownMail,
  MailtoPayload,
  NewMailPayload,
  SourceMailPayload,
} from '#main/compose/channels.ts'
import { composeSettings } from '#main/compose/settings.ts'
import { asTyped } from '#main/compose/shared/unfinishedAddresses.ts'
import { type AddressEntry, parseFromHeader } from '#main/foundation/addresses/addressHeaders.ts'
import {
  fromSelectionForAddress,
  fromSelectionValueForAccount,
} from '#main/foundation/addresses/senderIdentity.ts'
import { normalizeImapflowValue } from '#main/foundation/flags/flagLists.ts'
import { mailBodyStateOf } from '#main/foundation/mails/MailBodyPlaceholders.ts'
import type { Mail } from '#main/foundation/records/Mail.ts'
import { cidKey, findCidImageRefs, replaceCidImages } from '#main/mime/shared/cidImages.ts'
import { isEncryptedNoticeBody } from '#main/mime/shared/encryptedNotices.ts'
import { pictureRoom } from '#main/mime/shared/pictureRoom.ts'
import { prefixedSubject } from '#main/mime/shared/subjectPrefix.ts'
import { useMailAccounts } from '#pages/composables/useMailAccounts.ts'
import { useSetting } from '#pages/composables/useSetting.ts'
import { useToast } from '#pages/composables/useToast.ts'
import { t } from '#pages/i18n.ts'
import { loadInlinePictures } from '#pages/reading/frame/inlinePictures.ts'
import {
  EMPTY_LINE,
  filesLackingIn,
  forwardQuote,
  linesOf,
  noteMissingText,
  replyQuote,
  unwrappedText,
} from './bodyParts.ts'
import { type MailFields, type MailOrigin, type StoredFile, untouchedCrypto } from './composition.ts'
import { choiceFor } from './crypto/cryptoChoice.ts'
import { attachmentLimit } from './files.ts'
import { typedAddresses } from './recipients/typedAddresses.ts'
import { aliases, identityOf, offeredSenders, senderOfReply, sendingAccounts } from './senders.ts'
import { signatureHtml } from './signature.ts'

/** What a window starts with. */
export interface Prefill {
  fields: Partial<MailFields>
  html: string
  origin?: MailOrigin
  /**
   * The draft that the window goes on writing. An edited draft names itself here, while a reply
   * hands on what its payload says.
   */
  draftPid?: number | null
  /**
   * These already have a path, unlike those of filesOf.
   */
  files?: StoredFile[]
  /** The files of this mail are attached too, except the pictures that stand in the text. They may have to be fetched. */
  filesOf?: { pid: number; embeddedCids: string[] | Promise<string[]> }
}

/** Needs the senders and the signatures. Throws when the mail to start from is gone. */
export function prefillFor(payload: ComposePayload): Prefill | Promise<Prefill> {
  // New and mailto windows are answered at once, the others by a promise. Replies, forwards and
  // resends come to the default branch.
  switch (payload.type) {
    case 'new':
    case 'mailto':
      return newMail(payload)
    case 'editdraft':
      return fromDraft(payload)
    case 'editoutbox':
      return fromOutbox(payload)
    default:
      return fromSourceMail(payload)
  }
}

function newMail(payload: NewMailPayload | MailtoPayload): Prefill {
  const from = senderOfNewMail(payload.mailAccountId)
  // One entry may hold several addresses, so the lists are flattened before repeats are taken out.
  // A list that is absent becomes an empty one.
  const [to, cc, bcc] = [payload.to, payload.cc, payload.bcc].map(list =>
    withoutRepeats((list ?? []).flatMap(typedAddresses)),
  )
  return {
    fields: { from, to, cc, bcc, subject: payload.subject ?? '' },
    html: linesOf(payload.type === 'mailto' ? payload.body : '') + defaultSignature(from),
  }
}

/**
 * The setting holds either 'last-used' or the sender to prefer. Without an account the preferred
 * sender wins, if it is still offered.
 */
function senderOfNewMail(accountId: number | undefined): string {
  const mode = useSetting(composeSettings.senderMode).value
  const prefersLast = mode === 'last-used'
  const preferred = prefersLast ? useSetting(composeSettings.lastUsedSender).value : mode
  // The account that was set up first leads, wherever the user sorts it.
  const offered = offeredSenders().sort((a, b) => a.mailAccountId - b.mailAccountId)
  const named = offered.find(({ selection }) => selection === preferred)
  // The preferred sender also stands for the account in view if it belongs to it, otherwise the
  // first sender offered there does.
  const inView =
    named?.mailAccountId === accountId
      ? named
      : offered.find(({ mailAccountId }) => mailAccountId === accountId)
  // The two modes differ in what leads. Say the preferred sender belongs to account 1 and the
  // window is opened for account 2: as the last used one it is taken nevertheless, as a fixed
  // default it yields to the first sender of account 2. If neither is found, the first offered
  // sender is used.
  const chosen = (prefersLast ? (named ?? inView) : (inView ?? named)) ?? offered[0]
  // With no sender on offer, the first sending account still gives a value. Without such an
  // account the field starts empty.
  return (
    chosen?.selection ??
    (sendingAccounts.value[0] ? fromSelectionValueForAccount(sendingAccounts.value[0].id) : '')
  )
}

const defaultSignature = (from: string) => signatureHtml(identityOf(from)?.signatureId ?? null)

/** Of a mail that the user wrote, perhaps on another computer, which may know more aliases. */
function senderWith(sender: AddressEntry | undefined, accountId: number): string {
  const [accounts, address] = [sendingAccounts.value, sender?.address]
  const known = fromSelectionForAddress(address, accounts, aliases.value, accountId, sender?.name)
  // An address can match and still have no identity to send with, so both are asked for.
  if (known && identityOf(known)) return known
  // The user is told, because the mail would otherwise go out under another address than it names.
  // A mail without a sender address changes silently.
  if (address)
    useToast().add({
      type: 'warning',
      message: t('compose.window.otherSender', { address }),
      timeoutMs: 0,
    })
  const ofAccount = fromSelectionValueForAccount(accountId)
  return identityOf(ofAccount) ? ofAccount : senderOfNewMail(accountId)
}

async function fromSourceMail({
  type,
  mailPid,
  prefillMessageText,
  known,
  draftPid,
  isFromSharedAlias = false,
}: SourceMailPayload): Promise<Prefill> {
  const stored = await storedMail(mailPid, known)
  // Started before anything waits for it, and used for the quote, the list of embedded pictures
  // and the notice below alike, so the text is fetched once.
  const coming = withText(stored, type === 'reply' || type === 'replyall')
  // The user can write while it is fetched.
  const loaded = hasText(stored) || type === 'resend' ? await coming : null
  // The loaded record is preferred, as fetching or decrypting may have replaced the stored one.
  const source = loaded?.source ?? stored
  const embeddedCids = loaded?.embeddedCids ?? coming.then(mail => mail.embeddedCids)
  // Not awaited: the notice about missing text may come after the window has its prefill.
  void coming.then(({ isComplete }) => isComplete || noteMissingText())
  const subject = prefixedSubject(source.subject, type)
  const origin = { sourcePid: mailPid, originalAccountId: source.mail_account_id }
  const filesOf = { pid: mailPid, embeddedCids }
  // A resend has the old text as its own body, not as a quote, so it waits for it. Its origin
  // repeats what the old mail answered instead of naming that mail as the one answered.
  if (type === 'resend')
    return {
      fields: { ...ownFields(source), subject },
      html: await unwrappedText((await coming).html),
      origin: {
        sourcePid: mailPid,
        inReplyTo: source.in_reply_to,
        originalAccountId: source.original_account_id,
      },
      filesOf,
    }

  // Either the finished text or a promise that gives null when there is none to quote.
  const html = loaded?.html ?? textOf(coming)
  const [sender, to, cc] = [source.mail_from, source.mail_to, source.mail_cc].map(toAddressStrings)
  // For a shared alias the sender is left out, so that choosing the reply's sender does not see
  // that address.
  const answered = {
    mailAccountId: source.mail_account_id,
    from: isFromSharedAlias ? [] : sender,
    to,
    cc,
    deliveredTo: source.delivered_to,
  }
  // No account is passed on, so here the general preference for new mails decides.
  const from = senderOfReply(answered) ?? senderOfNewMail(undefined)
  const start = (prefillMessageText ? linesOf(prefillMessageText) : EMPTY_LINE) + defaultSignature(from)
  if (type === 'forward') {
    const text = start + forwardQuote(source, html)
    return {
      fields: { from, subject },
      html: text,
      origin: { ...origin, forwardedOf: source.message_id },
      filesOf,
    }
  }
  // Unlike a forward, a reply names no files to take along.
  return {
    fields: { from, subject, ...replyRecipients(source, type === 'replyall', from, isFromSharedAlias) },
    // Of a mail that is gone, nothing is left to quote.
    html: source.date ? start + replyQuote(source, html) : start,
    origin: { ...origin, inReplyTo: source.message_id },
    draftPid,
  }
}

/** The user's other accounts get the answer, too: colleagues may read there. */
function replyRecipients(source: Mail, toAll: boolean, from: string, isFromAnother: boolean) {
  const { ownAddressesIn } = useMailAccounts()
  const sender = identityOf(from)?.mailAccountId ?? source.mail_account_id
  // The account that holds the mail may be another than the one that sends the reply, so both sets
  // of own addresses are handed over.
  const holders = isFromAnother ? [] : [...ownAddressesIn(source.mail_account_id)]
  return replyAddressing(source, toAll, [...ownAddressesIn(sender)], holders)
}

async function fromDraft({ mailPid, draftCryptoChoice }: EditDraftPayload): Promise<Prefill> {
  // Neither request needs the other's answer, so they run side by side. If the draft is gone, the
  // whole prefill fails.
  const [{ source, html }, files] = await Promise.all([
    loadMail(mailPid),
    window.emailAPI.getDraftAttachmentsForPrefill(mailPid),
  ])
  return {
    fields: {
      ...ownFields(source),
      subject: source.subject ?? '',
      crypto: draftCryptoChoice ?? untouchedCrypto(),
    },
    html: await unwrappedText(html, pid => mailQuotedIn(source, pid)),
    origin: {
      inReplyTo: source.in_reply_to,
      forwardedOf: source.forwarded_of,
      originalAccountId: source.original_account_id,
    },
    draftPid: mailPid,
    files: files.map(({ filepath, filename, size }) => ({ filePath: filepath, filename, size })),
    filesOf: await filesStillOwedTo(source),
  }
}

/** It was closed in a hurry, or with the app. */
async function filesStillOwedTo(draft: Mail): Promise<Prefill['filesOf']> {
  // The body of a draft can carry the number of a mail whose files were not attached yet when it
  // was saved. The list of embedded pictures stays a promise, so opening the draft does not wait
  // for that mail's text.
  const pid = filesLackingIn(draft.mail_body)
  const source = pid ? await mailContinuedBy(draft, pid) : null
  return source ? { pid, embeddedCids: withText(source).then(({ embeddedCids }) => embeddedCids) } : undefined
}

/** Null where the number means another mail, as on another device. */
async function mailContinuedBy(draft: Mail, pid: number): Promise<Mail | null> {
  // A mail that cannot be read is treated like one that does not match: the user is told and the
  // draft opens without it.
  const source = await storedMail(pid).catch(() => null)
  // Empty ids are dropped, or a mail without a message id could match a draft that names none.
  const named = [draft.in_reply_to, draft.forwarded_of].filter(Boolean)
  if (source && (named.includes(source.message_id) || isSentAgain(source, draft))) return source
  noteMissingText()
  return null
}

/** Such a draft names at most the mail that both answer. */
function isSentAgain(source: Mail, draft: Mail): boolean {
  // Mirrors the origin that a resend is given: no forwarded mail, and the same answered mail as
  // the source or none.
  if (draft.forwarded_of || (draft.in_reply_to && draft.in_reply_to !== source.in_reply_to)) return false
  const folder = useMailAccounts().foldersById.value.get(source.mailbox_id)
  const isSent = normalizeImapflowValue(folder?.specialUse) === 'sent'
  // The subject is the last proof, compared with the one a resend starts with. A draft whose
  // subject was changed since then no longer counts.
  return isSent && prefixedSubject(source.subject, 'resend') === (draft.subject ?? '')
}

async function mailQuotedIn(draft: Mail, pid: number) {
  const source = await mailContinuedBy(draft, pid)
  if (!source) return null
  // If the draft answers this mail, its quote gets the same limit on pictures as a fresh reply.
  const coming = withText(source, source.message_id === draft.in_reply_to)
  void coming.then(({ isComplete }) => isComplete || noteMissingText())
  // As with a fresh reply, text that is not here yet is handed over as a promise.
  return { source, html: hasText(source) ? (await coming).html : textOf(coming) }
}

/** The fields of a mail that the user wrote. */
function ownFields(source: Mail): Partial<MailFields> {
  const [from = [], to, cc, bcc, replyTo = []] = [
    source.mail_from,
    source.mail_to,
    source.mail_cc,
    source.mail_bcc,
    source.mail_replyto,
  ].map(list => normalizeAddressEntries(list).map(asTyped))
  // A server names the sender as Reply-To where the mail has none.
  const isFilledIn = replyTo.length === 1 && replyTo[0]?.address === from[0]?.address
  return {
    from: senderWith(from[0], source.mail_account_id),
    to,
    cc,
    bcc,
    replyTo: isFilledIn ? [] : replyTo,
    requestsReceipt: Boolean(source.mdn_requested),
  }
}

async function fromOutbox(payload: EditOutboxPayload): Promise<Prefill> {
  const { recipientNames, inReplyTo, forwardedOf, originalAccountId, postSendAction } = payload
  // A name in the header wins, then the one remembered for the address, then none. The remembered
  // names are looked up by the address in lower case.
  const [to, cc, bcc, replyTo] = [payload.to, payload.cc, payload.bcc, payload.replyTo].map(list =>
    list
      .map(parseFromHeader)
      .map(({ address, name }) => ({ address, name: name || recipientNames[address.toLowerCase()] || '' })),
  )
  const from = senderWith(parseFromHeader(payload.from), payload.mailAccountId)
  if (payload.wasTakenUpElsewhere)
    useToast().add({ type: 'warning', message: t('compose.window.changedElsewhere'), timeoutMs: 0 })
  return {
    fields: {
      from,
      to,
      cc,
      bcc,
      replyTo,
      subject: payload.subject,
      requestsReceipt: payload.requestReadReceipt,
      crypto: payload.draftCryptoChoice ?? cryptoChoiceOf(payload.pgpOptions),
    },
    html: await unwrappedText(payload.body),
    origin: { inReplyTo, forwardedOf, originalAccountId, postSendAction, wasWaiting: true },
    draftPid: payload.draftPid,
    files: payload.attachments.map(({ path, filePath, filename, size }) => ({
      filePath: path || filePath || '',
      filename: filename ?? '',
      size: size ?? 0,
    })),
  }
}

/**
 * Missing options mean that nothing was chosen, which differs from a choice of no encryption:
 * options without encrypt give an explicit 'off'.
 */
function cryptoChoiceOf(options: EditOutboxPayload['pgpOptions']): DraftCryptoChoice {
  if (!options) return untouchedCrypto()
  const { method = 'pgp', encrypt, sign = false, signingKeyId = null } = options
  return choiceFor(method, encrypt ? 'on' : 'off', sign, signingKeyId)
}

const isFetched = (mail: Mail) => mailBodyStateOf(mail) === 'present'

/** What an encrypted mail shows until it opens is a notice. */
const hasText = (mail: Mail) => isFetched(mail) && !isEncryptedNoticeBody(mail.mail_body)

/** Also an encrypted mail that nobody has opened yet. */
const isClosed = (mail: Mail) => !hasText(mail) || mail.crypto_content_status === 'pending'

/**
 * The record is read again if the answer reports a change. If decrypting fails or the second
 * reading finds nothing, the mail is returned as it came.
 */
async function decrypted(mail: Mail): Promise<Mail> {
  const answer = await window.emailAPI.ensureMailCryptoContent(mail.pid).catch(() => null)
  return (answer?.changed && (await window.emailAPI.getMailForMailPid(mail.pid))) || mail
}

const loadMail = async (pid: number) => withText(await storedMail(pid))

/**
 * What the caller already knows of the mail stands in when the store no longer has it. Callers
 * that pass nothing get an error instead.
 */
async function storedMail(pid: number, known?: KnownMail): Promise<Mail> {
  const stored = (await window.emailAPI.getMailForMailPid(pid)) ?? (known as Mail | undefined)
  if (!stored) throw new Error(`Mail ${pid} no longer exists`)
  return stored
}

/**
 * Gives null rather than an empty text, so a quote can tell a mail without available text from one
 * that is blank.
 */
const textOf = async (coming: ReturnType<typeof withText>) => {
  const { source, html } = await coming
  return hasText(source) ? html : null
}

/**
 * The mail with its text, fetched if need be, and the pictures of the text as data: addresses. Those that the pages do not
 * draw, such as TIFF, are left to the mail's files. An answer takes none of these along, and no more pictures than may leave.
 */
async function withText(stored: Mail, isAnswered = false) {
  const { pid } = stored
  // A failed fetch keeps the stored mail. It then counts as incomplete below instead of stopping
  // the window.
  const fetched = isFetched(stored)
    ? stored
    : ((await window.emailAPI.fetchFullMailBody(pid).catch(() => null)) ?? stored)
  // Has to follow the fetch, since it is the fetched body that shows whether there is something to
  // open.
  const source = isClosed(fetched) ? await decrypted(fetched) : fetched
  // The notice shown for a closed mail must not be quoted as if the sender had written it.
  const body = hasText(source) ? (source.mail_body ?? '') : ''
  const cids = findCidImageRefs(body)
  const pictures: Record<string, string> =
    cids.length > 0 ? await loadInlinePictures(pid).catch(() => ({})) : {}
  // Keys are brought to one form, so that a reference finds its picture even if the two are
  // written differently.
  const byKey = new Map(Object.entries(pictures).map(([cid, url]) => [cidKey(cid), url]))
  const hasRoomFor = pictureRoom()
  // An answer has to fit the attachment limit with its pictures. Otherwise this budget is endless
  // and pictureRoom alone sets a bound.
  let room = isAnswered ? attachmentLimit() : Infinity
  const drawn = (key: string) => {
    const address = byKey.get(key)
    if (!address || !hasRoomFor(address)) return null
    // Four base64 characters carry three bytes, so an address of 4,000,000 characters counts as
    // 3,000,000 bytes. With 5,000,000 left it fits and leaves 2,000,000. A second one of that size
    // is dropped, while a later one of 2,000,000 characters, or 1,500,000 bytes, still fits.
    const bytes = (address.length * 3) / 4
    // Deleting the entry leaves the picture out and also makes it count as missing below.
    if (bytes > room) byKey.delete(key)
    else room -= bytes
    return byKey.get(key)
  }
  const { html, unresolved } = replaceCidImages(body, drawn, 'remove')
  // Pictures that were not loaded or went beyond the answer's limit are missing. Those refused by
  // hasRoomFor keep their entry and do not count.
  const missing = unresolved.filter(cid => !byKey.has(cid))
  // Answers from phones often name pictures that they have left out.
  const files =
    isAnswered && missing.length > 0
      ? await window.attachmentAPI.getAttachmentsForMailPid(pid).catch(() => null)
      : []
  // A missing picture makes the text incomplete if the mail really has a file for it. If the list
  // of files could not be read, the comparison with false fails too and the text counts as
  // incomplete.
  return {
    source,
    html,
    embeddedCids: cids.filter(cid => !unresolved.includes(cid)),
    isComplete: hasText(source) && files?.some(({ cid }) => missing.includes(cidKey(cid))) === false,
  }
}
