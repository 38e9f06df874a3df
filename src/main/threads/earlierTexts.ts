import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import type { EarlierTexts } from './channels.ts'
import { namedIdsOf } from './joinRules.ts'

const UI = { lane: 'ui' } as const
/** As a rule the answered mail quotes those before it, too. */
const MAX_NAMED = 8
const MAX_LENGTH = 500_000
/** Of the same sender, and of the same domain. */
const MAX_BEFORE = 6
const MAX_LENGTH_BEFORE = 10_000

interface Reply {
  mail_account_id: number
  message_id: string | null
  in_reply_to: string | null
  mail_references: string | null
  mail_identity: string | null
  sender_email: string | null
  sender_domain: string | null
}

const REPLY = `
  SELECT mail_account_id, message_id, in_reply_to, mail_references, mail_identity, sender_email, sender_domain
  FROM mails WHERE pid = ?`

/** The longest copy of each message: a mailing list adds to what was sent. */
const NAMED = `
  SELECT substr(m.body_search_text, 1, ${MAX_LENGTH}) AS text, id.key AS place, max(length(m.body_search_text))
  FROM json_each(@ids) id JOIN mails m ON m.message_id = id.value
  WHERE m.mail_identity IS NOT @identity AND m.body_search_text != ''
  GROUP BY id.key ORDER BY id.key`

/**
 * What was there before the answered mail can't hold an answer to it, unless the sender's clock is slow: then the reply
 * itself seems older. A domain may have sent any number of mails.
 */
const BEFORE = `
  WITH answered AS (SELECT min(date) AS time FROM mails WHERE message_id = @answered)
  SELECT * FROM (
    SELECT substr(body_search_text, 1, ${MAX_LENGTH_BEFORE}) AS text FROM mails
    WHERE sender_email = @sender AND date < (SELECT time FROM answered) AND mail_identity IS NOT @identity
    ORDER BY date DESC LIMIT ${MAX_BEFORE})
  UNION
  SELECT substr(body_search_text, 1, ${MAX_LENGTH_BEFORE}) FROM mails
  WHERE date < (SELECT time FROM answered) AND mail_identity IS NOT @identity AND pid IN (
    SELECT pid FROM mails WHERE sender_domain = @domain AND mail_account_id = @account AND pid < @pid
    ORDER BY pid DESC LIMIT ${MAX_BEFORE})`

/** Null without the text of the answered mail. */
export async function readEarlierTexts(pid: number): Promise<EarlierTexts | null> {
  const reply = prepared<Reply>(db, REPLY).get(pid)
  if (!reply) return null
  const {
    mail_account_id: account,
    mail_identity: identity,
    sender_email: sender,
    sender_domain: domain,
  } = reply
  const { inReplyTo, references } = namedIdsOf(reply.message_id, reply, false)
  const answered = inReplyTo[0] ?? references.at(-1) ?? null
  const ids = [...new Set([answered, ...references.toReversed()])].slice(0, MAX_NAMED)
  const [named, before] = await Promise.all([
    dbAsync.all<{ text: string; place: number }>(NAMED, [{ ids: JSON.stringify(ids), identity }], UI),
    dbAsync.all<{ text: string | null }>(BEFORE, [{ answered, identity, sender, domain, account, pid }], UI),
  ])
  if (named[0]?.place !== 0) return null
  return {
    answered: named.map(({ text }) => text),
    before: before.flatMap(({ text }) => text || []),
  }
}
