/*
 * Gathers the facts about one stored mail that rule conditions ask for. Columns of the mail row
 * are copied at once, while facts that need another query or some computing sit behind getters
 * that compute on first read and then keep the answer. A context can therefore mix values of
 * different moments, and reading a getter may touch the database. The last function puts a fetched
 * body into a copy for uses that need the text of the mail.
 */
import { fetchMailBodyOnDemand } from '#main/bodies/fetch/missingBodies.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { displayedSenderAddress } from '#main/foundation/addresses/displayTexts.ts'
import { guarded } from '#main/foundation/failures.ts'
import { parseMailboxId } from '#main/foundation/mailboxIds.ts'
import { contentBodyOf } from '#main/foundation/mails/MailBodyPlaceholders.ts'
import { wholeBodySql } from '#main/foundation/mails/picturesApart.ts'
import type { Mail } from '#main/foundation/records/Mail.ts'
import { getMailForMailPid } from '#main/localCopy/mails/mailsByPid.ts'
import { IS_SNOOZED_DEFINITE_SQL } from '#main/localCopy/mails/SnoozeSql.ts'
import { fileRowSql } from '#main/mime/InlineAttachmentRule.ts'
import { smimeSignatureKindOf } from '#main/smime/SmimeSignerFacts.ts'
import { forecastThreadMailCount } from '#main/threads/replyLookups.ts'
import type { RuleEvaluationContext } from './contextTypes.ts'
import { type BodySource, ruleBodyKnown, ruleBodyLinks, ruleBodyText } from './ruleBody.ts'

/**
 * The one builder for every way in which a rule meets a mail. Null when the mail is gone; throws when it cannot be read,
 * since nobody would come back to it. No row keeps the header block, so it comes from whoever still holds the message.
 */
export function buildRuleContext(
  mailPid: number,
  { headers }: { headers?: string } = {},
): RuleEvaluationContext | null {
  const mail = getMailForMailPid(mailPid)
  return mail ? contextOf(mail, headers) : null
}

function contextOf(mail: Mail, headers: string | undefined): RuleEvaluationContext {
  const { pid, mail_account_id: accountId } = mail
  const date = mail.date.getTime()
  // Every arriving mail gets a context, and most rules read two or three facts: what costs something waits
  // for its first read.
  const folder = once(() => readFolder(mail.mailbox_id))
  // Shared by the three facts below, so that mail_body is read once however many of them a rule
  // asks for.
  const body = once(
    (): BodySource => ({ mailBody: readBody(pid), cryptoContentStatus: mail.crypto_content_status }),
  )
  // A read of its own, since it selects another SQL expression than the plain column that body
  // holds.
  const wholeBody = once(() => contentBodyOf(readBody(pid, wholeBodySql('mails'))))
  const bodyKnown = once(() => ruleBodyKnown(body()))
  const bodyText = once(() => ruleBodyText({ ...body(), searchText: readSearchText(pid) }))
  const bodyLinks = once(() => ruleBodyLinks(body()))
  const attachments = once(() => readAttachments(pid))
  // The guard sits inside once, so the outcome of a failed read is kept too and not tried again
  // for this context.
  const isSnoozed = once(() =>
    guarded(`[automation] could not read the snooze state of mail ${pid}`, () => readIsSnoozed(pid)),
  )
  const threadMailCount = once(() =>
    guarded(`[automation] could not count the conversation of mail ${pid}`, () => threadMailCountOf(mail)),
  )
  const smimeSignatureKind = once(() =>
    smimeSignatureKindOf({
      status: mail.smime_status,
      signatureValid: mail.smime_signature_valid,
      signedBy: mail.smime_signed_by,
      senderAddress: displayedSenderAddress(mail.mail_from),
      receivedAt: date,
    }),
  )

  // Flags and tags are copied, so changing these lists leaves the mail alone; the address lists
  // are shared with it. An empty header block becomes undefined, which leaves a condition on
  // headers undecided instead of searching an empty text.
  return {
    mail,
    mailPid: pid,
    mailAccountId: accountId,
    mailboxId: mail.mailbox_id,
    mailUid: mail.uid,
    flags: [...mail.flags],
    size: mail.size,
    date,
    subject: mail.subject ?? '',
    preview: mail.mail_preview ?? '',
    from: mail.mail_from,
    to: mail.mail_to,
    cc: mail.mail_cc,
    bcc: mail.mail_bcc,
    replyTo: mail.mail_replyto,
    tags: mail.tags.map(({ id, name }) => ({ id, name })),
    pgpStatus: mail.pgp_status,
    pgpSignatureValid: mail.pgp_signature_valid,
    pgpSignatureState: mail.pgp_signature_state,
    pgpSignatureReasons: mail.pgp_error,
    smimeStatus: mail.smime_status,
    smimeSignatureValid: mail.smime_signature_valid,
    cryptoContentStatus: mail.crypto_content_status,
    headers: headers || undefined,
    note: mail.note,
    get mailboxPath() {
      // Without a row, or with an empty path in it, the path comes from the id itself, and is
      // empty when that cannot be parsed.
      return folder()?.path || parseMailboxId(mail.mailbox_id)?.path || ''
    },
    get mailboxSpecialUse() {
      return folder()?.special_use ?? null
    },
    get bodyHtml() {
      return wholeBody()
    },
    get bodyKnown() {
      return bodyKnown()
    },
    get bodyText() {
      return bodyText()
    },
    get bodyLinks() {
      return bodyLinks()
    },
    get attachments() {
      return attachments()
    },
    get isSnoozed() {
      return isSnoozed()
    },
    get threadMailCount() {
      return threadMailCount()
    },
    get smimeSignatureKind() {
      return mail.smime_status ? smimeSignatureKind() : null
    },
  }
}

