// Mailbird for Windows: a folder for each account, JSON settings and signature files.
import { extname, join, parse } from 'node:path'
import { isDirectory, namesIn } from '../../detection/fileProbes.ts'
import type { ParsedAccount, ParsedSignature } from '../../importModel.ts'
import { fallbackSignatureName, plainTextSignatureToHtml } from '../../SignatureText.ts'
import { asIdPart, askingForMissingServers } from '../accountParts.ts'
import { MAX_SIGNATURE_BYTES, orWarning, readFileInside, readJson } from '../profileFiles.ts'
import { providerOfHost } from '../providers.ts'
import {
  type Dictionary,
  dictionaries,
  dictionary,
  firstOf,
  firstText,
  isDictionary,
  list,
  port,
  uniqueBy,
  verbatim,
} from '../values.ts'

/**
 * Only folders named like an address count as accounts, which passes over others in the store,
 * such as "Cache".
 */
const ACCOUNT_FOLDER = /^[\w.%+-]+@[a-z\d.-]+\.[a-z]{2,}$/i
/**
 * In order of preference: the first that holds a JSON object is used alone, without merging in the
 * others.
 */
const ACCOUNT_FILES = ['account.json', 'settings.json', 'config.json']
const SETTINGS_FILES = ['settings.json', 'config.json']
const ACCOUNT_LISTS = [...SETTINGS_FILES, 'accounts.json', 'Store/settings.json']
const SIGNATURE_FOLDERS = ['Signatures', 'Store/Signatures', 'signatures']

/**
 * A file that cannot be read as JSON adds a warning under its relative name and does not stop the
 * scan.
 */
const jsonAt = (profilePath: string, file: string, warnings: string[]) =>
  orWarning(warnings, file, () => readJson(join(profilePath, file)))

export function parseAccounts(profilePath: string, warnings: string[]): ParsedAccount[] {
  const store = join(profilePath, 'Store')
  // Without this folder the whole accounts step fails, and the lists outside it are not read
  // either.
  if (!isDirectory(store)) throw new Error(`Store directory not found at ${store}`)
  const ofFolders = namesIn(store)
    .filter(name => ACCOUNT_FOLDER.test(name) && isDirectory(join(store, name)))
    .flatMap(name => {
      // The iterator's map is lazy, so find() stops the reading at the first usable file. With an
      // array all three would be read, and a broken later file would add a needless warning.
      const configs = ACCOUNT_FILES.values().map(file =>
        jsonAt(profilePath, `Store/${name}/${file}`, warnings),
      )
      // A folder without usable settings still becomes an account, with its name as the address.
      return createAccountFromConfig(configs.find(isDictionary) ?? {}, name) ?? []
    })
  const ofLists = ACCOUNT_LISTS.map(file => dictionary(jsonAt(profilePath, file, warnings)))
    .flatMap(settings =>
      dictionaries(firstOf(settings, 'accounts', 'Accounts', 'emailAccounts', 'EmailAccounts')),
    )
    .flatMap(config => createAccountFromConfig(config) ?? [])
  return withDistinctIds(uniqueBy([...ofFolders, ...ofLists], ({ email }) => email))
}

