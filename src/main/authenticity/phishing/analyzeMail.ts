/*
 * Scores one mail for signs of phishing and caches the outcome in the database. The mail's row and
 * attachments are read first and hashed together with the settings; a stored analysis under that
 * hash is returned at once. Otherwise the row is turned into a set of facts, each enabled check
 * draws signals from them, and their weights add up to a score and a level.
 */
import { createHash } from 'node:crypto'
import { parse } from 'node-html-parser'
import type { Connection } from '#main/database/connection.ts'
import { isValidEmail } from '#main/foundation/addresses/addressHeaders.ts'
import { displayedSender, type SenderEntry } from '#main/foundation/addresses/displayTexts.ts'
import { guarded } from '#main/foundation/failures.ts'
import { parseRowJsonArray } from '#main/foundation/rowShaping.ts'
import type { PhishingAnalysisResult } from '../channels.ts'
import { storedResultOf } from '../dkim/storedResult.ts'
import type { CheckId } from '../settings.ts'
import { flatHtml } from './flatHtml.ts'
import { MAIL_CHECKS, type MailFacts } from './mailChecks.ts'
import { SENDER_COLUMNS, type SenderRow, senderDomainOf } from './senderDomain.ts'
import { firstOfEachKind } from './signals.ts'

const MAX_BODY_LENGTH = 2_000_000
const MAX_SCORE = 100
/** No single weak sign warns: newsletters are full of them. */
const LEVELS = [
  [50, 'danger'],
  [25, 'warning'],
  [1, 'low'],
  [0, 'safe'],
] as const

/**
 * is_first is 1 when no mail of the same account and sender domain has an earlier date. Of two
 * mails from Monday and Tuesday, Monday's gets 1 and Tuesday's 0. A mail without a sender domain
 * gets 0.
 */
const MAIL = `
  SELECT ${SENDER_COLUMNS}, subject, mail_body,
    sender_domain IS NOT NULL AND NOT EXISTS (
      SELECT 1 FROM mails AS other
      WHERE other.sender_domain = m.sender_domain AND other.mail_account_id = m.mail_account_id AND other.date < m.date
    ) AS is_first
  FROM mails AS m WHERE pid = ?`
const STORED = `
  SELECT signals_json, checks_run, risk_score AS riskScore, risk_level AS riskLevel, checked_at AS checkedAt
  FROM phishing_cache WHERE mail_pid = ? AND settings_hash = ?`
const STORE = `
  INSERT OR REPLACE INTO phishing_cache (mail_pid, risk_score, risk_level, signals_json, checks_run, checked_at, settings_hash)
  VALUES (@mailPid, @riskScore, @riskLevel, @signals, @checksRun, @checkedAt, @hash)`

type MailRow = SenderRow & {
  subject: string | null
  mail_body: string | null
  is_first: number
}
/**
 * The other columns are renamed in the query to the result's own field names, so they can be
 * spread into it unchanged.
 */
type StoredRow = Pick<PhishingAnalysisResult, 'riskScore' | 'riskLevel' | 'checkedAt'> & {
  signals_json: string
  checks_run: string
}

export interface AnalysisTask {
  mailPid: number
  enabledChecks: CheckId[]
  settingsHash: string
  userAccountEmails: string[]
}

/** Takes time on a large mail, so it runs in the worker. Throws when the mail is gone. */
export function analyzeMail(conn: Connection, task: AnalysisTask): PhishingAnalysisResult {
  const { mailPid, enabledChecks } = task
  const row = conn.prepare<[number], MailRow>(MAIL).get(mailPid)
  if (!row) throw new Error('Mail not found')
  const files = conn
    .prepare<[number], MailFacts['files'][number]>(
      'SELECT filename, mime_type FROM attachments WHERE mail_pid = ?',
    )
    .all(mailPid)
  // A body that comes, or is decrypted, after the first analysis must not keep that one's "safe".
  const hash = `${task.settingsHash} ${createHash('sha256')
    .update(JSON.stringify([row, files]))
    .digest('base64')}`
  // As the hash covers the whole row, a changed subject, authentication result or is_first also
  // misses the cache. On a hit, checkedAt remains the time of the stored analysis.
  const stored = conn.prepare<[number, string], StoredRow>(STORED).get(mailPid, hash)
  if (stored) {
    const { signals_json, checks_run, ...risk } = stored
    return { signals: parseRowJsonArray(signals_json), ...risk, checksRun: parseRowJsonArray(checks_run) }
  }

  const authors = parseRowJsonArray<SenderEntry | null>(row.mail_from)
  const sender = displayedSender(authors)
  const linkSender = senderDomainOf(row)
  const facts: MailFacts = {
    senderName: String(sender?.name ?? ''),
    senderAddress: String(sender?.address ?? ''),
    senderDomain: linkSender.domain,
    otherAddresses: authors.slice(1).flatMap(author => {
      // The JSON may hold null entries or authors without an address; these become an empty text
      // and drop out.
      const address = String(author?.address ?? '')
      return isValidEmail(address) ? address : []
    }),
    linkSender,
    subject: row.subject ?? '',
    // Embedded pictures would use up the limit before the links are reached.
    body: parse(flatHtml((row.mail_body ?? '').replace(/;base64,[\w+/=]+/g, '').slice(0, MAX_BODY_LENGTH))),
    files,
    auth: row,
    discrepancy: storedResultOf(row)?.discrepancy ?? null,
    ownAddresses: task.userAccountEmails,
    isFirstOfDomain: row.is_first === 1,
  }
  // A check that throws is logged and gives no signals, while the others still run.
  const found = enabledChecks.flatMap(id =>
    guarded(`[PhishingWorker] ${id} failed:`, () => MAIL_CHECKS[id](facts), []),
  )
  const signals = firstOfEachKind(found).sort((a, b) => b.weight - a.weight)
  // Weights of 30, 20 and 60 make 110, which is cut to 100.
  const riskScore = Math.min(
    MAX_SCORE,
    signals.reduce((sum, { weight }) => sum + weight, 0),
  )
  // Takes the first level whose threshold is reached, so LEVELS must stay in descending order: 50
  // is danger, 49 warning, 24 low. The entry for 0 makes sure that a score of nothing finds one
  // too.
  const risk = { riskScore, riskLevel: LEVELS.find(([from]) => riskScore >= from)![1], checkedAt: Date.now() }
  // A failed write costs only the cache entry; the analysis is still returned.
  guarded('[PhishingWorker] Cache write failed:', () =>
    conn.prepare(STORE).run({
      mailPid,
      ...risk,
      signals: JSON.stringify(signals),
      checksRun: JSON.stringify(enabledChecks),
      hash,
    }),
  )
  return { signals, ...risk, checksRun: enabledChecks }
}
