import type { CredentialField } from '#bridge/credentials.ts'
import type { SignInPauseCause } from '#main/connections/AccountSignInGate.ts'
import type { BridgeCertificateStatus, BridgeTrustResult } from '#main/connections/trust/BridgeCertPin.ts'
import type { Integration } from '#main/foundation/records/Integration.ts'
import type { MailAccount } from '#main/foundation/records/MailAccount.ts'
import type {
  CREDENTIAL_SECRET_KEYS,
  MailAccountCredentials,
} from '#main/foundation/records/MailAccountCredentials.ts'
import type { Mailbox } from '#main/foundation/records/Mailbox.ts'
import type { FolderCounts } from '#main/localCopy/accounts/MailAccountDAO.ts'

// ── Accounts ────────────────────────────────────────────────────────────

export type FolderRecord = Omit<Mailbox, 'mailAccount' | 'mails' | 'setId'>

/** An account as pages see it: its own settings and its folders, nothing of its servers. */
export type AccountRecord = Omit<MailAccount, 'isLocal' | 'credentials' | 'mailboxes'> & {
  mailboxes: FolderRecord[]
}

/** What the account settings send; with an `id` exactly that account is changed. */
type SubmittedAccount = Partial<AccountRecord> & Pick<AccountRecord, 'name' | 'email_address'>

/** What pages send. An empty password keeps the stored one while server and user name stay the same. */
export type SubmittedCredentials = Partial<Pick<MailAccountCredentials, CredentialField>>

/** Saved credentials as they go back to a page. */
export type CredentialsWithoutSecrets = Omit<
  MailAccountCredentials,
  'mailAccount' | (typeof CREDENTIAL_SECRET_KEYS)[number]
>

/** All that a page may know of an account's credentials. */
export interface CredentialsSummary {
  mail_account_id: number
  email_address: string
  provider: string
  incoming_server: string
  incoming_port: number
  incoming_secure: boolean
  incoming_starttls: boolean
  incoming_username: string
  outgoing_server: string
  outgoing_port: number
  outgoing_secure: boolean
  outgoing_starttls: boolean
  outgoing_username: string
  hasIncomingPassword: boolean
  hasOutgoingPassword: boolean
  /** Both servers are signed in to alike. */
  sameCredentials: boolean
  /** One password is meant for both servers: a new one may go to either. */
  sharesPassword: boolean
  usesOAuth: boolean
  /** The secrets are gone, as after a backup was restored on another computer. */
  credentialsMissing: boolean
  /** The pinned certificate of a local mail bridge. */
  bridgeCertSha256?: string
  bridgeCertPinnedAt?: number
}

// ── Setting an account up ───────────────────────────────────────────────

export interface MatchedAccount {
  id: number
  name: string
  internal_name: string | null
  /** Empty when the account has no credentials. */
  incoming_server: string
}

export interface SetupMatch {
  /** The account that already serves this mailbox. */
  sameMailbox: MatchedAccount | null
  /** Accounts of the same address on other servers, oldest first. */
  sameAddressElsewhere: MatchedAccount[]
}

export interface AccountSetup {
  account: {
    name: string
    email_address: string
    internal_name: string | null
    hide_from_compose: boolean
  }
  credentials: SubmittedCredentials
  /** The existing account that the user agreed to give these credentials to. */
  updateAccountId?: number | null
}

export type AccountSetupAnswer =
  /** Nothing was saved: the mailbox has an account, which `updateAccountId` must name. */
  | { status: 'needs-confirmation'; match: MatchedAccount }
  | { status: 'updated'; accountId: number }
  | { status: 'created'; accountId: number; otherServers: string[] }

export type ConnectionFailureReason =
  | 'auth-failed'
  | 'host-not-found'
  | 'connection-refused'
  | 'security-mismatch'
  | 'timeout'
  | 'connection-closed'

type ConnectionFailureCode =
  'starttls-unavailable' | 'certificate-untrusted' | 'certificate-hostname' | 'certificate-expired'

/** A failure has a code, a reason or neither; `error` then says all there is. */
export type ConnectionTestResult =
  | { ok: true }
  | {
      ok: false
      /** The server's own words, or the network's. */
      error: string
      code?: ConnectionFailureCode
      reason?: ConnectionFailureReason
      /** With "certificate-hostname": up to five names that the certificate is valid for. */
      certificateNames?: string[]
    }

type LocalFolderRefusal =
  | 'empty-name'
  | 'invalid-name'
  | 'name-contains-delimiter'
  | 'reserved-name'
  | 'not-found'
  | 'already-exists'
  | 'failed'

