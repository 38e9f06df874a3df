import type { AutomationRule } from '#main/search/shared/ruleTypes.ts'
import type { BulkJobResult, BulkSkip } from '#main/triage/channels.ts'

export interface RuleAttentionMark {
  reason: 'gmail-label-folders' | 'missing-folders' | 'missing-account' | 'deleted-tags'
  labels: string[]
  /** The missing folders as the user knows them: "Invoices (Work)". */
  folders?: string[]
}

export type RuleRefusal = 'not_found' | 'disabled' | 'missing_folder'
export type FolderRunRefusal = RuleRefusal | 'no_conditions' | 'headers' | 'mailbox' | 'local'

export interface RuleOnMailsResult {
  /** The rule matched; its actions were run or queued. */
  applied: number
  /** Those of them for which an action has failed already. */
  failed?: number
  notMatched: number
  /** Mails that are on no server, or gone. */
  skipped: number
  undecided?: number
  /** Accounts that failed their sign-in check, with the number of mails left alone for each. */
  skippedAccounts?: BulkSkip[]
  reason?: RuleRefusal
}

export interface RuleFolderPreview {
  count: number
  /** The action types that call an outside service, once for each mail. */
  integrations: string[]
  /** The action types that a run over a folder leaves out. */
  skipped: string[]
  /** Mails that cannot answer the conditions; they are not in `count`, and the run leaves them alone. */
  undecided: number
  previewId?: string
}

export interface FolderRunRequest {
  ruleId: string
  mailboxId: string
}

export interface AutomationRequests {
  'automation-rules:list': () => AutomationRule[]
  /** By rule id. */
  'automation-rules:attention': () => Record<string, RuleAttentionMark>
  /** Answers the list as stored. */
  'automation-rules:replace': (rules: AutomationRule[]) => AutomationRule[]
  'automation-rules:create': (rule: Partial<AutomationRule>) => AutomationRule
  'automation-rules:delete': (id: string) => { success: boolean; rules: AutomationRule[] }
  'automation-rules:delete-all': () => { deleted: number }
  'automation-rules:run-on-mails': (request: { ruleId: string; mailPids: number[] }) => RuleOnMailsResult
  'automation-rules:folder-preview': (
    request: FolderRunRequest,
  ) => RuleFolderPreview | { error: FolderRunRefusal | 'failed' }
  /** Answers when the run has ended. Progress and cancel are those of every bulk job. */
  'automation-rules:run-on-folder': (
    request: FolderRunRequest & { jobId: string; previewId?: string },
  ) => BulkJobResult | { jobId: string; error: FolderRunRefusal | 'invalid' | 'busy' | 'offline' | 'failed' }
}

export interface AutomationEvents {
  'automation-rules-updated': (rules?: AutomationRule[]) => void
}
