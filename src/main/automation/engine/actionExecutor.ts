import {
  moveItemOf,
  readScopeRefInMailbox,
  readScopeRefsByPids,
  type ScopeMailRef,
} from '#main/actions/bulk/scopeRefs.ts'
import type { LocalTransferResult } from '#main/actions/channels.ts'
import { copyMessageToMailbox } from '#main/actions/copy/copyMail.ts'
import { copyMailsToLocalFolder } from '#main/actions/copy/localTransfer.ts'
import { activeMoves } from '#main/actions/move/activeMoves.ts'
import { moveMessagesToMailbox } from '#main/actions/move/selectionMove.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { isSqliteBusyError } from '#main/database/sqliteTransactions.ts'
import { parseMailboxId } from '#main/foundation/mailboxIds.ts'
import { onlyRowInNewPlace } from '#main/identity/knownMails.ts'
import { isLocalMailAccount } from '#main/localCopy/accounts/MailAccountDAO.ts'
import { buildRuleContext } from '#main/search/conditions/buildRuleContext.ts'
import type { ExecutableAction } from '#main/search/conditions/RuleEvaluator.ts'
import { effectOf } from '#main/search/shared/catalogue.ts'
import { type RuleAction, valueAsText } from '#main/search/shared/ruleTypes.ts'
import { ruleHistory } from '#main/threads/MoveHistory.ts'
import { getNoteForPid } from '#main/triage/NoteDAO.ts'
import { targetMailboxIsGone } from '../store/folderReferences.ts'
import {
  reportCopyRefused,
  reportHandOverFailed,
  reportLocalTransferLeftOut,
  reportMoveRefused,
  reportRoleMoveFailed,
  reportServiceAway,
} from './actionNotices.ts'
import { executeIntegrationAction } from './integrationActions.ts'
import { changeInPlace, moveToRole, wouldDouble } from './mailOperations.ts'

/** One mail on its way through the actions of its rules. The queued actions of the mail share the record. */
export interface RuleRun {
  /** Follows the mail when a move gives it another row. */
  mailPid: number
  headers?: string
  /** Where the rules met the mail or have put it. Once somebody else has moved it, no later action does. */
  mailboxId: string
  /** The mail's note as the rules met it or have left it. One that somebody else has written since is kept. */
  note?: string | null
  /** It is snoozed, a copy did not land, or a target is gone: no later action may move the mail away. */
  mustStay?: boolean
  /** The user has run the rule on this mail and was told so: what waits is done, whatever becomes of the rule. */
  isAskedFor?: boolean
  tagsChanged?: boolean
}

/** Whether the action has succeeded, or what it waits for before it can act at all. */
type Outcome = boolean | 'locked' | 'server away' | 'switched off'

/** Whether a mail that Local Folders did not get can be downloaded later. */
const mayComeLater = ({ skipped }: Pick<LocalTransferResult, 'skipped'>) =>
  skipped.some(({ reason }) => ['offline', 'unreachable', 'pending-move'].includes(reason))

interface Circumstances {
  aggregatesBroadcast?: boolean
  /** The actions that follow. */
  later?: readonly RuleAction[]
  /** It has waited for its server or service already, and goes on waiting when that is switched off by now. */
  waitsOn?: boolean
  /** A service that still does not take the mail has failed. */
  isLastTry?: boolean
}

/** Acts on the mail as it is now. Never rejects. */
export async function executeAutomationAction(
  action: ExecutableAction,
  run: RuleRun,
  circumstances: Circumstances = {},
): Promise<Outcome> {
  const { type } = action
  if (run.mustStay && effectOf(type) === 'move') {
    console.warn(`[automation] ${type} skipped for pid ${run.mailPid}: it has to stay`)
    return true
  }
  const outcome = await runAction(action, run, circumstances).catch((error): Outcome => {
    console.error('automation action failed:', type, error)
    return isSqliteBusyError(error) && ['mark', 'note'].includes(effectOf(type) ?? '') && 'locked'
  })
  if (outcome === false && type === 'copy_to_mailbox') run.mustStay = true
  return outcome
}

async function runAction(
  action: ExecutableAction,
  run: RuleRun,
  { aggregatesBroadcast = false, later = [], waitsOn = false, isLastTry = false }: Circumstances,
): Promise<Outcome> {
  const mail = followMail(run)
  if (!mail) {
    console.log(`[automation] skipping ${action.type} for mailPid`, run.mailPid, '- mail no longer exists')
    return true
  }
  switch (effectOf(action.type)) {
    case 'move': {
      if (mail.mailbox_id !== run.mailboxId) {
        console.log(`[automation] ${action.type} dropped for pid ${mail.pid}: the mail was moved meanwhile`)
        return true
      }
      const isMoved = await moveByRule(action, mail, run, waitsOn)
      run.mailboxId = readScopeRefsByPids(db, [run.mailPid]).get(run.mailPid)?.mailbox_id ?? run.mailboxId
      return isMoved
    }
    case 'copy':
      return wouldDouble(action, mail, later) || sendToFolder(action, mail, run)
    case 'integration':
      return handToIntegration(action, run, { waitsOn, isLastTry })
    default: {
      const isNote = action.type === 'set_note'
      if (isNote && noteOf(mail.pid) !== (run.note ?? null)) {
        console.log(`[automation] set_note dropped for pid ${mail.pid}: the mail has got another note`)
        return true
      }
      const { failedPids, isLocked, tagsChanged } = await changeInPlace(action, [mail], aggregatesBroadcast)
      if (isNote) run.note = noteOf(mail.pid)
      run.tagsChanged ||= tagsChanged
      return isLocked ? 'locked' : failedPids.length === 0
    }
  }
}

