/*
 * Works out for an account whether it is Gmail and whether its provider files the Sent copy, and
 * picks the socket timeout from the first answer. The lookups go through one function, which
 * answers from a cache keyed by account id and otherwise asks the account services and the
 * Microsoft host check below.
 */
import type { MailAccountCredentials } from '#main/foundation/records/MailAccountCredentials.ts'
import { accountServices } from './accountServices.ts'

type SentCopyProvider = 'gmail' | 'exchange-online'

interface ProviderProfile {
  gmail: boolean
  /** Who files the Sent copy by itself; the app then uploads none. */
  sentCopyBy: SentCopyProvider | null
}

type Credentials = Partial<MailAccountCredentials>

const SOCKET_TIMEOUT_MS = 120_000
const GMAIL_SOCKET_TIMEOUT_MS = 300_000

const MICROSOFT_SUBMISSION_HOSTS = ['smtp.office365.com', 'smtp-mail.outlook.com']
const MICROSOFT_IMAP_HOSTS = ['outlook.office365.com', 'imap-mail.outlook.com']

const providerProfileCache = new Map<number, ProviderProfile>()

/** Kept until the credentials change: whoever saves or forgets them calls `clearGmailDetectionCache`. */
function providerProfile(accountId: number, credentials?: Credentials): ProviderProfile | null {
  // A cached profile wins even over credentials that the caller passes in, so those count only
  // while nothing is cached for the account.
  const cached = providerProfileCache.get(accountId)
  if (cached) return cached
  const services = accountServices()
  const stored = credentials ?? services.getStoredCredentialsForMailAccount(accountId)
  // While the secrets can't be read, the user goes on filing the mails that are here.
  const known = stored ?? services.getCredentialRowForMailAccount(accountId)
  if (!known) return null
  const profile: ProviderProfile = {
    gmail: services.detectGmail(known),
    sentCopyBy: services.gmailSavesSentCopy(known)
      ? 'gmail'
      : exchangeOnlineSavesSentCopy(known)
        ? 'exchange-online'
        : null,
  }
  // A profile built from the bare row is not kept, so the next call tries the stored credentials
  // again.
  if (stored) providerProfileCache.set(accountId, profile)
  return profile
}

export function isGmailAccount(accountId: number, credentials?: Credentials): boolean {
  return providerProfile(accountId, credentials)?.gmail ?? false
}

export function serverSentCopyProvider(accountId: number): SentCopyProvider | null {
  return providerProfile(accountId)?.sentCopyBy ?? null
}

/** Without an account id, for all accounts. */
export function clearGmailDetectionCache(accountId?: number): void {
  if (typeof accountId === 'number') providerProfileCache.delete(accountId)
  else providerProfileCache.clear()
}

function exchangeOnlineSavesSentCopy(credentials: Credentials): boolean {
  // The submission host is a must; after that, either the provider's name or the IMAP host is
  // enough. An account labelled outlook that sends through another server gets false.
  if (!MICROSOFT_SUBMISSION_HOSTS.includes(hostOf(credentials.outgoing_server))) return false
  const provider = String(credentials.provider ?? '').toLowerCase()
  return (
    provider === 'microsoft365' ||
    provider === 'outlook' ||
    MICROSOFT_IMAP_HOSTS.includes(hostOf(credentials.incoming_server))
  )
}

function hostOf(server: unknown): string {
  // Trimming comes first, so that a final dot before a space is found too: ' SMTP.Office365.com. '
  // becomes 'smtp.office365.com'. A missing server becomes '', which is in neither list.
  return String(server ?? '')
    .trim()
    .replace(/\.$/, '')
    .toLowerCase()
}

export function getSocketTimeout(accountId: number, credentials?: Credentials): number {
  return isGmailAccount(accountId, credentials) ? GMAIL_SOCKET_TIMEOUT_MS : SOCKET_TIMEOUT_MS
}
