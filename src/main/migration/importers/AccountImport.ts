/*
 * Turns accounts read from another program's profile into accounts here, and later adds their
 * aliases. `importAccount` validates the account, fills in details and saves it, and puts failures
 * into its result instead of throwing. `importAliases` works on that result in a second pass,
 * because it asks the database which addresses are accounts by then. Both gather texts and
 * translatable notes in `ImportNotes`, whose two lists go into the result side by side.
 */
import {
  accountIdsForAddress,
  findSetupMatch,
  normalizeAccountAddress,
  secondAccountLabel,
} from '#main/accounts/AccountSetupMatch.ts'
import { createOrUpdateWith } from '#main/accounts/saveCredentials.ts'
import { passwordFor } from '#main/accounts/shared/mailProviders.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { errorMessage } from '#main/foundation/failures.ts'
import { maskName } from '#main/foundation/log/logRedaction.ts'
import type { MailAccountCredentials } from '#main/foundation/records/MailAccountCredentials.ts'
import { getStoredCredentialsForMailAccount } from '#main/localCopy/accounts/MailAccountCredentialsDAO.ts'
import { createOrUpdate as saveAccount } from '#main/localCopy/accounts/MailAccountDAO.ts'
import { wereFoldersListed } from '#main/localCopy/folders/MailboxDAO.ts'
import type { ParsedAccount, ParsedAlias, ParsedServer } from '../importModel.ts'
import type { AccountImportResult, MigrationOptions } from '../importResults.ts'
import { fillMissingDetails, providerOf, validateAccount } from '../mapping/AccountMapper.ts'
import { ImportNotes } from '../mapping/ImportNotes.ts'
import { PROVIDER_SERVERS, providerOfHost } from '../readers/providers.ts'

/**
 * Wants a dot in the domain, so `user@localhost` is refused, as is anything with spaces or angle
 * brackets.
 */
const ADDRESS_FORM = /^[^\s@<>]+@[^\s@<>]+\.[^\s@<>]+$/
/**
 * An aggregate without GROUP BY yields one row even when nothing matches. The first alias of an
 * account so gets order number 0, and one after a highest number of 4 gets 5.
 */
const INSERT_ALIAS = `
  INSERT INTO mail_account_aliases (mail_account_id, email_address, display_name, order_number)
  SELECT @accountId, @address, @name, ifnull(max(order_number) + 1, 0) FROM mail_account_aliases WHERE mail_account_id = @accountId`

/** The columns of one server. */
export function serverCredentials(
  side: 'incoming' | 'outgoing',
  server: ParsedServer,
  password: string,
): Partial<MailAccountCredentials> {
  // The two flags are never both true, and with 'none' both are false.
  return {
    [`${side}_server`]: server.hostname,
    [`${side}_port`]: server.port,
    [`${side}_secure`]: server.security === 'ssl',
    [`${side}_starttls`]: server.security === 'starttls',
    [`${side}_username`]: server.username,
    [`${side}_password`]: passwordFor(server.hostname, password),
  }
}

/** A provider's token opens, and may only be shown to, the provider's own servers. */
function outgoingServerOf(account: ParsedAccount): ParsedServer {
  // An OAuth account whose outgoing host belongs to someone else, such as a Google account sending
  // over a company relay, gets the provider's SMTP server and the incoming username. Accounts
  // without OAuth keep their server as it is.
  const { isOAuth, oauthProvider, incomingServer, outgoingServer } = account
  if (!isOAuth || !oauthProvider || providerOfHost(outgoingServer.hostname) === oauthProvider)
    return outgoingServer
  return { ...PROVIDER_SERVERS[oauthProvider].smtp, username: incomingServer.username }
}

export const isAccountHere = (address: string) => accountIdsForAddress(db, address).length > 0

export function importAccount(sourceAccount: ParsedAccount, options: MigrationOptions): AccountImportResult {
  const isSkipped = options.skipOAuthAccounts && sourceAccount.isOAuth
  // A skipped account is not validated, so its one error is the skip itself. Any error here also
  // keeps the account from being created.
  const errors = isSkipped ? new ImportNotes() : validateAccount(sourceAccount)
  const warnings = new ImportNotes()
  let created: ReturnType<typeof createAccountFromParsed> | undefined
  if (isSkipped) errors.add('account-oauth-skipped', 'OAuth account skipped per user preference')
  else if (errors.length === 0) {
    try {
      created = createAccountFromParsed(fillMissingDetails(sourceAccount), options, warnings)
      if (!created.hasSignIn)
        warnings.add('account-oauth-reauth', 'Account requires re-authentication after import')
    } catch (error) {
      console.error('[Migration] Failed to create account:', error)
      errors.addError(errorMessage(error))
    }
  }
  // When nothing was created, `created` is undefined and `requiresAuthentication` is false. The
  // flag is only for accounts that were saved but cannot sign in yet.
  return {
    success: errors.length === 0,
    sourceAccount,
    createdAccountId: created?.id,
    requiresAuthentication: created?.hasSignIn === false,
    errors: errors.texts,
    errorNotes: errors.notes,
    warnings: warnings.texts,
    warningNotes: warnings.notes,
  }
}

/**
 * The login with which the account has listed its folders. The other program may write it without its domain, which
 * would count as a move to another mailbox.
 */
function provenLogin(accountId: number): string | undefined {
  // Undefined as long as no folders were listed; the caller then takes the username from the
  // profile.
  return wereFoldersListed(accountId)
    ? getStoredCredentialsForMailAccount(accountId)?.incoming_username
    : undefined
}

