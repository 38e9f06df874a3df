/*
 * Reads a Mailspring profile in three steps: accounts, then signatures, then rules. Accounts and
 * signatures come from config.json, which the first step loads and the second reuses. Rules come
 * from the local storage and need the accounts already in the result, as well as folder paths from
 * edgehill.db. The steps therefore have to keep their order. MailspringRules.ts translates the
 * rules; the functions here supply its lookups.
 */
import { join } from 'node:path'
import { orElse } from '../../detection/fileProbes.ts'
import type {
  OAuthProviderName,
  ParsedAccount,
  ParsedAlias,
  ParsedRule,
  ParsedServer,
  ParsedSignature,
  ProfileReader,
  ServerSecurity,
} from '../../importModel.ts'
import { asIdPart, askingForMissingServers, ruleAccountRef, signsEverything } from '../accountParts.ts'
import { readDatabase } from '../formats/foreignDatabase.ts'
import { readLocalStorageItem } from '../formats/leveldb/ChromiumLocalStorage.ts'
import { parseMailbox } from '../formats/MailboxText.ts'
import { readJson } from '../profileFiles.ts'
import { securityOfPort, signInWith } from '../providers.ts'
import { emptyScan, scanStep } from '../scanSteps.ts'
import {
  type Dictionary,
  dictionaries,
  dictionary,
  firstText,
  furtherAddresses,
  list,
  lookUp,
  port,
  scalar,
  text,
  verbatim,
} from '../values.ts'
import { readMailspringRules } from './MailspringRules.ts'

const MAIN_NAMESPACE = '*'
/**
 * Anchored at both ends, with nothing but tag-free text around the one link, so a body with any
 * further markup is not taken for the stock one.
 */
const MAILSPRING_STOCK_SIGNATURE =
  /^<div><div>[^<>]*<a href="https:\/\/getmailspring\.com\/">Mailspring<\/a>[^<>]*<\/div><\/div>$/
/**
 * Keys are in lower case because mailspringSecurity lowers the stored value before the lookup.
 */
const SECURITIES: Record<string, ServerSecurity> = {
  starttls: 'starttls',
  none: 'none',
  'ssl / tls': 'ssl',
  ssl: 'ssl',
  tls: 'ssl',
}
/**
 * Tried in order against the provider's name, and the first match wins. Without a match signInWith
 * gets undefined.
 */
const PROVIDERS: [OAuthProviderName, RegExp][] = [
  ['google', /gmail|google/i],
  ['microsoft', /outlook|microsoft|office365/i],
  ['icloud', /icloud/i],
]

export const mailspringParser: ProfileReader = {
  async parseProfile(profilePath) {
    const result = emptyScan()
    // Lives outside the steps because two of them use it. If reading fails it stays empty, and the
    // signature step then finds nothing.
    let config: Dictionary = {}
    scanStep(result, 'accounts', () => {
      config = readConfig(join(profilePath, 'config.json'))
      return findAccounts(config).map(extractAccount)
    })
    scanStep(result, 'signatures', () => parseSignatures(dictionary(config[MAIN_NAMESPACE])))
    scanStep(result, 'rules', () => parseRules(profilePath, result.accounts))
    result.warnings.push('Mailspring does not store tags locally - tag import not available.')
    return result
  },
}

function readConfig(path: string): Dictionary {
  const config = readJson(path)
  if (config === undefined) throw new Error(`config.json not found at ${path}`)
  return dictionary(config)
}

/**
 * Entries come with either spelling of the key. findAccounts also uses this as a filter, which
 * drops entries without an address.
 */
const addressOf = (entry: Dictionary) => firstText(entry, 'emailAddress', 'email_address')

/** All of the main namespace, and of the others those whose address is new. */
function findAccounts(config: Dictionary): Dictionary[] {
  const entriesOf = (namespace: unknown) => dictionaries(dictionary(namespace).accounts).filter(addressOf)
  const entries = entriesOf(config[MAIN_NAMESPACE])
  const known = new Set(entries.map(addressOf))
  // This passes over the main namespace again, but its addresses are already known and add
  // nothing. Adding each address to the set also keeps a later namespace from repeating an earlier
  // one.
  for (const entry of Object.values(config).flatMap(entriesOf)) {
    if (!known.has(addressOf(entry))) entries.push(entry)
    known.add(addressOf(entry))
  }
  return entries
}

