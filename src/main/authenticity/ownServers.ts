import type { ImapFlow } from 'imapflow'
import addressparser from 'nodemailer/lib/addressparser'
import { getCredentialRowForMailAccount } from '#main/accounts/MailAccountCredentialsDAO.ts'
import { findAll, findById } from '#main/accounts/MailAccountDAO.ts'
import { parseHeadersBuffer } from '#main/bodies/content/headerValues.ts'
import { withMailboxLock } from '#main/connections/withMailboxLock.ts'
import { readAuthResultsHeader } from './AuthResultsGrammar.ts'
import { organizationOf } from './organization.ts'
import { domainOfAuthValue } from './shared/alignment.ts'

// Anybody can put an Authentication-Results field into a mail. It says something only where the user's own server
// wrote it, and a server that writes none leaves the sender's on top. So the newest mails of the inbox tell once a day
// under which name the server writes: no sender stands behind most of them.

const SAMPLE_SIZE = 60
const MIN_SENDERS = 5
const VALID_FOR_MS = 86_400_000
/** Too few senders to tell by. */
const UNDECIDED_FOR_MS = 3_600_000

/** What each provider's servers call themselves, where that is neither the address's domain nor the IMAP server's. */
const OTHER_NAMES = new Map([
  ['gmail.com', 'google.com'],
  ['googlemail.com', 'google.com'],
  ['me.com', 'icloud.com'],
  ['mac.com', 'icloud.com'],
  ['aol.com', 'yahoo.com'],
  // Exchange Online leaves the name out.
  ['office365.com', ''],
  ['outlook.com', ''],
])

/**
 * By account: the organization in the name, "" for a field without a name, null where the server writes no field, and
 * undefined while that is open.
 */
const learned = new Map<number, { organization: string | null | undefined; learnedAt: number }>()

const organizationOfName = (authServId: string) => authServId && organizationOf(domainOfAuthValue(authServId))

export async function learnOwnServer(accountId: number, client: ImapFlow): Promise<void> {
  const known = learned.get(accountId)
  const validForMs = known?.organization === undefined ? UNDECIDED_FOR_MS : VALID_FOR_MS
  if (known && Math.abs(Date.now() - known.learnedAt) < validForMs) return
  const bySender = await withMailboxLock(client, 'INBOX', async () => {
    const exists = client.mailbox ? client.mailbox.exists : 0
    const found = new Map<string, string | null>()
    if (exists === 0) return found
    const range = `${Math.max(1, exists - SAMPLE_SIZE + 1)}:*`
    for await (const { headers } of client.fetch(range, { headers: ['from', 'authentication-results'] })) {
      const fields = parseHeadersBuffer(headers)
      const field = (name: string) => fields.find(({ key }) => key.toLowerCase() === name)?.value
      const [sender] = addressparser(field('from') ?? '', { flatten: true })
      const results = field('authentication-results')
      found.set(
        organizationOf(domainOfAuthValue(sender?.address)),
        results ? organizationOfName(readAuthResultsHeader(results).authServId) : null,
      )
    }
    return found
  })
  learned.set(accountId, { organization: commonest([...bySender.values()]), learnedAt: Date.now() })
}

/** What stands behind most of the senders. */
function commonest(organizations: (string | null)[]): string | null | undefined {
  if (organizations.length < MIN_SENDERS) return undefined
  return organizations.find(
    one => organizations.filter(other => other === one).length > organizations.length / 2,
  )
}

/** Whether the account's own server writes Authentication-Results fields under that name. */
export function isOwnServer(accountId: number, authServId: string): boolean {
  const account = findById(accountId)
  // Mail of Local Folders came through one of the user's accounts.
  if (account?.isLocal) return findAll().some(({ id, isLocal }) => !isLocal && isOwnServer(id, authServId))
  const named = organizationOfName(authServId)
  const known = learned.get(accountId)
  if (known?.organization === named) return true
  if (!account || known?.organization === null) return false
  const hosts = [account.email_address, getCredentialRowForMailAccount(accountId)?.incoming_server]
  const own = hosts.map(host => organizationOf(domainOfAuthValue(host))).filter(Boolean)
  return own.some(organization => organization === named || OTHER_NAMES.get(organization) === named)
}