/** Row, servers and secrets are saved together or not at all. An account that serves the mailbox already is reused. */
function createAccountFromParsed(
  account: ParsedAccount,
  options: MigrationOptions,
  warnings: ImportNotes,
): { id: number; hasSignIn: boolean } {
  const { id, email, incomingServer } = account
  console.info('[Migration] Creating account for:', maskName(email))
  const password = options.accountPasswords?.[id] ?? ''
  const tokens = options.accountOAuthTokens?.[id]
  const { hostname, username } = incomingServer
  const { sameMailbox, sameAddressElsewhere } = findSetupMatch(db, email, hostname, username)
  // An import that brings no way to sign in must not cost a working account its own.
  const hasFailed = options.failedAccountIds?.includes(id)
  // A failed account can still be readable, if only its outgoing server refused. It then counts as
  // having a sign-in, provided that a password or tokens came with it.
  const isReadable = !hasFailed || options.readableAccountIds?.includes(id)
  const hasSignIn = Boolean(isReadable && (password || tokens))
  // Leaves the existing account untouched, even when the new incoming sign-in works and only
  // sending failed. A match without stored credentials has nothing to lose and goes on to be
  // saved.
  if (sameMailbox && (hasFailed || !hasSignIn) && getStoredCredentialsForMailAccount(sameMailbox.id)) {
    if (hasFailed) warnings.add('account-kept-sign-in', 'Account keeps its sign-in, the new one failed')
    return { id: sameMailbox.id, hasSignIn: true }
  }

  // A function, so that the row is first made inside the callback of `createOrUpdateWith`. Made
  // any earlier, it could be left behind without servers if the save fails.
  const newAccount = () =>
    saveAccount({
      name: account.displayName || email.split('@')[0]!,
      email_address: email,
      internal_name: sameAddressElsewhere.length > 0 ? secondAccountLabel(email, email, hostname) : email,
    })
  const incoming = serverCredentials('incoming', incomingServer, password)
  const login = sameMailbox && provenLogin(sameMailbox.id)
  // Replaces the incoming username only; the outgoing one stays as the profile has it.
  if (login) incoming.incoming_username = login
  // A separate SMTP password counts only for accounts without OAuth or tokens. If it is missing or
  // empty, the incoming password serves for sending too.
  const ownOutgoing = !tokens && !account.isOAuth && options.accountSmtpPasswords?.[id]
  const saved = createOrUpdateWith(() => ({
    mail_account_id: (sameMailbox ?? newAccount()).id,
    email_address: email,
    provider: providerOf(account),
    ...incoming,
    ...serverCredentials(
      'outgoing',
      outgoingServerOf(account),
      ownOutgoing || incoming.incoming_password || '',
    ),
    oauth_access_token: tokens?.access_token,
    oauth_refresh_token: tokens?.refresh_token,
    oauth_expiry: tokens?.expires_at,
    oauth_client_id: tokens?.client_id,
  }))
  // Both can be true only if the incoming server worked, so it must be the outgoing one that
  // refused.
  if (hasFailed && hasSignIn) warnings.add('account-sending-failed', 'The outgoing server did not work')
  return { id: saved.mail_account_id, hasSignIn }
}

/** Completes the result in place. To be called after all accounts: an address that is an account never becomes an alias. */
export function importAliases(result: AccountImportResult): void {
  const { createdAccountId, sourceAccount } = result
  if (!createdAccountId || !sourceAccount.aliases?.length) return
  const warnings = new ImportNotes()
  try {
    // One transaction: if one alias fails, none is stored. The error becomes a warning, and the
    // account still counts as imported.
    const aliases = db.transaction(storeAliases)(createdAccountId, sourceAccount.aliases)
    if (aliases.length > 0) result.aliases = aliases.map(({ email }) => email)
    for (const { email: address } of aliases.filter(alias => alias.otherOutgoingServer))
      warnings.add(
        'account-alias-other-smtp',
        `${address} was sent over another outgoing server, it now sends over this account's`,
        { address },
      )
  } catch (error) {
    warnings.addError(errorMessage(error), 'Aliases not imported: ')
  }
  result.warnings.push(...warnings.texts)
  result.warningNotes.push(...warnings.notes)
}

/**
 * Returns the aliases that the account has now, those from an earlier import included, and not
 * just the new rows.
 */
function storeAliases(accountId: number, parsed: ParsedAlias[]): ParsedAlias[] {
  const column = (sql: string) => db.prepare<[number], string | null>(sql).pluck().all(accountId)
  const [accountName] = column('SELECT name FROM mail_accounts WHERE id = ?')
  const present = column('SELECT email_address FROM mail_account_aliases WHERE mail_account_id = ?').map(
    normalizeAccountAddress,
  )
  const taken = new Map<string, ParsedAlias>()
  for (const alias of parsed) {
    // The trimmed spelling is stored, while the normalized key is what gets compared.
    const [address, key] = [alias.email.trim(), normalizeAccountAddress(alias.email)]
    // The first of several equal addresses wins. Addresses of accounts here are passed over, which
    // is why all accounts have to exist before this runs.
    if (!ADDRESS_FORM.test(key) || taken.has(key) || isAccountHere(key)) continue
    taken.set(key, { ...alias, email: address })
    const name = alias.displayName?.trim()
    // An alias that is already there is not inserted again, and keeps its name and place. A new
    // one gets a name only if that differs from the account's.
    if (!present.includes(key))
      db.prepare(INSERT_ALIAS).run({
        accountId,
        address,
        name: name && name !== accountName?.trim() ? name : null,
      })
  }
  return [...taken.values()]
}
