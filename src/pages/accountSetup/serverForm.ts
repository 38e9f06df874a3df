import type { ConnectionTestResult, ServerEndpoint, SubmittedCredentials } from '#main/accounts/channels.ts'
import {
  type MailProvider,
  passwordFor,
  providerAt,
  providerOf,
} from '#main/accounts/shared/mailProviders.ts'
import { isSameCompany } from '#main/foundation/addresses/organization.ts'
import { t } from '#pages/i18n.ts'

export type Side = 'incoming' | 'outgoing'
export type Security = 'tls' | 'starttls' | 'none'

/** One server as the user sees it in a form. */
export interface ServerFields {
  host: string
  port: string
  security: Security
  username: string
  password: string
}

/** What is wrong, by the field that it stands beside. */
export type ServerErrors = Partial<Record<keyof ServerFields, string>>

export type ConnectionFailure = Extract<ConnectionTestResult, { ok: false }>

/** The first port is the usual one. */
const PORTS: Record<Side, Record<Security, string>> = {
  incoming: { tls: '993', starttls: '143', none: '143' },
  outgoing: { tls: '465', starttls: '587', none: '25' },
}

export function emptyServer(side: Side): ServerFields {
  const security = side === 'incoming' ? 'tls' : 'starttls'
  return { host: '', port: PORTS[side][security], security, username: '', password: '' }
}

export function fieldsOf(endpoint: ServerEndpoint): Pick<ServerFields, 'host' | 'port' | 'security'> {
  const security = endpoint.secure ? 'tls' : endpoint.starttls ? 'starttls' : 'none'
  return { host: endpoint.host, port: String(endpoint.port), security }
}

export function endpointOf({ host, port, security }: ServerFields): ServerEndpoint {
  return {
    host: host.trim(),
    port: Number(port),
    secure: security === 'tls',
    starttls: security === 'starttls',
  }
}

/** Changes the port along, unless the user has set one of their own. */
export function withSecurity(side: Side, server: ServerFields, security: Security): void {
  if (Object.values(PORTS[side]).includes(server.port)) server.port = PORTS[side][security]
  server.security = security
}

export function credentialsOf(
  side: Side,
  { host, port, secure, starttls }: ServerEndpoint,
  username: string,
  password: string,
): SubmittedCredentials {
  return {
    [`${side}_server`]: host,
    [`${side}_port`]: port,
    [`${side}_secure`]: secure,
    [`${side}_starttls`]: starttls,
    [`${side}_username`]: username,
    [`${side}_password`]: passwordFor(host, password),
  }
}

/** What keeps a form from being tried at all. */
export function missingIn({ host, port }: ServerFields): ServerErrors {
  const errors: ServerErrors = {}
  if (!host.trim()) errors.host = t('imapSmtpForm.hostMissing')
  const isPort = /^\d{1,5}$/.test(port.trim()) && Number(port) > 0 && Number(port) < 65_536
  if (!isPort) errors.port = t('imapSmtpForm.portInvalid')
  return errors
}

/**
 * Whether the outgoing server belongs to somebody who has no business with the mailbox's password, and the user has not
 * yet said that it is the same there.
 */
export function needsOwnSignIn(
  { incoming, outgoing }: Record<Side, ServerFields>,
  hostAskedAbout: string,
): boolean {
  return outgoing.host !== hostAskedAbout && !isSameCompany(incoming.host, outgoing.host)
}

export function isCertificateProblem({ code }: ConnectionFailure): boolean {
  return code !== undefined && code !== 'starttls-unavailable'
}

/** Nobody answered who could say what is wrong. */
export function isUnreachable({ reason }: ConnectionFailure): boolean {
  return reason !== undefined && ['host-not-found', 'connection-refused', 'timeout'].includes(reason)
}

/** The server took the sign-in up, and did not let the user in. */
export function hasAnswered({ code, reason }: ConnectionFailure): boolean {
  return code === undefined && (reason === undefined || reason === 'auth-failed')
}

