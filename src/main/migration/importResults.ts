// What the wizard asks of an import, and what it hears back.
import type {
  ParsedAccount,
  ParsedMailFolder,
  ParsedRule,
  ParsedServer,
  ParsedSignature,
  ParsedTag,
} from './importModel.ts'
import type { ClientId } from './shared/clients.ts'

type EnteredServer = Omit<ParsedServer, 'port'> & { port: number | string }

interface EnteredServerSettings {
  incoming: EnteredServer
  outgoing: EnteredServer
}

export interface OAuthTokens {
  access_token: string
  refresh_token: string
  expires_at: number
  client_id: string
}

/** The maps are keyed by the ids of scanned accounts. */
export interface MigrationOptions {
  importAccounts: boolean
  importRules: boolean
  importSignatures: boolean
  importTags: boolean
  selectedAccountIds: string[]
  selectedRuleIds: string[]
  selectedSignatureIds: string[]
  selectedTagIds: string[]
  selectedMailFolderIds?: string[]
  accountServerSettings?: Record<string, EnteredServerSettings>
  accountPasswords?: Record<string, string>
  accountSmtpPasswords?: Record<string, string>
  accountOAuthTokens?: Record<string, OAuthTokens>
  /** Whose servers refused what was entered for them. */
  failedAccountIds?: string[]
  /** Those of them whose incoming server works. */
  readableAccountIds?: string[]
  skipOAuthAccounts: boolean
  /** Skip a rule that cannot be taken over whole, instead of importing the part that maps. */
  skipIncompatibleRules: boolean
}

export interface MailImportProgress {
  targetLevels: string[]
  foldersDone: number
  foldersTotal: number
  processed: number
  bytesDone: number
  bytesTotal: number
  estimatedRemainingMs?: number
}

export interface MigrationProgress {
  phase: 'detecting' | 'parsing' | 'importing' | 'complete'
  currentStep: string
  /** In whole percent. */
  progress: number
  message: string
  mails?: MailImportProgress
}

/** Stands beside an English text, at the same place of a parallel list, so that the wizard can translate it. */
export interface ImportNote {
  code: string
  params?: Record<string, string | number>
}

export interface AccountImportResult {
  success: boolean
  sourceAccount: ParsedAccount
  createdAccountId?: number
  /** It is set up, and shows no mail before the user has signed in to it. */
  requiresAuthentication: boolean
  errors: string[]
  warnings: string[]
  errorNotes: ImportNote[]
  warningNotes: ImportNote[]
  aliases?: string[]
}

export interface RuleImportResult {
  success: boolean
  sourceRule: ParsedRule
  createdRuleId?: string
  wasSkipped?: boolean
  skipReason?: string
  skipNote?: ImportNote
  mappingNotes: string[]
  notes: ImportNote[]
}

export interface SignatureImportResult {
  success: boolean
  sourceSignature: ParsedSignature
  createdSignatureId?: number
  defaultFor: string[]
  errors: string[]
}

export interface TagImportResult {
  success: boolean
  sourceTag: ParsedTag
  createdTagId?: number
  alreadyExists: boolean
  errors: string[]
}

export interface MailFolderImportResult {
  success: boolean
  sourceFolder: ParsedMailFolder
  targetLevels: string[]
  imported: number
  duplicates: number
  deleted: number
  failed: number
  canceled?: boolean
  error?: 'not-created' | 'unreadable'
}

interface ImportedItems {
  accounts: AccountImportResult[]
  rules: RuleImportResult[]
  signatures: SignatureImportResult[]
  tags: TagImportResult[]
  mailFolders: MailFolderImportResult[]
}

type MigrationSummary = ReturnType<typeof summaryOf>

export interface MigrationSessionResult extends ImportedItems {
  sessionId: string
  timestamp: number
  sourceClient: ClientId
  profilePath: string
  summary: MigrationSummary
}

export function summaryOf({ accounts, rules, signatures, tags, mailFolders }: ImportedItems) {
  const done = <Item extends { success: boolean }>(items: Item[]) => items.filter(item => item.success)
  const readable = done(accounts).filter(account => !account.requiresAuthentication)
  const mails = (counter: 'imported' | 'duplicates' | 'deleted' | 'failed') =>
    mailFolders.reduce((sum, folder) => sum + folder[counter], 0)
  return {
    accountsSelected: accounts.length,
    accountsImported: readable.length,
    accountsSkipped: accounts.length - done(accounts).length,
    rulesSelected: rules.length,
    rulesImported: done(rules).length,
    rulesSkipped: rules.filter(rule => rule.wasSkipped).length,
    rulesPartiallyMapped: done(rules).filter(rule => rule.mappingNotes.length > 0).length,
    signaturesSelected: signatures.length,
    signaturesImported: done(signatures).length,
    signaturesUnassigned: done(signatures).filter(signature => signature.defaultFor.length === 0).length,
    tagsSelected: tags.length,
    tagsImported: done(tags).length,
    mailFoldersSelected: mailFolders.length,
    mailFoldersImported: done(mailFolders).length,
    mailsImported: mails('imported'),
    mailsDuplicate: mails('duplicates'),
    mailsDeleted: mails('deleted'),
    mailsFailed: mails('failed'),
    mailsCanceled: mailFolders.some(folder => folder.canceled),
  }
}
