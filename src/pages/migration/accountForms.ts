import { providerAt } from '#main/accounts/shared/mailProviders.ts'
import { microsoftProviderForEmail } from '#main/accounts/shared/microsoftMailProviders.ts'
import { isSameCompany } from '#main/foundation/addresses/organization.ts'
import type { ServerTestResult } from '#main/migration/channels.ts'
import type { ParsedAccount, ParsedOutgoingServer, ParsedServer } from '#main/migration/importModel.ts'
import type { MigrationOptions, OAuthTokens } from '#main/migration/importResults.ts'
import {
  type ConnectionFailure,
  errorsOf,
  missingIn,
  type ServerErrors,
  type ServerFields,
  type Side,
} from '#pages/accountSetup/serverForm.ts'
import { signInAt } from '#pages/accountSetup/signIn.ts'
import { t } from '#pages/i18n.ts'

/** What the user adds to a scanned account: the other program's passwords are never read. */
export interface AccountForm extends Record<Side, ServerFields> {
  account: ParsedAccount
  showsServers: boolean
  errors: Record<Side, ServerErrors>
  hasPassed: boolean
  /** Its mails can be fetched, whatever the outgoing server says. */
  isReadable?: boolean
  /** What the servers refused; the user may have changed it since. */
  refused?: string | undefined
  tokens?: OAuthTokens
  signInProblem?: string
}

export function formOf(account: ParsedAccount): AccountForm {
  const fieldsOf = ({
    hostname,
    port,
    security,
    username,
    authMethod,
  }: ParsedOutgoingServer): ServerFields => ({
    host: hostname,
    port: String(port),
    security: security === 'ssl' ? 'tls' : security,
    // A server that takes mail without a sign-in has no business with the mailbox's password.
    username: authMethod === 'none' ? '' : username || account.email,
    password: '',
  })
  return {
    account,
    incoming: fieldsOf(account.incomingServer),
    outgoing: fieldsOf(account.outgoingServer),
    // The password for one company's server is none of another's business.
    showsServers:
      Boolean(account.requiresServerConfig) ||
      (!account.isOAuth && !isSameCompany(account.incomingServer.hostname, account.outgoingServer.hostname)),
    errors: { incoming: {}, outgoing: {} },
    hasPassed: false,
  }
}

const enteredIn = ({ incoming, outgoing }: AccountForm) => JSON.stringify([incoming, outgoing])

function serverOf({ host, port, security, username }: ServerFields): ParsedServer {
  return {
    hostname: host.trim(),
    port: Number(port),
    security: security === 'tls' ? 'ssl' : security,
    username: username.trim(),
  }
}

/** Tries both servers and writes what failed beside its field. */
export async function testAccounts(forms: AccountForm[]): Promise<void> {
  const results = await window.migrationAPI.testConnection(
    forms.map(({ account: { id, email }, incoming, outgoing }) => ({
      id,
      email,
      password: incoming.password,
      outgoingPassword: outgoing.password,
      incoming: serverOf(incoming),
      outgoing: serverOf(outgoing),
    })),
  )
  for (const { id, success, incoming, outgoing } of results) {
    const form = forms.find(({ account }) => account.id === id)!
    form.hasPassed = success
    form.isReadable = incoming.ok
    form.refused = success ? undefined : enteredIn(form)
    form.errors = {
      incoming: errorsOfTest(incoming, form.incoming),
      outgoing: errorsOfTest(outgoing, form.outgoing),
    }
    if (!success && !form.errors.incoming.password) form.showsServers = true
  }
}

function errorsOfTest(result: ServerTestResult, fields: ServerFields): ServerErrors {
  if (result.ok) return {}
  const { code, certificateNames, detail = '' } = result
  if (code === 'no-server') return missingIn(fields)
  // The account set-up tells the same causes apart, some as `code` and some as `reason`.
  return errorsOf(
    { ok: false, error: detail, code, reason: code, certificateNames } as ConnectionFailure,
    fields,
  )
}

export async function signIn(form: AccountForm, signal: AbortSignal): Promise<void> {
  const outcome = await signInAt('microsoft', microsoftProviderForEmail(form.account.email), signal)
  if (signal.aborted) return
  form.signInProblem = outcome.ok ? undefined : outcome.problem
  if (!outcome.ok) return
  const { oauth_access_token, oauth_refresh_token, oauth_expiry, oauth_client_id } = outcome.credentials
  form.tokens = {
    access_token: oauth_access_token ?? '',
    refresh_token: oauth_refresh_token ?? '',
    expires_at: Number(oauth_expiry ?? 0),
    client_id: oauth_client_id ?? '',
  }
}

export function accountOptionsOf(forms: AccountForm[]): Partial<MigrationOptions> {
  const byId = <Value>(read: (form: AccountForm) => Value | undefined) =>
    Object.fromEntries(
      forms.flatMap(form => {
        const value = read(form)
        return value ? [[form.account.id, value] as const] : []
      }),
    )
  const refused = forms.filter(form => form.refused === enteredIn(form))
  const idsOf = (some: AccountForm[]) => some.map(({ account }) => account.id)
  return {
    accountPasswords: byId(form => form.incoming.password),
    accountSmtpPasswords: byId(form => form.outgoing.password),
    accountOAuthTokens: byId(({ tokens }) => tokens && { ...tokens }),
    failedAccountIds: idsOf(refused),
    readableAccountIds: idsOf(refused.filter(form => form.isReadable)),
    accountServerSettings: byId(({ incoming, outgoing }) => ({
      incoming: serverOf(incoming),
      outgoing: serverOf(outgoing),
    })),
  }
}

/** For a provider of which no more is known. */
export function passwordHelp({ account, incoming }: AccountForm): string | undefined {
  return account.appPassword && !providerAt(incoming.host) ? t('movingOver.appPassword') : undefined
}