function createAccountFromConfig(config: Dictionary, fallbackEmail = ''): ParsedAccount | undefined {
  // Entries of a settings list have no folder name to fall back on, so one without an address is
  // dropped.
  const email =
    firstText(config, 'email', 'Email', 'emailAddress', 'EmailAddress', 'address') || fallbackEmail
  if (!email) return undefined
  // On when a key says so or when none of the keys is present. "imapSsl": false is present and
  // therefore off.
  const isOnByDefault = (...keys: string[]) =>
    firstOf(config, ...keys) || keys.every(key => config[key] === undefined)
  const hostname = firstText(config, 'imapHost', 'ImapHost', 'imapServer', 'incomingServer')
  const isOAuth = Boolean(firstOf(config, 'useOAuth', 'UseOAuth', 'oauth'))
  // The provider is judged by the incoming host alone, and is left out when the host belongs to
  // none that is known.
  const oauthProvider = isOAuth && providerOfHost(hostname)
  // Applies only when no key asks for SSL on the outgoing server. With smtpSsl set the result is
  // "ssl", whatever is said about STARTTLS.
  const withoutSsl = isOnByDefault('smtpStartTls', 'SmtpStartTls') ? 'starttls' : 'none'
  return askingForMissingServers({
    sourceClient: 'mailbird',
    id: `mailbird-${asIdPart(email)}`,
    email,
    displayName: firstText(config, 'displayName', 'DisplayName', 'name', 'Name') || email,
    incomingServer: {
      type: 'imap',
      hostname,
      port: port(firstOf(config, 'imapPort', 'ImapPort')) ?? 993,
      security: isOnByDefault('imapSsl', 'ImapSsl', 'imapUseSsl') ? 'ssl' : 'none',
      username: firstText(config, 'imapUsername', 'ImapUsername', 'username') || email,
    },
    outgoingServer: {
      hostname: firstText(config, 'smtpHost', 'SmtpHost', 'smtpServer', 'outgoingServer'),
      port: port(firstOf(config, 'smtpPort', 'SmtpPort')) ?? 587,
      security: firstOf(config, 'smtpSsl', 'SmtpSsl', 'smtpUseSsl') ? 'ssl' : withoutSsl,
      username: firstText(config, 'smtpUsername', 'SmtpUsername', 'username') || email,
    },
    isOAuth,
    ...(oauthProvider && { oauthProvider }),
  })
}

/**
 * Files come before settings, so on equal ids a file keeps the plain id. Items count as the same
 * only if id and content both match; equal ids with different content are both kept and numbered.
 */
export function parseSignatures(profilePath: string, warnings: string[]): ParsedSignature[] {
  // Each file is read under its own warning, so one that fails costs only itself.
  const ofFiles = SIGNATURE_FOLDERS.flatMap(folder =>
    namesIn(join(profilePath, folder))
      .filter(name => /\.(html?|txt)$/i.test(name))
      .flatMap(name => orWarning(warnings, name, () => signatureOfFile(profilePath, folder, name)) ?? []),
  )
  const ofSettings = SETTINGS_FILES.flatMap(file =>
    parseSignaturesFromSettings(dictionary(jsonAt(profilePath, file, warnings))),
  )
  // Where the file system ignores case, two of the folders are the same.
  return withDistinctIds(
    uniqueBy([...ofFiles, ...ofSettings], ({ id, contentHtml }) => `${id}\n${contentHtml}`),
  )
}

function signatureOfFile(profilePath: string, folder: string, name: string): ParsedSignature | undefined {
  // Reading goes through the profile's root, so that a link leading out of it is refused, and has
  // a size limit.
  const content = readFileInside(profilePath, join(profilePath, folder, name), MAX_SIGNATURE_BYTES).toString()
  if (!content.trim()) return undefined
  const contentHtml = extname(name).toLowerCase() === '.txt' ? plainTextSignatureToHtml(content) : content
  return {
    sourceClient: 'mailbird',
    id: `mailbird-sig-${asIdPart(name)}`,
    name: parse(name).name,
    contentHtml,
  }
}

/**
 * The index is the place in the list, counted before empty signatures are dropped. It starts at 0
 * in every settings file, so ids from two files can collide and rely on withDistinctIds.
 */
function parseSignaturesFromSettings(settings: Dictionary): ParsedSignature[] {
  return list(firstOf(settings, 'signatures', 'Signatures'))
    .map(dictionary)
    .flatMap((element, index) => {
      const contentHtml = verbatim(firstOf(element, 'content', 'Content', 'html', 'Html'))
      const name = firstText(element, 'name', 'Name') || fallbackSignatureName(index + 1)
      return contentHtml
        ? { sourceClient: 'mailbird', id: `mailbird-sig-settings-${index}`, name, contentHtml }
        : []
    })
}

/** The import picks by id, so choosing one of two items with the same id would bring in both. */
function withDistinctIds<Item extends { id: string }>(items: Item[]): Item[] {
  const seen = new Map<string, number>()
  return items.map(item => {
    const count = (seen.get(item.id) ?? 0) + 1
    seen.set(item.id, count)
    return count > 1 ? { ...item, id: `${item.id}_${count}` } : item
  })
}