function extractAccount(entry: Dictionary): ParsedAccount {
  const email = addressOf(entry)
  const settings = dictionary(entry.settings)
  function server(protocol: 'imap' | 'smtp', defaultPort: number): ParsedServer {
    // The port is settled first, default included, because it decides the security when the
    // settings state none.
    const serverPort = port(settings[`${protocol}_port`]) ?? defaultPort
    return {
      hostname: text(settings[`${protocol}_host`]),
      port: serverPort,
      security: mailspringSecurity(settings[`${protocol}_security`], serverPort),
      username: text(settings[`${protocol}_username`]) || email,
    }
  }
  // The id matters beyond this function: parseRules finds a rule's account by it. An entry without
  // one gets an id made from its address, such as 'mailspring-bob-gmail-com'.
  return askingForMissingServers({
    sourceClient: 'mailspring',
    id: scalar(entry.id) || `mailspring-${asIdPart(email)}`,
    email,
    displayName: text(entry.name) || email,
    incomingServer: { type: 'imap', ...server('imap', 993) },
    outgoingServer: server('smtp', 587),
    ...signInWith(PROVIDERS.find(([, names]) => names.test(text(entry.provider)))?.[0]),
    aliases: mailspringAliases(entry.aliases, email),
  })
}

function mailspringSecurity(value: unknown, serverPort: number): ServerSecurity {
  return lookUp(SECURITIES, text(value).toLowerCase()) ?? securityOfPort(serverPort)
}

/**
 * Elements that do not parse as a mailbox are skipped, and the account's own address is not
 * repeated as an alias.
 */
function mailspringAliases(value: unknown, accountEmail: string): ParsedAlias[] {
  const mailboxes = list(value).flatMap(element => parseMailbox(text(element)) ?? [])
  return furtherAddresses(mailboxes, accountEmail)
}

function parseSignatures({ signatures, defaultSignatures }: Dictionary): ParsedSignature[] {
  // Turns the map from address to signature id round, so that each id leads to its addresses: two
  // addresses with 'own' become one group of two. The group of null ids is never asked for, since
  // the ids below are strings.
  const defaults = Map.groupBy(Object.entries(dictionary(defaultSignatures)), ([, id]) => id)
  return Object.entries(dictionary(signatures)).flatMap(([id, entry]) => {
    const { title, body } = dictionary(entry)
    // Emptiness and the stock pattern are judged on text(), but the content is passed on verbatim,
    // trailing space included.
    if (!text(body) || MAILSPRING_STOCK_SIGNATURE.test(text(body))) return []
    const associatedAccounts = defaults.get(id)?.map(([email]) => signsEverything(email))
    return {
      sourceClient: 'mailspring',
      id: `mailspring-sig-${id}`,
      name: text(title) || id,
      contentHtml: verbatim(body),
      ...(associatedAccounts && { associatedAccounts }),
    }
  })
}

function parseRules(profilePath: string, accounts: ParsedAccount[]): ParsedRule[] {
  const json = readLocalStorageItem(profilePath, 'MailRules-V2')
  if (!json) return []
  // A database that cannot be read leaves this map empty instead of failing the step. The rules
  // then fall back to the folder names stored with their actions.
  const paths = new Map(orElse(() => categoryPaths(profilePath), []))
  return readMailspringRules(json, {
    account: id => ruleAccountRef(accounts.find(account => account.id === id)),
    categoryPath: id => paths.get(id),
  })
}

/** The id and the path on the server of every folder and label. */
function categoryPaths(profilePath: string): [string, string][] {
  return readDatabase(join(profilePath, 'edgehill.db'), db =>
    ['Folder', 'Label'].flatMap(table => {
      // A table name cannot be a bound parameter, hence the fixed list above. Each table is
      // queried on its own, so one that is absent costs the other nothing. raw() returns rows as
      // [id, path] pairs, the form that the Map in parseRules takes.
      const query = `SELECT id, path FROM ${table} WHERE id <> '' AND typeof(path) = 'text' AND path <> ''`
      return orElse(() => db.prepare<[], [string, string]>(query).raw().all(), [])
    }),
  )
}
