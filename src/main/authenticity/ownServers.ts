import type { ImapFlow } from 'imapflow'
import addressparser from 'nodemailer/lib/addressparser'
import { withMailboxLock } from '#main/connections/withMailboxLock.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { organizationOf } from '#main/foundation/addresses/organization.ts'
import { settings } from '#main/foundation/settings.ts'
import { parseHeadersBuffer } from '#main/mime/content/headerValues.ts'
import { readAuthResultsHeader } from './AuthResultsGrammar.ts'
import { type FieldPlace, placeOf } from './fieldPlace.ts'
import { domainOfAuthValue } from './shared/alignment.ts'

// Anybody can put an Authentication-Results field into a mail, under any name. It says something only where the user's
// own server wrote it, and a server that writes none leaves the sender's on top. Three things show whose it is that no
// stranger can make: the provider is known to mark every mail, the field stands above the line by which the server
// received the mail, or the mails of many days all carry it.

/** "against": only a DMARC failure counts, since no forger would write one. */
export type Trust = 'full' | 'against' | 'none'

/** Who claims to have written a field, and where it stands. */
export interface FieldWriter extends FieldPlace {
  authServId: string
}

/** Their IMAP servers, and how the fields name them. Exchange Online leaves the name out. */
const MARK_EVERY_MAIL = new Map([
  ['gmail.com', 'google.com'],
  ['googlemail.com', 'google.com'],
  ['me.com', 'icloud.com'],
  ['icloud.com', 'icloud.com'],
  ['yahoo.com', 'yahoo.com'],
  ['aol.com', 'yahoo.com'],
  ['fastmail.com', 'messagingengine.com'],
  ['office365.com', ''],
  ['outlook.com', ''],
])

const VALID_FOR_MS = 86_400_000
const NEWEST_MAILS = 1000
const SAMPLED_DAYS = 30
/** However many mails somebody sends at once, they count little. */
const MAILS_OF_A_DAY = 2
const MIN_DAYS = 5
/** Some mail takes another way, such as what the server itself writes. */
const MIN_SHARE = 0.9
const KEY = 'markingServers'
/** Read for every mail that arrives. */
const ACCOUNTS = `
  SELECT id, email_address AS address, account_type IS 'local' AS isLocal, ifnull((
    SELECT incoming_server FROM mail_account_credentials WHERE mail_account_id = account.id ORDER BY id DESC LIMIT 1
  ), '') AS imapServer
  FROM mail_accounts AS account`

interface Account {
  id: number
  address: string | null
  isLocal: number
  imapServer: string
}

interface Learned {
  imapServer: string
  /** As `markOf` gives it; null where nobody marks every mail. */
  mark: string | null
  learnedAt: number
}

const organizationOfName = (name: string) => name && organizationOf(domainOfAuthValue(name))
const readAccounts = () => prepared<Account>(db, ACCOUNTS).all()
const markOf = ({ authServId, isOnTop }: FieldWriter) =>
  `${isOnTop ? 'on top' : 'below'} ${organizationOfName(authServId)}`

function learnedOf({ id, imapServer }: Account): Learned | undefined {
  const known = settings().get(`${KEY}.${id}`) as Learned | undefined
  return known?.imapServer === imapServer ? known : undefined
}

const organizationsOf = ({ address, imapServer }: Account) =>
  [address, imapServer].map(host => organizationOf(domainOfAuthValue(host))).filter(Boolean)

/** Looks once a day how the mails of the inbox are marked. */
export async function learnOwnServer(accountId: number, client: ImapFlow): Promise<void> {
  const account = readAccounts().find(({ id }) => id === accountId)
  if (!account) return
  const learnedAt = learnedOf(account)?.learnedAt ?? 0
  if (Math.abs(Date.now() - learnedAt) < VALID_FOR_MS) return
  const marks = await withMailboxLock(client, 'INBOX', () => sampleMarks(client, organizationsOf(account)))
  const learned: Learned = { imapServer: account.imapServer, mark: commonMark(marks), learnedAt: Date.now() }
  settings().set(`${KEY}.${accountId}`, learned)
}

