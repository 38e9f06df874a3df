// Airmail keeps keyed archives in the columns of its databases.
import { join } from 'node:path'
import type { ParsedAccount, ParsedSignature, ProfileReader, ServerSecurity } from '../../importModel.ts'
import { fallbackSignatureName } from '../../SignatureText.ts'
import { askingForMissingServers } from '../accountParts.ts'
import { allRows, readDatabase, requireDatabase } from '../formats/foreignDatabase.ts'
import { readKeyedArchive } from '../formats/plist/BinaryPlist.ts'
import { securityOfPort, signInAt } from '../providers.ts'
import { emptyScan, scanStep } from '../scanSteps.ts'
import {
  type Dictionary,
  dictionaries,
  dictionary,
  furtherAddresses,
  isAddress,
  isDictionary,
  isSet,
  port,
  text,
  uniqueByAddress,
  verbatim,
  withName,
} from '../values.ts'
import { type AirmailAccountLookup, parseRules } from './AirmailRules.ts'

const GENERAL_DIR = 'General'
const AIRMAIL_TLS_STARTTLS = 1
const AIRMAIL_TLS_SSL = 2

/**
 * One row with its archives decoded. The mail column may be empty while the provider holds the
 * address, so code that needs the account's address should go through identityOf.
 */
interface AccountRow {
  idx: unknown
  mail: string
  order: number
  pathDelimiter: unknown
  /** Also holds the encrypted passwords, so it must never be handed on as a whole. */
  provider?: Dictionary
  aliases: Dictionary[]
  signatures: Dictionary[]
}

export const airmailParser: ProfileReader = {
  async parseProfile(profilePath) {
    const result = emptyScan()
    const general = join(profilePath, GENERAL_DIR)
    // Filled by the accounts step and used by the two steps after it, so the accounts must come
    // first. If reading fails, the list stays empty: there are then no signatures, and rules are
    // still read but find no account.
    let rows: AccountRow[] = []
    scanStep(result, 'accounts', () => {
      rows = readAccountRows(join(general, 'Accounts.db'))
      return uniqueByAddress(rows.flatMap(row => airmailAccount(row) ?? []))
    })
    scanStep(result, 'signatures', () => readAirmailSignatures(rows))
    scanStep(result, 'rules', () =>
      parseRules(join(general, 'Local', 'Local.db'), airmailAccountLookup(rows), result.warnings),
    )
    return result
  },
}

/** In Airmail's order of its accounts. */
function readAccountRows(path: string): AccountRow[] {
  // A missing accounts file has to fail here so that the step reports it, whereas a missing rules
  // file just means that there are no rules.
  requireDatabase('Airmail', path)
  const query = 'SELECT idx, mail, aliases, signatures, infox FROM Accounts ORDER BY idx'
  return readDatabase(path, db => allRows(db, query))
    .map(({ idx, mail, aliases, signatures, infox }) => {
      // An archive that gives no dictionary counts as an empty one, so the row survives without a
      // provider and keeps its signatures. A missing order becomes Number.MAX_VALUE and not
      // Infinity, because the sort subtracts the orders and Infinity minus Infinity is NaN. Rows
      // with equal orders stay sorted by idx.
      const { order, pathDelimiter, provider } = dictionary(readKeyedArchive(infox))
      return {
        idx,
        mail: text(mail),
        order: typeof order === 'number' ? order : Number.MAX_VALUE,
        pathDelimiter,
        provider: isDictionary(provider) ? provider : undefined,
        aliases: dictionaries(readKeyedArchive(aliases)),
        signatures: dictionaries(readKeyedArchive(signatures)),
      }
    })
    .sort((a, b) => a.order - b.order)
}

/** The address, login and incoming host; the address is empty for a row without a provider. */
function identityOf({ provider, mail }: AccountRow) {
  const email = provider ? text(provider.mail) || mail : ''
  // The login falls back to the address, so an account that writes no rUser signs in with its
  // email.
  return { email, username: text(provider?.rUser) || email, host: text(provider?.rServer) }
}

