// What a reader makes of another program's profile. Nothing of it is stored.
import type { ClientId } from './shared/clients.ts'

/** Details private to a reader. They never leave the main process. */
type RawData = Record<string, unknown>

interface Scanned<Raw = RawData> {
  sourceClient: ClientId
  /** Derived from the profile's content only: the import picks by id from a second scan. */
  id: string
  rawData?: Raw
}

/** 'ssl' is TLS from the first byte. */
export type ServerSecurity = 'ssl' | 'starttls' | 'none'
export type OAuthProviderName = 'google' | 'microsoft' | 'icloud'

export interface ParsedServer {
  /** Empty when the program names none. */
  hostname: string
  port: number
  security: ServerSecurity
  username: string
}

export interface ParsedIncomingServer extends ParsedServer {
  type: 'imap' | 'pop3'
}

export interface ParsedOutgoingServer extends ParsedServer {
  authMethod?: 'none'
}

export interface ParsedAlias {
  email: string
  displayName?: string
  /** The other program sent this address over another server than the account's. */
  otherOutgoingServer?: boolean
}

export interface ParsedAccount extends Scanned {
  email: string
  displayName: string
  incomingServer: ParsedIncomingServer
  outgoingServer: ParsedOutgoingServer
  isOAuth?: boolean
  oauthProvider?: OAuthProviderName
  requiresPassword?: boolean
  /** The provider wants an app-specific password, not the account's own. */
  appPassword?: boolean
  gmailAppPassword?: boolean
  /** The wizard must ask for both servers. */
  requiresServerConfig?: boolean
  aliases?: ParsedAlias[]
  /** Its address is set up here, perhaps with another name of its server. */
  isHere?: boolean
}

/** Field and operator are in the other program's words; the rule mapper translates them. */
export interface ParsedCondition {
  field: string
  operator: string
  value: string
}

export interface ParsedAction {
  type: string
  value?: string
}

/** The one account that a rule was limited to. Empty when the reader did not find that account. */
export interface RuleAccountRef {
  address?: string
  server?: { host: string; username: string }
}

export interface ParsedRule extends Scanned {
  name: string
  enabled: boolean
  conditions: ParsedCondition[]
  actions: ParsedAction[]
  matchMode: 'all' | 'any'
  stopProcessing?: boolean
  runsOnNewMail?: false
  /** An earlier rule, which the reader had to leave out, kept mails from this one. */
  lacksGuard?: boolean
  account?: RuleAccountRef
}

export interface SignatureAssociation {
  email: string
  useForNew: boolean
  useForReply?: boolean
  useForForward?: boolean
}

export interface ParsedSignature extends Scanned {
  name: string
  contentHtml: string
  /**
   * The path of a file outside the profile that it was read from. A profile can name any file of the disk there,
   * so the user has to see and choose it.
   */
  outsideFile?: string
  associatedAccounts?: SignatureAssociation[]
}

/** The colour of a tag to which the other program gave none. */
export const NO_COLOR = '808080'

/** `tagKey` is the IMAP keyword on the other program's mails; with `colorUnknown` an existing tag keeps its colour. */
export interface ParsedTag extends Scanned<RawData & { tagKey?: string; colorUnknown?: boolean }> {
  name: string
  /** Six lower-case hex digits. */
  color: string
}

export type FolderRole = 'inbox' | 'sent' | 'drafts' | 'trash' | 'junk' | 'archive'

export interface FolderLevel {
  name: string
  role?: FolderRole
}

export interface MailFolderSource {
  format: 'mbox' | 'maildir'
  filePath: string
}

export interface ParsedMailFolder extends Scanned<{ source?: MailFolderSource }> {
  storeId: string
  storeName: string
  storeKind: 'local' | 'pop' | 'other'
  levels: FolderLevel[]
  bytes: number
  messages?: number
}

export interface ProfileScanResult {
  accounts: ParsedAccount[]
  rules: ParsedRule[]
  signatures: ParsedSignature[]
  tags: ParsedTag[]
  mailFolders?: ParsedMailFolder[]
  /** In English: the accounts, or the whole profile, could not be read. */
  errors: string[]
  warnings: string[]
  /** For the warnings that the wizard can translate. */
  warningCodes?: string[]
  popAccountsLeftOut?: string[]
}

/**
 * A reader only reads, and never a password store. What it cannot read becomes a line of `errors` or `warnings`;
 * the call itself does not fail.
 */
export interface ProfileReader {
  parseProfile(profilePath: string): Promise<ProfileScanResult>
}