// ── Removing an account ─────────────────────────────────────────────────

export interface AccountRemovalOptions {
  /** The account of the same address that takes the keys and certificates. */
  transferKeysTo?: number | null
  /** Also ends the app's access at Google. */
  revokeAtProvider?: boolean
  /** Also deletes the contacts that only this account's mails know. */
  deleteExclusiveContacts?: boolean
  /** What the user has seen to be lost. With more unfinished work than that the account stays. */
  dropUnfinished?: UnfinishedWork
}

/**
 * How much would be lost with an account, by what it is or still waits for. Notes, snoozes and follow-ups of mails that
 * another account has too are not counted: they go on there.
 */
export interface UnfinishedWork {
  moving: number
  outbox: number
  drafts: number
  sentCopies: number
  /** Only this device knows when they are due. They would stay in the server's Snoozed folder. */
  snoozed: number
  /** On mails. No server has them. */
  notes: number
  /** Open ones. Only this device would remind. */
  followUps: number
  /** Smart folders and saved searches that look into this account alone. */
  views: number
  /** To another server, by a run that goes on, ended early or left some out. */
  copying: number
}

/** What a removal would take along, and who may take it over. */
export interface AccountKeySummary {
  pgpPrivate: number
  smimePrivate: number
  transferTargets: { id: number; label: string }[]
}

export interface DeleteAccountProgress {
  step: string
  current: number
  total: number
  percentage: number
}

// ── Signing in ──────────────────────────────────────────────────────────

export interface GoogleSignInRequest {
  /** Without one the app's own. */
  clientId?: string
  clientSecret?: string
  /** Without any, access to the whole mailbox. */
  scopes?: string[]
}

export type GoogleSignInResult =
  | {
      ok: true
      access_token: string
      refresh_token?: string
      /** Epoch milliseconds. */
      expires_at?: number
      client_id: string
    }
  | { ok: false; error: string }

export interface MicrosoftSignInRequest {
  /** "common" for a personal account, "organizations" for one of work or school. */
  tenant?: string
  clientId: string
  /** Without any, those that a mailbox needs. */
  scopes?: string[]
  /** By which `oauth:microsoft:cancel` names this sign-in. */
  flowId?: string
}

/** The token endpoint's own answer. */
export interface OAuthTokens {
  access_token?: string
  refresh_token?: string
  /** Seconds. */
  expires_in?: number
  scope?: string
  [field: string]: unknown
}

export type MicrosoftSignInResult =
  { ok: true; tokens: OAuthTokens } | { ok: false; cancelled?: true; error: string }

export type ReauthFailure =
  | 'not-microsoft'
  | 'no-client-id'
  | 'sign-in-failed'
  /** The user signed in with another Microsoft account, which does not open this mailbox. */
  | 'wrong-account'
  | 'imap-failed'
  | 'save-failed'

export type ReauthResult = { ok: true } | { ok: false; cancelled: true } | { ok: false; error: ReauthFailure }

// ── Finding the servers of an address ───────────────────────────────────

export interface AutodiscoverRequest {
  /** "outlook", "microsoft365" or "exchange"; any other has no discovery. */
  provider: string
  email: string
  password?: string
  /** Hosts that the user agreed to by name; they may also get the password. */
  approvedHosts?: string[]
  declinedHosts?: string[]
}

export interface ServerEndpoint {
  host: string
  port: number
  /** TLS from the first byte on; otherwise by STARTTLS. */
  secure: boolean
  starttls: boolean
}

export type AutodiscoverAnswer =
  | {
      ok: true
      /** "heuristic" is a guess that nobody confirmed. */
      source: 'static' | 'pox' | 'heuristic'
      /** Whose answer it is, with "pox". */
      sourceHost?: string
      incoming: ServerEndpoint
      outgoing: ServerEndpoint
    }
  /** Ask the user, then ask again with the host approved or declined. */
  | { ok: false; needsConsent: { host: string; reason: 'foreignHost' | 'credentials' } }
  | { ok: false; error: string }

// ── Accounts for online meetings ────────────────────────────────────────

export type ConferencingProvider = 'teams' | 'zoom'

/** A meeting account without its tokens. */
export type ConferencingSummary = Required<
  Omit<Integration, 'oauth_access_token' | 'oauth_refresh_token' | 'oauth_scopes'>
> & { connected: boolean }

export type ConferencingFailure =
  | 'client_id_missing'
  | 'credentials_missing'
  | 'sign_in_failed'
  | 'no_access_token'
  | 'no_refresh_token'
  | 'profile_failed'
  /** The account that the user signed in with is already connected as another entry. */
  | 'already_connected'

