/*
 * Judges mails in JavaScript where SQL alone could not decide. The fields of the conditions
 * determine which columns are selected; each row read becomes a set of facts, each condition gets
 * a verdict on them, and the match mode combines the verdicts into one. Rows are read in chunks
 * and handed out one by one, so a caller can stop early. A new field needs an entry in the column
 * table, and its value must also reach the facts.
 */
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { displayedSenderAddress } from '#main/foundation/addresses/displayTexts.ts'
import { chunkArray } from '#main/foundation/mails/sequenceSets.ts'
import { Mail } from '#main/foundation/records/Mail.ts'
import type { Row } from '#main/foundation/rowShaping.ts'
import { TAGS_SELECT_SQL } from '#main/localCopy/columns/MailTagSql.ts'
import { NOTE_JOIN_SQL, NOTE_SELECT_SQL } from '#main/localCopy/columns/NoteSql.ts'
import { IS_SNOOZED_DEFINITE_SQL } from '#main/localCopy/mails/SnoozeSql.ts'
import { fileRowSql } from '#main/mime/InlineAttachmentRule.ts'
import { smimeSignatureKindOf } from '#main/smime/SmimeSignerFacts.ts'
import { receivedAtOf } from '#main/smime/shared/SmimeSignatureVerdict.ts'
import type { ConditionFacts, Verdict } from '../conditions/contextTypes.ts'
import { combineVerdicts, verdictOrUndecided } from '../conditions/RuleEvaluator.ts'
import { ruleBodyKnown, ruleBodyLinks, ruleBodyText } from '../conditions/ruleBody.ts'
import type { SmartFolderCriteria } from '../saved/channels.ts'
import type { ConditionField } from '../shared/catalogue.ts'
import { isEvaluableOperatorForField } from '../shared/conditionValidation.ts'

const POST_FILTER_CHUNK_SIZE = 2000
/**
 * Smaller because these rows carry whole bodies: 5000 mails take 20 reads with a body condition,
 * but 3 without one.
 */
const POST_FILTER_BODY_CHUNK_SIZE = 250

/** The columns that a reference to a mail needs. */
export const REFERENCE_COLUMNS = 'm.pid, m.uid, m.uid_validity, m.message_id, m.mail_account_id, m.mailbox_id'

/**
 * Lets the rule evaluator judge the mails in the order of their pids. Rows are read a chunk at a time on the
 * background lane, and no further once the caller stops. A mail that is gone meanwhile is left out.
 */
export async function* judgeMails(
  pids: number[],
  criteria: SmartFolderCriteria,
): AsyncGenerator<{ row: Row; verdict: Verdict }> {
  const fields = criteria.conditions.map(({ field }) => field)
  // The set drops identical column texts, so conditions on both to and cc, or several on files, do
  // not select the same expression twice.
  const columns = new Set([REFERENCE_COLUMNS, ...fields.flatMap(columnsOf)])
  // All pids of a chunk travel as one JSON parameter, so the statement text is the same for every
  // chunk, whatever its size.
  const sql = `SELECT ${[...columns]} FROM mails m ${NOTE_JOIN_SQL} WHERE m.pid IN (SELECT value FROM json_each(?))`
  const chunkSize = fields.includes('body') ? POST_FILTER_BODY_CHUNK_SIZE : POST_FILTER_CHUNK_SIZE
  for (const chunk of chunkArray(pids, chunkSize)) {
    // The query has no ORDER BY, so rows are looked up by pid to restore the order the caller
    // asked for.
    const rows = new Map((await dbAsync.all(sql, [JSON.stringify(chunk)])).map(row => [row.pid, row]))
    for (const pid of chunk) {
      const row = rows.get(pid)
      if (row) yield { row, verdict: mailMatchesConditions(row, criteria) }
    }
  }
}

const ADDRESSES = ['m.mail_to', 'm.mail_cc', 'm.mail_bcc']
/**
 * The files come as one JSON array per mail; joining the attachments would instead return a mail
 * once per file. The alias is the name under which the row hands them to Mail.
 */
const FILES = [
  'm.crypto_content_status',
  `(SELECT json_group_array(json_object('filename', a.filename, 'mime_type', a.mime_type, 'size', a.size))
    FROM attachments a WHERE a.mail_pid = m.pid AND ${fileRowSql('a')}) AS attachments`,
]

