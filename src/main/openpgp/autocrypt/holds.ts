import addressparser from 'nodemailer/lib/addressparser'
import { parseAuthenticationResults } from '#main/authenticity/AuthenticationResultsParser.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import type { HeaderLine } from '#main/mime/parser/parsedMessage.ts'

// Mails that may teach no key, because they may not come from whom they name or nobody wants to hear from them.

const MAIL_FACTS = `
  SELECT folder.special_use IN ('junk', 'spam') AS isJunk,
    m.is_from_blocked_sender AS isBlocked, m.auth_dmarc_result AS result, m.auth_dmarc_policy AS policy
  FROM mails AS m LEFT JOIN mailboxes AS folder ON folder.id = m.mailbox_id WHERE m.pid = ?`

interface Dmarc {
  result?: string | null
  policy?: string | null
}

function dmarcDisowns({ result, policy }: Dmarc): boolean {
  return (
    result?.trim().toLowerCase() === 'fail' &&
    ['quarantine', 'reject'].includes(policy?.trim().toLowerCase() ?? '')
  )
}

export function autocryptMessageHold(
  headers: readonly HeaderLine[],
): 'report' | 'several-from' | 'dmarc' | null {
  const valuesOf = (name: string) =>
    headers.flatMap(({ key, value }) => (key.toLowerCase() === name ? value : []))
  if (/^\s*multipart\/report\b/i.test(valuesOf('content-type')[0] ?? '')) return 'report'
  const [from = '', ...moreFields] = valuesOf('from')
  const senders = addressparser(from, { flatten: true }).filter(({ address }) => address?.includes('@'))
  if (moreFields.length > 0 || senders.length > 1) return 'several-from'
  const { auth_dmarc_result: result, auth_dmarc_policy: policy } = parseAuthenticationResults(
    headers,
    // Whoever disowns the mail, it teaches no key.
    () => 'full',
  )
  return dmarcDisowns({ result, policy }) ? 'dmarc' : null
}

export function autocryptMailHold(mailPid: number): 'blocked' | 'junk' | 'dmarc' | null {
  const mail = db
    .prepare<[number], Dmarc & Record<'isJunk' | 'isBlocked', number | null>>(MAIL_FACTS)
    .get(mailPid)
  if (!mail) return null
  if (mail.isBlocked) return 'blocked'
  if (mail.isJunk) return 'junk'
  return dmarcDisowns(mail) ? 'dmarc' : null
}

/** For key files. Such a key is not used before the user confirms it, so DMARC plays no part. */
export function syncKeyImportHold(mailPid: number): 'blocked' | 'junk' | null {
  const hold = autocryptMailHold(mailPid)
  return hold === 'dmarc' ? null : hold
}
