import type { Mail } from '#main/foundation/records/Mail.ts'
import type { MailTag } from '#main/foundation/records/MailTag.ts'
import type { BulkJobResult } from '#main/triage/channels.ts'

export type TagRefusal = 'empty' | 'reserved' | 'invalid_color' | 'duplicate' | 'unknown'

export interface TagRow {
  id: number
  name: string
  /** Six hexadecimal digits without "#". */
  color_hex: string
}

export type CreateTagResult = { success: true; tag: TagRow } | { success: false; error: TagRefusal }
export type EditTagResult = { success: true } | { success: false; error: TagRefusal }

export interface DeleteTagsResult {
  deleted: number
  /** Mails whose server refused to take the keyword off. */
  failedCount: number
  queuedCount: number
}

export interface MergeTagsResult {
  success: boolean
  error?: 'target_not_found' | 'nothing_to_merge' | 'unknown'
  movedCount: number
  failedCount: number
  queuedCount: number
  deletedSourceCount: number
  /** Messages that kept their source tag because the server refused the target. */
  keptCount: number
}

export interface SetTagsColorResult {
  success: boolean
  error?: 'invalid_color' | 'unknown'
  updated: number
}

export interface HiddenTag {
  /** What `show-hidden-tag` takes. */
  group: string
  name: string
  color: string
  keywords: string[]
  labels: string[]
  hiddenAt: number
  primaryLabel?: string
}

/** Mails whose list row stood for a whole conversation. */
export interface TagConversations {
  addThreadsOf?: readonly number[]
  removeThreadsOf?: readonly number[]
  /** The mails that are named are all that change of their conversations, whose history gets one entry all the same. */
  areNamed?: boolean
}

export type TagsOfMail = [pid: number, tagIds: number[]]

export interface LabelFoldersReport {
  accountId: number
  accountName: string
  folders: number
  rulesRewritten: string[]
  rulesNeedingAttention: string[]
  smartFoldersRewritten: string[]
  smartFoldersNeedingAttention: string[]
  /** Paths of the retired folders to which the user had given a role. */
  mappingsDropped: string[]
}

/** The requests that change assignments answer whether the change was saved on this device. */
export interface TagRequests {
  'add-tag-to-mail': (mailPid: number, tagId: number, suppressEvent?: boolean) => boolean
  'remove-tag-from-mail': (mailPid: number, tagId: number, suppressEvent?: boolean) => boolean
  'add-tag-to-thread': (anyMailPidInThread: number, tagId: number) => boolean
  'remove-tag-from-thread': (anyMailPidInThread: number, tagId: number) => boolean
  'apply-tags-to-mails': (
    tagId: number,
    addPids: number[],
    removePids: number[],
    conversations?: TagConversations | null,
  ) => boolean
  /** Of all mails in the conversations of these, in every folder. */
  'get-tags-of-conversations': (mailPids: number[]) => TagsOfMail[]
  'create-tag': (name: string, color: string) => CreateTagResult
  'edit-tag': (tagId: number, name: string, color: string) => EditTagResult
  'delete-tag': (tagId: number) => boolean
  'delete-tags': (tagIds: number[]) => DeleteTagsResult
  'merge-tags': (sourceTagIds: number[], targetTagId: number) => MergeTagsResult
  'set-tags-color': (tagIds: number[], color: string) => SetTagsColorResult
  'hide-tags': (tagIds: number[]) => { hidden: number }
  'show-hidden-tag': (group: string) => boolean
  'get-hidden-tags': () => HiddenTag[]
  /** Messages by tag id, not folder copies. */
  'get-tag-usage-counts': () => Record<number, number>
  'get-all-mailtags': () => MailTag[]
  'search-tags': (term: string, limit?: number) => MailTag[]
  'get-mails-for-tag': (tagName: string) => Mail[]
}

export interface TagEvents {
  'mail-tags-updated': () => void
  'gmail-label-backfill-finished': (finished: { jobId: string; result: BulkJobResult }) => void
  'gmail-label-folders-retired': (report: LabelFoldersReport) => void
}