/** What the evaluator reads for a condition on the field. Whatever is not named here reaches it empty. */
const COLUMNS: Record<ConditionField, readonly string[]> = {
  subject: ['m.subject'],
  from: ['m.mail_from'],
  from_address: ['m.mail_from'],
  sender_name: ['m.mail_from'],
  recipient: ADDRESSES,
  to: ADDRESSES,
  cc: ADDRESSES,
  bcc: ADDRESSES,
  reply_to: ['m.mail_replyto'],
  body: ['m.mail_body', 'm.body_search_text', 'm.crypto_content_status'],
  // A stored mail has no header block.
  full_headers: [],
  // Every reference has these.
  mailbox: [],
  mail_account: [],
  flag_color: ['m.flag_color'],
  has_attachments: FILES,
  has_calendar_invite: FILES,
  attachment_name: FILES,
  attachment_type: FILES,
  attachment_extension: FILES,
  size: ['m.size'],
  date_received: ['m.date'],
  pgp_status: ['m.pgp_status', 'm.pgp_signature_valid', 'm.pgp_signature_state', 'm.pgp_error'],
  smime_status: [
    'm.smime_status',
    'm.smime_signature_valid',
    'm.smime_signed_by',
    'm.crypto_content_status',
    'm.mail_from',
    'm.date',
  ],
  tag: [TAGS_SELECT_SQL],
  thread_count: ['(SELECT number_of_mails FROM threads WHERE thread_id = m.thread_id) AS number_of_mails'],
  has_note: [NOTE_SELECT_SQL],
  note_text: [NOTE_SELECT_SQL],
  is_snoozed: [`${IS_SNOOZED_DEFINITE_SQL} AS is_snoozed`],
}

/** The field is a stored name, which this version may not know. */
const columnsOf = (field: string) => (Object.hasOwn(COLUMNS, field) ? COLUMNS[field as ConditionField] : [])

function mailMatchesConditions(row: Row, { matchMode, conditions }: SmartFolderCriteria): Verdict {
  const facts = buildEvaluationContext(row)
  // An operator that the field does not know gives false without asking the evaluator, which
  // agrees with the SQL side, where such a condition holds for no mail. Under NONE it therefore
  // excludes nothing.
  const verdicts = conditions.map(
    condition =>
      isEvaluableOperatorForField(condition.field, condition.operator) &&
      verdictOrUndecided(condition, facts),
  )
  // The conditions may be only those that SQL left open, yet the match mode is still the folder's.
  // The result can be null, for a mail that cannot be decided yet.
  return combineVerdicts(matchMode, verdicts)
}

function buildEvaluationContext(row: Row): ConditionFacts {
  // The row holds only the selected columns, so most properties may be unset; the fallbacks below
  // cover that.
  const mail = new Mail(row)
  const body = {
    mailBody: mail.mail_body,
    bodyState: mail.bodyState,
    searchText: row.body_search_text as string | null,
    cryptoContentStatus: mail.crypto_content_status,
  }
  // Asks whether the column was selected, not whether it has a value: a null body still goes
  // through the body functions, which tell whether it is known. Without a body condition that work
  // is skipped.
  const hasBody = 'mail_body' in row
  // A fallback here has to agree with the SQL translation, or a condition would change its meaning
  // with the path it takes: a missing size is 0 in both. A thread without a stored number counts
  // as one mail. The S/MIME signature kind is worked out only when there is a status, and uses the
  // raw date of the row.
  return {
    mail,
    mailAccountId: mail.mail_account_id,
    mailboxId: mail.mailbox_id,
    size: mail.size ?? 0,
    date: mail.date.getTime(),
    subject: mail.subject ?? '',
    bodyKnown: hasBody && ruleBodyKnown(body),
    bodyText: hasBody ? ruleBodyText(body) : '',
    bodyLinks: hasBody ? ruleBodyLinks(body) : '',
    from: mail.mail_from,
    to: mail.mail_to,
    cc: mail.mail_cc,
    bcc: mail.mail_bcc,
    replyTo: mail.mail_replyto,
    tags: mail.tags,
    attachments: mail.attachments.map(file => ({
      filename: file.filename ?? '',
      mimeType: file.mime_type || undefined,
      size: file.size ?? 0,
    })),
    pgpStatus: mail.pgp_status,
    pgpSignatureValid: mail.pgp_signature_valid,
    pgpSignatureState: mail.pgp_signature_state,
    pgpSignatureReasons: mail.pgp_error,
    smimeStatus: mail.smime_status,
    smimeSignatureValid: mail.smime_signature_valid,
    smimeSignatureKind:
      mail.smime_status &&
      smimeSignatureKindOf({
        status: mail.smime_status,
        signatureValid: mail.smime_signature_valid,
        signedBy: mail.smime_signed_by,
        senderAddress: displayedSenderAddress(mail.mail_from),
        receivedAt: receivedAtOf(row.date),
      }),
    cryptoContentStatus: mail.crypto_content_status,
    note: mail.note,
    threadMailCount: Number(row.number_of_mails) || 1,
    isSnoozed: row.is_snoozed === 1,
  }
}