function airmailAccount(row: AccountRow): ParsedAccount | undefined {
  const { idx, provider } = row
  const { email, username, host } = identityOf(row)
  if (!provider || !isAddress(email)) return undefined
  const kind = text(provider.name)
  const writtenPort = port(provider.rPort)
  // Either the provider's name or a POP port is enough. A provider called POP3 without a port
  // becomes pop3 on 995, and an unnamed one on port 110 is pop3 as well.
  const isPop = /pop/i.test(kind) || writtenPort === 995 || writtenPort === 110
  const incomingPort = writtenPort ?? (isPop ? 995 : 993)
  const outgoingPort = port(provider.sPort) ?? 587
  const outgoingHost = text(provider.sServer)
  // The list may contain the account's own address, which furtherAddresses takes out at the end.
  const aliases = row.aliases.map(({ mail, name, customSmtp }) => ({
    ...withName(text(mail), text(name)),
    ...(isSet(customSmtp) && { otherOutgoingServer: true }),
  }))
  // The outgoing host may still be empty here, as for an account without sServer, which then has
  // port 587 and the incoming login.
  return askingForMissingServers({
    sourceClient: 'airmail',
    id: `airmail-${idx}`,
    email,
    displayName: text(provider.userName) || email,
    incomingServer: {
      type: isPop ? 'pop3' : 'imap',
      hostname: host,
      port: incomingPort,
      security: airmailSecurity(provider.rTls, incomingPort),
      username,
    },
    outgoingServer: {
      hostname: outgoingHost,
      port: outgoingPort,
      security: airmailSecurity(provider.sTls, outgoingPort),
      username: text(provider.sUser) || username,
    },
    ...signInAt(host, isSet(provider.useOAuth)),
    aliases: furtherAddresses(aliases, email),
  })
}

/** The third setting is "Auto"; Airmail offers no unencrypted connection. */
function airmailSecurity(setting: unknown, serverPort: number): ServerSecurity {
  // An explicit setting goes before the port: 2 on port 143 gives ssl. Any other value, or none,
  // leaves the decision to the port.
  if (setting === AIRMAIL_TLS_STARTTLS) return 'starttls'
  return setting === AIRMAIL_TLS_SSL || serverPort === 995 ? 'ssl' : securityOfPort(serverPort)
}

/** Also those of rows that give no account. */
function readAirmailSignatures(rows: AccountRow[]): ParsedSignature[] {
  const byKey = new Map<string, ParsedSignature>()
  for (const row of rows) {
    for (const { none, deleted, html, guid, mail, name, defaultSign } of row.signatures) {
      // Counts the signatures kept so far, not those looked at, so skipped entries leave no gap in
      // the fallback names.
      const position = byKey.size + 1
      // Without a guid the key joins row and position, such as 2-2, which keeps the ids of
      // different rows apart.
      const key = text(guid) || `${row.idx}-${position}`
      if (isSet(none) || isSet(deleted) || !text(html) || byKey.has(key)) continue
      // The fallback is the mail column. If neither holds an address, the signature is imported
      // without an account.
      const email = text(mail) || row.mail
      byKey.set(key, {
        sourceClient: 'airmail',
        id: `airmail-signature-${key}`,
        name: text(name) || fallbackSignatureName(position),
        contentHtml: text(html),
        ...(isAddress(email) && { associatedAccounts: [{ email, useForNew: isSet(defaultSign) }] }),
      })
    }
  }
  return [...byKey.values()]
}

function airmailAccountLookup(rows: AccountRow[]): AirmailAccountLookup {
  // Worked out once, since the rules ask for an account for each folder action and account clause.
  const accounts = rows.map(row => ({
    ...identityOf(row),
    delimiter: verbatim(row.pathDelimiter) || '/',
  }))
  // The check for an empty email matters because a folder without a mail value asks for an empty
  // address, which would otherwise match the first row without a provider.
  return address => accounts.find(({ email }) => email && email.toLowerCase() === address.toLowerCase())
}