/**
 * The box tells a computed null or undefined from not yet computed; with the bare value, a missing
 * folder row would be queried again at each read. When compute throws, nothing is kept and the
 * next read tries again.
 */
function once<Value>(compute: () => Value): () => Value {
  let kept: { value: Value } | undefined
  return () => {
    kept ??= { value: compute() }
    return kept.value
  }
}

export function readFolder(mailboxId: string) {
  return prepared<{ path: string; special_use: string | null; is_of_others: number }>(
    db,
    'SELECT path, special_use, is_of_others FROM mailboxes WHERE id = ?',
  ).get(mailboxId)
}

/**
 * The column goes into the SQL as text, so it may be an expression but must come from code and not
 * from input. Undefined means that the mail has no row, null that the column is empty.
 */
function readBody(pid: number, column = 'mail_body'): string | null | undefined {
  return prepared<{ body: string | null }>(db, `SELECT ${column} AS body FROM mails WHERE pid = ?`).get(pid)
    ?.body
}

function readSearchText(pid: number): string | null | undefined {
  return prepared<{ text: string | null }>(
    db,
    'SELECT body_search_text AS text FROM mails WHERE pid = ?',
  ).get(pid)?.text
}

function readAttachments(pid: number): RuleEvaluationContext['attachments'] {
  const sql = `SELECT filename, mime_type, size FROM attachments a WHERE mail_pid = ? AND ${fileRowSql('a')}`
  return prepared<{ filename: string; mime_type: string | null; size: number }>(db, sql)
    .all(pid)
    .map(({ filename, mime_type, size }) => ({ filename, mimeType: mime_type ?? undefined, size }))
}

function readIsSnoozed(pid: number): boolean | undefined {
  const row = prepared<{ snoozed: number | null }>(
    db,
    `SELECT ${IS_SNOOZED_DEFINITE_SQL} AS snoozed FROM mails m WHERE m.pid = ?`,
  ).get(pid)
  // Undefined when the mail has no row, which leaves the condition undecided; a NULL result counts
  // as not snoozed.
  return row && row.snoozed === 1
}

/** In the batch sync, rules run before the mail has joined its conversation. */
function threadMailCountOf({ thread, mail_account_id, pid }: Mail): number | undefined {
  // A count of 0 is passed over like a missing thread, so both lead to the forecast.
  return thread?.number_of_mails || forecastThreadMailCount(db, mail_account_id, pid)
}

/**
 * For integrations: fetches a missing body as opening the mail would. Never rejects: a task or message without the text of
 * its mail is better than none.
 */
export async function contextWithMailText(context: RuleEvaluationContext): Promise<RuleEvaluationContext> {
  if (context.bodyHtml.trim()) return context
  const fetch = async () => {
    const bodyHtml = contentBodyOf((await fetchMailBodyOnDemand(context.mailPid))?.mail_body)
    // The spread runs every getter, so the copy holds plain values and no longer reads on demand.
    // Only bodyHtml takes the fetched text, and the given context keeps its own.
    return bodyHtml ? { ...context, bodyHtml } : context
  }
  return guarded(`[automation] fetching the text of pid=${context.mailPid} failed:`, fetch, context)
}
