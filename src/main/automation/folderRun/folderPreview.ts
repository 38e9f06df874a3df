import { randomUUID } from 'node:crypto'
import { enrichScopeMailRefs, type ScopeMailRef } from '#main/actions/bulk/scopeRefs.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { wallAgeMs } from '#main/foundation/wallClock.ts'
import { folderIsWhole } from '#main/localCopy/folders/renamedFolders.ts'
import { pidsWithUnfinishedMoves } from '#main/localCopy/queue/movingMails.ts'
import type { AutomationRule } from '#main/search/shared/ruleTypes.ts'
import { collectCriteriaMailRefsAsync } from '#main/search/smartFolders/smartFolderMails.ts'
import type { RuleFolderPreview } from '../channels.ts'
import { planFolderRun } from './folderRunPlan.ts'

const RULE_PREVIEW_KEPT = 4
const PREVIEW_LIFE_MS = 15 * 60_000
const MAX_REMEMBERED_MAILS = 5_000

/** Oldest first. The run that the user confirms judges these mails again, and not the whole folder. */
const previewMatches = new Map<string, { question: string; pids: number[]; at: number }>()

/** A changed name or action leaves a preview usable. */
const questionOf = ({ id, matchMode, conditions }: AutomationRule, mailboxId: string) =>
  JSON.stringify([id, mailboxId, matchMode, conditions])

/** The oldest first. */
async function collectRuleFolderRefs(
  { matchMode, conditions }: AutomationRule,
  mailboxId: string,
  options: { pids?: number[]; onUndecided?(): void } = {},
): Promise<ScopeMailRef[]> {
  await folderIsWhole(mailboxId)
  const scope = { ...options, mailboxId, forRule: true }
  const rows = await collectCriteriaMailRefsAsync({ matchMode, conditions }, scope)
  const refs = (await enrichScopeMailRefs(rows)).filter(ref => ref.uid > 0 && ref.mailbox_id === mailboxId)
  // Such a row still has the uid of the folder it came from: an action would hit another mail.
  const moving = pidsWithUnfinishedMoves(
    db,
    refs.map(ref => ref.pid),
  )
  return refs.filter(ref => !moving.has(ref.pid)).sort((a, b) => a.uid - b.uid)
}

export async function previewRuleOnFolder(
  rule: AutomationRule,
  mailboxId: string,
): Promise<RuleFolderPreview> {
  const { integrations, skipped } = planFolderRun(rule)
  let undecided = 0
  const pids = (await collectRuleFolderRefs(rule, mailboxId, { onUndecided: () => undecided++ })).map(
    ref => ref.pid,
  )
  const preview = { count: pids.length, integrations, skipped, undecided }
  if (pids.length === 0 || pids.length > MAX_REMEMBERED_MAILS) return preview

  if (previewMatches.size >= RULE_PREVIEW_KEPT) previewMatches.delete(previewMatches.keys().next().value!)
  const previewId = randomUUID()
  previewMatches.set(previewId, { question: questionOf(rule, mailboxId), pids, at: Date.now() })
  return { ...preview, previewId }
}

/** Each preview is handed out once, whatever the outcome. */
export function takePreviewMatches(
  previewId: string,
  rule: AutomationRule,
  mailboxId: string,
): number[] | undefined {
  const entry = previewMatches.get(previewId)
  previewMatches.delete(previewId)
  return entry?.question === questionOf(rule, mailboxId) && wallAgeMs(entry.at) <= PREVIEW_LIFE_MS
    ? entry.pids
    : undefined
}

/** When a previewed mail is missing it may only have got a new row, so the whole folder is judged again. */
export async function collectForRun(
  rule: AutomationRule,
  mailboxId: string,
  pids: number[] | undefined,
): Promise<ScopeMailRef[]> {
  const previewed = pids && (await collectRuleFolderRefs(rule, mailboxId, { pids }))
  return previewed && previewed.length === pids.length ? previewed : collectRuleFolderRefs(rule, mailboxId)
}
