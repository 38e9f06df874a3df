import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { positiveInt } from '#main/foundation/positiveInt.ts'
import { readSetting } from '#main/foundation/settings.ts'
import type { LinkOpenVerdict } from '../channels.ts'
import { authenticitySettings, phishingChecks } from '../settings.ts'
import { checkSingleLink } from './linkChecks.ts'
import { readLinkDestination } from './linkReading.ts'
import { SENDER_COLUMNS, type SenderRow, senderDomainOf } from './senderDomain.ts'

const RISK = 'SELECT risk_level AS risk FROM phishing_cache WHERE mail_pid = ?'

/** Asked for every link that is pointed at or opened, with the text that it shows. Never throws. */
export function getLinkOpenVerdict(href: unknown, displayText?: unknown, mailPid?: unknown): LinkOpenVerdict {
  const harmless = { signals: [], confirm: false, host: null }
  const judge = (): LinkOpenVerdict => {
    if (!readSetting(authenticitySettings.phishingEnabled) || typeof href !== 'string') return harmless
    const text = typeof displayText === 'string' ? displayText : ''
    const pid = positiveInt(mailPid)
    const signals = readSetting(phishingChecks.link_analysis)
      ? checkSingleLink(href, text, senderOfMail(pid))
      : []
    if (signals.length === 0 && !mayBeFraud(pid)) return harmless
    return {
      signals,
      confirm: readSetting(authenticitySettings.confirmSuspiciousLinks),
      host: readLinkDestination(href)?.host ?? null,
    }
  }
  // A check that breaks must not keep the user from the link.
  return guarded('[phishing] link check failed:', judge, harmless)
}

/** Then a notice above the mail advises against its links, whatever they look like. */
const mayBeFraud = (pid: number | null) =>
  db.prepare<[number | null], { risk: string }>(RISK).get(pid)?.risk === 'danger'

function senderOfMail(pid: number | null) {
  const row =
    pid && db.prepare<[number], SenderRow>(`SELECT ${SENDER_COLUMNS} FROM mails WHERE pid = ?`).get(pid)
  return row ? senderDomainOf(row) : undefined
}