export const noteOf = (pid: number) => getNoteForPid(pid)?.note ?? null

/** While an action waits, another device may move the mail, which then has another row. */
export function followMail(run: RuleRun): ScopeMailRef | undefined {
  const read = () => readScopeRefsByPids(db, [run.mailPid]).get(run.mailPid)
  const mail = read()
  const accountId = mail ? 0 : parseMailboxId(run.mailboxId)?.accountId
  if (!accountId) return mail
  run.mailPid = onlyRowInNewPlace(run.mailPid, accountId, run.mailPid) ?? run.mailPid
  return read()
}

async function moveByRule(
  action: ExecutableAction,
  mail: ScopeMailRef,
  run: RuleRun,
  waitsOn: boolean,
): Promise<Outcome> {
  const { type, rule } = action
  if (type === 'move_to_mailbox') return sendToFolder(action, mail, run, waitsOn)
  if (mail.uid <= 0) return true
  const { ok, failedPids } = await moveToRole(type, [mail], { history: ruleHistory(rule ?? {}) })
  if (failedPids?.length) reportRoleMoveFailed(type, mail.mail_account_id)
  if (!ok)
    console.warn(
      `[automation] ${type} did not fully apply for pid ${mail.pid}; enqueued for retry if applicable`,
    )
  return ok
}

async function sendToFolder(
  { type, value, rule }: ExecutableAction,
  mail: ScopeMailRef,
  run: RuleRun,
  waitsOn = false,
): Promise<Outcome> {
  const targetId = valueAsText(value)
  const target = parseMailboxId(targetId)
  if (!target) return true
  const giveUp = (why: string) => {
    console.warn(`[automation] ${type} skipped for pid ${mail.pid}: the target folder ${why}`)
    run.mustStay = true
    return false
  }
  if (targetMailboxIsGone(targetId)) return giveUp('no longer exists')
  const options = { keepGoneTarget: true, history: ruleHistory(rule ?? {}) }

  if (type === 'move_to_mailbox') {
    const { ok, partial, refusal, targetGone } = await moveMessagesToMailbox(
      [moveItemOf(mail)],
      target.accountId,
      target.path,
      { ...options, isByRule: true },
    )
    if (partial && mayComeLater(partial)) return 'server away'
    if (partial) reportLocalTransferLeftOut(type, partial)
    if (targetGone) return giveUp('is gone from the server')
    if (refusal && !waitsOn) reportMoveRefused(refusal)
    if (refusal && !['target-missing', 'source-local'].includes(refusal.reason)) return 'server away'
    if (!ok) console.warn(`[automation] move_to_mailbox failed for pid ${mail.pid}`, refusal?.reason ?? '')
    // A target that already held the mail keeps its own row, and the moved one is deleted.
    else if (readScopeRefsByPids(db, [mail.pid]).size === 0)
      run.mailPid = readScopeRefInMailbox(db, mail.message_id, target.accountId, targetId)?.pid ?? mail.pid
    return ok
  }

  if (isLocalMailAccount(target.accountId)) {
    const result = await copyMailsToLocalFolder([mail.pid], targetId, false, options)
    if (!result.success)
      console.warn(`[automation] copy_to_mailbox: local copy failed for pid ${mail.pid}:`, result.error)
    // It may be on its way to another folder, where the next try finds it.
    const isLeaving = result.keptPids.length > 0 && activeMoves.has(mail.pid)
    if (isLeaving || mayComeLater(result)) return 'server away'
    reportLocalTransferLeftOut(type, result)
    return result.success && result.keptPids.length === 0
  }
  if (mail.uid <= 0) return false
  // Another device may have made the copy already, by the same rule. A mail that lies there itself is about to leave.
  const once =
    mail.mailbox_id === targetId ? options : { ...options, taken: new Set<number>(), isByRule: true }
  const copy = await copyMessageToMailbox(moveItemOf(mail), target.accountId, target.path, once)
  if (copy.success || copy.serverCopyExists) return true
  console.error(`[automation] copy_to_mailbox: failed for pid ${mail.pid}:`, copy.error)
  if (copy.mayWorkLater) return 'server away'
  if (copy.unavailable) reportCopyRefused(copy.unavailable)
  return false
}

async function handToIntegration(
  action: ExecutableAction,
  run: RuleRun,
  { waitsOn, isLastTry }: Circumstances,
): Promise<Outcome> {
  const context = buildRuleContext(run.mailPid, run)
  if (!context) return false
  const { success, error, queued, isUnsent, isNotSetUp } = await executeIntegrationAction(action, context)
  if (success) {
    if (queued) console.log(`automation: ${action.type} queued for a later attempt`)
    return true
  }
  console.error(`automation: ${action.type} failed:`, error)
  if ((isUnsent && !isLastTry) || (isNotSetUp && waitsOn)) {
    reportServiceAway(action.type, error)
    return isUnsent ? 'server away' : 'switched off'
  }
  reportHandOverFailed(action.type, context.subject, error)
  return false
}