export type ConferencingConnectAnswer =
  | { ok: true; integration: ConferencingSummary; reconnected: boolean }
  | { ok: false; errorCode: ConferencingFailure; error?: string }

// ── Channels ────────────────────────────────────────────────────────────

export interface AccountRequests {
  /** Fails for an account that does not exist or is being removed. */
  'create-or-update-mailaccount': (account: SubmittedAccount) => AccountRecord
  'mail-account:setup-match': (address: string, incomingServer: string) => SetupMatch
  /** Fails when nothing could be saved, with "PROTON_BRIDGE_HOST_NOT_LOOPBACK" for a local bridge on a foreign host. */
  'mail-account:save-from-setup': (setup: AccountSetup) => AccountSetupAnswer
  'load-mailaccounts-from-db': (withMailboxesAndMails?: boolean) => AccountRecord[]
  'mail-account:folder-counts': () => FolderCounts
  'test-imap-connection': (credentials: SubmittedCredentials) => boolean
  'test-imap-connection-verbose': (credentials: SubmittedCredentials) => ConnectionTestResult
  'mail-account:set-notifications-enabled': (accountId: number, enabled: boolean) => boolean
  'gmail-tag-labels:get': (accountId: number) => { applies: boolean; enabled: boolean }
  'gmail-tag-labels:set': (accountId: number, enabled: boolean) => boolean
  'mail-account:key-summary': (accountId: number) => AccountKeySummary
  'mail-account:unfinished': (accountId: number) => UnfinishedWork
  'create-local-mailbox': (
    name: string,
    parentPath?: string,
  ) => { ok: true; mailbox: FolderRecord } | { ok: false; code: LocalFolderRefusal }
  'reorder-mail-accounts': (accountIds: number[]) => boolean

  /** Fails when nothing could be saved, with "PROTON_BRIDGE_HOST_NOT_LOOPBACK" for a local bridge on a foreign host. */
  'create-or-update-mailaccountcredentials': (credentials: SubmittedCredentials) => CredentialsWithoutSecrets
  'get-mail-account-credentials-summary': (accountId: number) => CredentialsSummary | undefined
  /** Whether the account's mails lie there, too, under another name of the server or the user. */
  'mail-account:is-same-mailbox': (credentials: SubmittedCredentials) => boolean
  'get-mail-accounts-without-credentials': () => number[]
  'mail-account:reauth-microsoft': (accountId: number, flowId?: string) => ReauthResult
  'mail-account:sign-in-pause': (accountId: number) => SignInPauseCause | null
  'mail-account:sign-in-pauses': () => { accountId: number; cause: SignInPauseCause }[]
  'proton-bridge:get-certificate-status': (accountId: number) => BridgeCertificateStatus | undefined
  'proton-bridge:trust-certificate': (accountId: number, expectedSha256: string) => BridgeTrustResult

  'oauth:google:start': (request?: GoogleSignInRequest) => GoogleSignInResult
  'oauth:microsoft:start': (request: MicrosoftSignInRequest) => MicrosoftSignInResult
  /** Without a flow id it ends whatever sign-in runs. */
  'oauth:microsoft:cancel': (request?: { flowId?: string }) => { ok: true; cancelled: boolean }
  'autodiscover:discover': (request: AutodiscoverRequest) => AutodiscoverAnswer
  /** The servers that take a domain's mail, the preferred first; none where that is not known. */
  'autodiscover:mail-exchangers': (domain: string) => string[]
  /** Asks all of them at once whether they take a connection, without signing in. */
  'autodiscover:reach': (servers: ServerEndpoint[]) => ConnectionTestResult[]

  'conferencing:list': () => ConferencingSummary[]
  /** Only the name and the linked mail account can be changed. */
  'conferencing:update': (request: {
    id: number
    patch: Partial<Pick<ConferencingSummary, 'display_name' | 'linked_mail_account_id'>>
  }) => ConferencingSummary | undefined
  'conferencing:delete': (request: { id: number }) => boolean
  'conferencing:set-default': (request: { id: number }) => ConferencingSummary | undefined
  'conferencing:connect': (request: {
    provider: ConferencingProvider
    /** The account to connect again. */
    existingId?: number
  }) => ConferencingConnectAnswer
}

export interface AccountEvents {
  'delete-account-progress': (progress: DeleteAccountProgress) => void
  /** The set of synchronised accounts changed: whatever shows sync progress starts from scratch. */
  'imap-sync-reset': () => void
  'conferencing:changed': () => void
}
