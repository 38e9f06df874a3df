// Spark keeps JSON in two databases. It has no rules or tags on the computer.
import { join } from 'node:path'
import { parsedJson } from '#main/foundation/rowShaping.ts'
import { isGmailServerHost } from '#main/localCopy/accounts/GmailAccount.ts'
import { isSqliteFile } from '../../detection/fileProbes.ts'
import type {
  ParsedAccount,
  ParsedAlias,
  ParsedServer,
  ParsedSignature,
  ProfileReader,
  ServerSecurity,
} from '../../importModel.ts'
import { fallbackSignatureName } from '../../SignatureText.ts'
import { askingForMissingServers } from '../accountParts.ts'
import { allRows, readDatabase, requireDatabase } from '../formats/foreignDatabase.ts'
import { parseMailbox } from '../formats/MailboxText.ts'
import { APP_PASSWORD_SIGN_IN, type SignIn, securityOfPort, signInAt } from '../providers.ts'
import { emptyScan, scanStep } from '../scanSteps.ts'
import {
  type Dictionary,
  dictionary,
  firstText,
  fromJson,
  furtherAddresses,
  isAddress,
  port,
  scalar,
  text,
  uniqueByAddress,
  withName,
} from '../values.ts'

const SPARK_ACCOUNT_GMAIL = 0
const SPARK_ACCOUNT_ICLOUD = 1
const SPARK_ACCOUNT_IMAP = 5
const SIGNATURES_GROUP = 'SignaturesSettingsItemsGroup'

/** The type is a set of bits; with several of them set, the port decides. */
const SECURITY_OF_CONNECTION_TYPE = new Map<unknown, ServerSecurity>([
  [1, 'none'],
  [2, 'starttls'],
  [4, 'ssl'],
])

export const sparkParser: ProfileReader = {
  async parseProfile(profilePath) {
    const result = emptyScan()
    scanStep(result, 'accounts', () => parseAccounts(join(profilePath, 'messages.sqlite')))
    scanStep(result, 'signatures', () => parseSignatures(join(profilePath, 'settings.sqlite')))
    return result
  },
}

const jsonObject = (column: unknown) => dictionary(parsedJson(String(column)))

function parseAccounts(path: string): ParsedAccount[] {
  requireDatabase('Spark', path)
  const query = 'SELECT pk, accountType, ownerFullName, additionalInfo FROM accounts ORDER BY orderNumber, pk'
  const rows = readDatabase(path, db => allRows(db, query))
  return uniqueByAddress(rows.flatMap(row => sparkAccount(row) ?? []))
}

/** Teams and calendar-only accounts have rows too. No row holds a login, so the address stands in for it. */
function sparkAccount({
  pk,
  accountType,
  ownerFullName,
  additionalInfo,
}: Dictionary): ParsedAccount | undefined {
  const info = jsonObject(additionalInfo)
  const email = text(info.accountAddress)
  if (!isAddress(email) || info.emailEnabled === false) return undefined
  const incoming = sparkServer(text(info.mailServer), info.mailServerConnectionType, 993)
  const outgoing = sparkServer(text(info.smtpServer), info.smtpServerConnectionType, 587)
  return askingForMissingServers({
    sourceClient: 'spark',
    id: `spark-${pk}`,
    email,
    displayName: text(ownerFullName) || email,
    incomingServer: { type: 'imap', ...incoming, username: email },
    outgoingServer: { ...outgoing, username: email },
    ...sparkSignIn(accountType, incoming.hostname),
    aliases: furtherAddresses(aliasEntries(info.emailAliases).map(sparkAlias), email),
  })
}

/** From "host:port", an IPv6 address in square brackets. */
function sparkServer(
  written: string,
  connectionType: unknown,
  usualPort: number,
): Omit<ParsedServer, 'username'> {
  const [, host = written, digits] = /^(.*):(\d{1,5})$/s.exec(written) ?? []
  const hostname = host.replace(/^\[(.*)\]$/s, '$1').trim()
  const serverPort = (hostname && port(digits)) || usualPort
  const security = SECURITY_OF_CONNECTION_TYPE.get(connectionType) ?? securityOfPort(serverPort)
  return { hostname, port: serverPort, security }
}

function sparkSignIn(accountType: unknown, host: string): SignIn {
  if (accountType === SPARK_ACCOUNT_GMAIL) return { isOAuth: true, oauthProvider: 'google' }
  if (accountType === SPARK_ACCOUNT_ICLOUD && !isGmailServerHost(host)) return APP_PASSWORD_SIGN_IN
  return signInAt(host, accountType !== SPARK_ACCOUNT_IMAP)
}

/** The form varies: a list, a list as JSON text, or a text with separators. */
function aliasEntries(value: unknown): unknown[] {
  const parsed = fromJson(value)
  return Array.isArray(parsed) ? parsed : text(value).split(/[,;\r\n]+/)
}

function sparkAlias(entry: unknown): ParsedAlias {
  const fields = dictionary(typeof entry === 'string' ? parseMailbox(entry) : entry)
  return withName(
    firstText(fields, 'email', 'address', 'emailAddress'),
    firstText(fields, 'name', 'displayName', 'fullName'),
  )
}

/** A signature has neither a name nor an account; they are numbered by age. */
function parseSignatures(path: string): ParsedSignature[] {
  if (!isSqliteFile(path)) return []
  const query = 'SELECT itemKey, itemValue FROM settings WHERE itemGroup = ? ORDER BY pk'
  return readDatabase(path, db => db.prepare<[string], Dictionary>(query).all(SIGNATURES_GROUP))
    .flatMap(({ itemKey, itemValue }) => {
      const { htmlContent, deleted, identifier, creationDate } = jsonObject(itemValue)
      const key = text(identifier) || scalar(itemKey)
      const contentHtml = text(htmlContent)
      return deleted !== true && key && contentHtml
        ? { key, contentHtml, created: Number(creationDate) || 0 }
        : []
    })
    .sort((a, b) => a.created - b.created || Number(a.key > b.key) - Number(a.key < b.key))
    .map(({ key, contentHtml }, index) => ({
      sourceClient: 'spark',
      id: `spark-signature-${key}`,
      name: fallbackSignatureName(index + 1),
      contentHtml,
    }))
}