interface SampledMail {
  day: string
  mark: string | null
}

async function sampleMarks(client: ImapFlow, own: readonly string[]): Promise<SampledMail[]> {
  const exists = client.mailbox ? client.mailbox.exists : 0
  if (exists === 0) return []
  const dayOf = new Map<number, string>()
  const newest = client.fetch(`${Math.max(1, exists - NEWEST_MAILS + 1)}:*`, {
    uid: true,
    internalDate: true,
  })
  for await (const { uid, internalDate } of newest)
    dayOf.set(uid, new Date(internalDate ?? 0).toISOString().slice(0, 10))

  const days = [...Map.groupBy(dayOf.keys(), uid => dayOf.get(uid)!)].sort(([a], [b]) => b.localeCompare(a))
  const uids = days.slice(0, SAMPLED_DAYS).flatMap(([, ofDay]) => someOf(ofDay))
  const marks: SampledMail[] = []
  const sampled = client.fetch(
    uids.join(','),
    { uid: true, headers: ['from', 'received', 'authentication-results'] },
    { uid: true },
  )
  for await (const { uid, headers } of sampled) {
    const fields = parseHeadersBuffer(headers)
    const [sender] = addressparser(fields.find(({ key }) => /^from$/i.test(key))?.value ?? '', {
      flatten: true,
    })
    // Between its own users, a server often checks nothing.
    if (own.includes(organizationOf(domainOfAuthValue(sender?.address)))) continue
    const index = fields.findIndex(({ key }) => /^authentication-results$/i.test(key))
    const writer = index >= 0 && {
      authServId: readAuthResultsHeader(fields[index]!.value).authServId,
      ...placeOf(fields, index),
    }
    // Below the Received line of another server stands what a forwarder wrote.
    const isOfServer = writer && (writer.isOnTop || isNamedAfter(writer, own))
    marks.push({ day: dayOf.get(uid)!, mark: isOfServer ? markOf(writer) : null })
  }
  return marks
}

/** By chance, so that nobody can send at the right time. */
function someOf(uids: number[]): number[] {
  const left = [...uids]
  return Array.from(
    { length: Math.min(MAILS_OF_A_DAY, uids.length) },
    () => left.splice(Math.floor(Math.random() * left.length), 1)[0]!,
  )
}

function commonMark(mails: SampledMail[]): string | null {
  const [mark, marked] = [...Map.groupBy(mails, mail => mail.mark)].find(
    ([, { length }]) => length >= mails.length * MIN_SHARE,
  ) ?? [null, []]
  return new Set(marked.map(({ day }) => day)).size < MIN_DAYS ? null : mark
}

/** Whether it bears the name of the server beside it, or one of those. */
function isNamedAfter({ authServId, server }: FieldWriter, own: readonly string[]): boolean {
  const named = organizationOfName(authServId)
  return named !== '' && (named === organizationOfName(server) || own.includes(named))
}

/** How far the account believes a field. */
export function trustIn(accountId: number, writer: FieldWriter): Trust {
  const accounts = readAccounts()
  const account = accounts.find(({ id }) => id === accountId)
  if (!account) return 'none'
  if (!account.isLocal) return trustOf(account, writer)
  // Mail of Local Folders came through one of the user's accounts. The server beside the field may be made up there.
  const trusts = accounts
    .filter(({ isLocal }) => !isLocal)
    .map(own => trustOf(own, { ...writer, server: '' }))
  return (['full', 'against'] as const).find(trust => trusts.includes(trust)) ?? 'none'
}

function trustOf(account: Account, writer: FieldWriter): Trust {
  const own = organizationsOf(account)
  const named = organizationOfName(writer.authServId)
  const isProven =
    MARK_EVERY_MAIL.get(organizationOf(domainOfAuthValue(account.imapServer))) === named ||
    learnedOf(account)?.mark === markOf(writer) ||
    (writer.isOnTop && isNamedAfter(writer, own))
  if (isProven) return 'full'
  return own.includes(named) ? 'against' : 'none'
}