/** A failed test in words, beside the field that most likely fixes it. */
export function errorsOf(
  failure: ConnectionFailure,
  { host, security, port }: ServerFields,
  hasPasswordField = true,
): ServerErrors {
  switch (failure.code) {
    case 'starttls-unavailable':
      return { security: t('imapSmtpForm.noStartTls') }
    case 'certificate-hostname':
      return {
        host: t('imapSmtpForm.certificateName', { names: (failure.certificateNames ?? []).join(', ') }),
      }
    case 'certificate-expired':
      return { host: t('imapSmtpForm.certificateExpired') }
    case 'certificate-untrusted':
      return {
        host: [
          t('imapSmtpForm.certificateUntrusted'),
          t('certificateProblem.adviceNetwork'),
          t('certificateProblem.adviceIssuer'),
        ].join(' '),
      }
  }
  switch (failure.reason) {
    case 'auth-failed':
      if (!hasPasswordField) break
      return { password: refusalText(providerAt(host), failure) }
    case 'host-not-found':
      return { host: t('imapSmtpForm.hostNotFound') }
    case 'connection-refused':
      return { host: t('imapSmtpForm.portRefused', { port }) }
    case 'security-mismatch':
      return { security: t(security === 'tls' ? 'imapSmtpForm.tryStartTls' : 'imapSmtpForm.tryTls') }
    case 'timeout':
      return { host: t('imapSmtpForm.noAnswer') }
    case 'connection-closed':
      return { host: t('imapSmtpForm.closed') }
  }
  return { host: t('imapSmtpForm.serverSays', { error: failure.error }) }
}

/** What a provider is known to want says more than its server's words. */
export function refusalText(
  provider: MailProvider | undefined,
  failure: ConnectionFailure,
  advice = t('imapSmtpForm.refused'),
  address = '',
): string {
  if (!provider?.access) return withServerWords(advice, failure)
  return `${t('imapSmtpForm.refused')} ${accessAdvice(provider, address)}`
}

/** What lets a mail program in there; with the address, also for a domain of the user's own. */
export function accessAdvice(provider: MailProvider, address = ''): string {
  const { access, hasMainLogin, name } = provider
  const advice = t(`accountWizard.access.${access!.rule}`, { provider: name })
  const isOwnDomain = address.includes('@') && providerOf(address) !== provider
  return hasMainLogin && isOwnDomain
    ? `${advice} ${t('accountWizard.mainAddress', { provider: name })}`
    : advice
}

/** Only the server knows whether the password is wrong or the provider wants something else first. */
export function withServerWords(text: string, { error }: ConnectionFailure): string {
  return error.trim() ? `${text} ${t('imapSmtpForm.serverSays', { error })}` : text
}

/**
 * Signs in to the server that the credentials name for this side, and leaves again. A refused password is tried once more
 * without the blanks around it; if that works, the credentials get it.
 */
export async function testServer(
  side: Side,
  credentials: SubmittedCredentials,
): Promise<ConnectionTestResult> {
  const result = await signInTo(side, credentials)
  const typed = credentials[`${side}_password`]
  const password = typed?.trim()
  if (result.ok || result.reason !== 'auth-failed' || !password || password === typed) return result
  const trimmed = { ...credentials, [`${side}_password`]: password }
  // Entered once for both servers.
  if (credentials.outgoing_password === typed) trimmed.outgoing_password = password
  const retried = await signInTo(side, trimmed)
  if (!retried.ok) return result
  Object.assign(credentials, trimmed)
  return retried
}

const signInTo = (side: Side, credentials: SubmittedCredentials): Promise<ConnectionTestResult> =>
  side === 'incoming'
    ? window.emailAPI.testImapConnectionVerbose(credentials)
    : window.smtpAPI.testSmtpConnection(credentials)
