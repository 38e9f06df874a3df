// Geary has a folder with a geary.ini for each account, and neither filters nor tags.
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { namesIn } from '../../../detection/fileProbes.ts'
import type { ParsedAccount, ParsedSignature, ProfileReader, ServerSecurity } from '../../../importModel.ts'
import { firstOutside, signatureContent } from '../../../SignatureText.ts'
import { askingForMissingServers, outgoingServerAt, usualPort } from '../../accountParts.ts'
import {
  type KeyFile,
  keyFileBoolean,
  keyFileList,
  keyFileString,
  keyFileValue,
  readKeyFile,
} from '../../formats/KeyFile.ts'
import { parseMailbox } from '../../formats/MailboxText.ts'
import { orWarning } from '../../profileFiles.ts'
import { PROVIDER_SERVERS, signInWith } from '../../providers.ts'
import { emptyScan } from '../../scanSteps.ts'
import { lookUp, port, uniqueByAddress } from '../../values.ts'
import { numberedNames } from '../numberedNames.ts'
import { type GoaAccount, readGoaAccountsFrom } from './GnomeOnlineAccounts.ts'

const GOA_PREFIX = 'goa_'
const SECURITIES: Record<string, ServerSecurity> = { none: 'none', 'start-tls': 'starttls', transport: 'ssl' }
const PROVIDERS = {
  gmail: { ...PROVIDER_SERVERS.google, signIn: { requiresPassword: true, gmailAppPassword: true } },
  outlook: { ...PROVIDER_SERVERS.microsoft, signIn: signInWith('microsoft') },
}
/** Unlike an address in angle brackets, a tag has a name that ends at white space, "/" or ">". */
const HTML_TAG = /<\/?[a-z][a-z\d:-]*(?:[\s/][^<>]*)?>/i

/**
 * A folder without a usable file or account is skipped, and the loop goes on. The signature comes
 * after its account, since it takes over the account's id and addresses.
 */
export const gearyParser: ProfileReader = {
  async parseProfile(profilePath) {
    const result = emptyScan()
    // For a sandboxed Geary the parent folder belongs to the sandbox and may have no goa-1.0, so
    // the user's own .config comes second. For a profile in ~/.config both entries are the same
    // folder.
    const goaAccounts = readGoaAccountsFrom([dirname(profilePath), join(homedir(), '.config')])
    for (const folder of gearyAccountDirectories(profilePath)) {
      const file = orWarning(result.warnings, `${folder}/geary.ini`, () =>
        readKeyFile(join(profilePath, folder, 'geary.ini')),
      )
      const account =
        file && readGearyAccount(file, `geary-${folder}`, goaAccounts.get(gearyGoaId(file, folder)))
      if (!account) continue
      result.accounts.push(account)
      const signature = readGearySignature(profilePath, file, account)
      if (signature) result.signatures.push(signature)
    }
    return result
  },
}

/**
 * Geary's own accounts come first, in the order of their numbers, so account_2 precedes
 * account_10. Those of the desktop follow, sorted by name, which keeps the result independent of
 * the order in which the directory is listed.
 */
function gearyAccountDirectories(profilePath: string): string[] {
  const names = namesIn(profilePath)
  const own = numberedNames(names, /^account_(\d+)$/).map(({ name }) => name)
  return [...own, ...names.filter(name => name.startsWith(GOA_PREFIX)).sort()]
}

/**
 * The goa_id in the file wins over the folder name. An account of Geary's own gets an empty id,
 * which finds nothing, because readGoaAccountsFrom stores ids of at least one character.
 */
function gearyGoaId(file: KeyFile, folder: string): string {
  return (
    keyFileValue(file, 'Metadata', 'goa_id') ||
    (folder.startsWith(GOA_PREFIX) ? folder.slice(GOA_PREFIX.length) : '')
  )
}

function readGearyAccount(
  file: KeyFile,
  id: string,
  goaAccount: GoaAccount | undefined,
): ParsedAccount | undefined {
  if (keyFileValue(file, 'Metadata', 'status').toLowerCase() === 'removed' || !file.has('Account'))
    return undefined
  const mailboxes = keyFileList(file.get('Account')?.get('sender_mailboxes')).flatMap(
    entry => parseMailbox(entry) ?? [],
  )
  // Duplicates go before the split, so the sender cannot turn up again among its own aliases: ada,
  // ADA and al at one domain give the sender ada and the alias al.
  const [sender, ...aliases] = uniqueByAddress(mailboxes)
  const email = sender?.email ?? goaAccount?.email ?? keyFileValue(file, 'Incoming', 'login')
  // The incoming login can be a bare user name such as "ada". If it is the last source left, there
  // is no address and the account is dropped.
  if (!email.includes('@')) return undefined
  // The spread comes first so that the address and name chosen here replace those of the desktop's
  // account, whose servers are kept. The name is chosen with || because an empty one must give way
  // too.
  return askingForMissingServers({
    ...(goaAccount ?? ownServers(file, email)),
    sourceClient: 'geary',
    id,
    email,
    displayName:
      sender?.displayName || goaAccount?.displayName || keyFileValue(file, 'Account', 'label') || email,
    ...(aliases.length > 0 && { aliases }),
  })
}

/**
 * Used when no desktop account was found. A known service provider supplies both servers whole, so
 * host, port and security in the file are then ignored; the logins are still read from it.
 */
function ownServers(file: KeyFile, email: string) {
  function server(group: string, protocol: 'imap' | 'smtp', usualSecurity: ServerSecurity) {
    const security =
      lookUp(SECURITIES, keyFileValue(file, group, 'transport_security').toLowerCase()) ?? usualSecurity
    return {
      hostname: keyFileValue(file, group, 'host'),
      port: port(keyFileValue(file, group, 'port')) ?? usualPort(protocol, security),
      security,
    }
  }
  const provider = lookUp(PROVIDERS, keyFileValue(file, 'Account', 'service_provider').toLowerCase())
  const username = keyFileValue(file, 'Incoming', 'login') || email
  const credentials = keyFileValue(file, 'Outgoing', 'credentials').toLowerCase()
  // The outgoing login counts only with custom credentials. Otherwise, or when it is empty, the
  // incoming user name is used; "none" below leaves the server without one.
  const smtpLogin = (credentials === 'custom' && keyFileValue(file, 'Outgoing', 'login')) || username
  return {
    incomingServer: {
      type: 'imap' as const,
      ...(provider?.imap ?? server('Incoming', 'imap', 'ssl')),
      username,
    },
    outgoingServer: outgoingServerAt(
      provider?.smtp ?? server('Outgoing', 'smtp', 'starttls'),
      credentials === 'none' ? undefined : smtpLogin,
    ),
    ...provider?.signIn,
  }
}

/**
 * One signature serves the sender and the aliases, with the same use_signature setting for new
 * mail. An empty text gives no signature.
 */
function readGearySignature(
  profilePath: string,
  file: KeyFile,
  account: ParsedAccount,
): ParsedSignature | undefined {
  const content = keyFileString(file.get('Account')?.get('signature'))
  const { contentHtml, pictures } = signatureContent(content, HTML_TAG.test(content))
  if (!contentHtml) return undefined
  const useForNew = keyFileBoolean(keyFileValue(file, 'Account', 'use_signature'))
  return {
    sourceClient: 'geary',
    id: `geary-signature-${account.id}`,
    name: keyFileValue(file, 'Account', 'label') || account.email,
    contentHtml,
    ...firstOutside(profilePath, pictures),
    associatedAccounts: [account, ...(account.aliases ?? [])].map(({ email }) => ({ email, useForNew })),
  }
}
