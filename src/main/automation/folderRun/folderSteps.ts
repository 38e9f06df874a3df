import {
  moveItemOf,
  readScopeRefInMailbox,
  readScopeRefsByPids,
  type ScopeMailRef,
} from '#main/actions/bulk/scopeRefs.ts'
import type { MoveRefusalReason, UnavailableAccount } from '#main/actions/channels.ts'
import { copyMessageToMailbox } from '#main/actions/copy/copyMail.ts'
import { copyMailsToLocalFolder } from '#main/actions/copy/localTransfer.ts'
import { keptInPlaceByArchive } from '#main/actions/move/roleTargets.ts'
import { moveMessagesToMailbox } from '#main/actions/move/selectionMove.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { type MailboxAddress, parseMailboxId } from '#main/foundation/mailboxIds.ts'
import { isLocalMailAccount } from '#main/localCopy/accounts/MailAccountDAO.ts'
import { mailboxIdOf } from '#main/localCopy/mails/mailPlaces.ts'
import { pidsWithUnfinishedMoves } from '#main/localCopy/queue/movingMails.ts'
import { buildRuleContext } from '#main/search/conditions/buildRuleContext.ts'
import { effectOf } from '#main/search/shared/catalogue.ts'
import type { RuleAction } from '#main/search/shared/ruleTypes.ts'
import { executeIntegrationAction } from '../engine/integrationActions.ts'
import { changeInPlace, leadsAway, moveToRole, wouldDouble } from '../engine/mailOperations.ts'
import type { FolderRunPlan } from './folderRunPlan.ts'
import {
  isIntegrationStopped,
  leftAloneFor,
  noteIntegrationCall,
  noteLocalTransfer,
  noteUnavailable,
  type RuleFolderCounters,
} from './runCounters.ts'

/** One mail on its way through the steps. */
interface Traveller {
  /** Where it is now; a move may give it another row. */
  ref: ScopeMailRef
  /** The run's report counts it under this pid. */
  firstPid: number
  hasFailed?: boolean
  /** A copy of it did not land, so it is not moved afterwards. */
  mustStay?: boolean
  /** It did not get where a move puts it, or its account is unavailable: it takes no further step. */
  isOut?: boolean
}

/** Some mails of one account. */
interface Step {
  action: RuleAction
  accountId: number
  mails: Traveller[]
  counters: RuleFolderCounters
  signal: AbortSignal
}

const SKIP_REASON_OF_REFUSAL: Partial<Record<MoveRefusalReason, UnavailableAccount['reason']>> = {
  'target-sign-in': 'sign-in',
  'target-reconnect': 'reconnect',
  'target-bridge': 'bridge',
  'target-missing': 'missing',
}

const refsOf = (mails: readonly Traveller[]) => mails.map(mail => mail.ref)
const firstPidsOf = (mails: readonly Traveller[]) => mails.map(mail => mail.firstPid)
const among = (mails: readonly Traveller[], pids: readonly number[]) =>
  mails.filter(mail => pids.includes(mail.ref.pid))

/** Takes mails of one account through all steps. Nothing is rolled back for a mail that fails on the way. */
export async function runRuleFolderChunk(
  plan: FolderRunPlan,
  chunk: readonly ScopeMailRef[],
  counters: RuleFolderCounters,
  signal: AbortSignal,
): Promise<{ failed: number }> {
  const all: Traveller[] = chunk.map(ref => ({ ref, firstPid: ref.pid }))
  if (leftAloneFor(counters, [chunk[0]!.mail_account_id, ...plan.targetAccountIds], firstPidsOf(all)))
    return { failed: all.length }

  for (const [index, action] of plan.steps.entries()) {
    const live = all.filter(mail => !mail.isOut)
    for (const [accountId, mails] of Map.groupBy(live, mail => mail.ref.mail_account_id)) {
      const step = { action, accountId, mails, counters, signal }
      const logText = `[rule-folder-run] ${action.type} failed`
      if (leftAloneFor(counters, [accountId], firstPidsOf(mails))) {
        for (const mail of mails) mail.isOut = true
      } else if (effectOf(action.type) === 'move') {
        await guarded(logText, () => relocate(step))
      } else if (effectOf(action.type) === 'copy') {
        const later = plan.steps.slice(index + 1)
        const copied = mails.filter(({ ref }) => !wouldDouble(action, ref, later))
        const landed = await guarded(logText, () => copy({ ...step, mails: copied }))
        for (const mail of copied) mail.mustStay ||= !landed?.includes(mail)
      } else if (effectOf(action.type) === 'integration') {
        for (const mail of mails) await callIntegration(step, mail.ref.pid)
      } else {
        const result = await guarded(logText, () => changeInPlace(action, refsOf(mails), true))
        for (const mail of result ? among(mails, result.failedPids) : mails) mail.hasFailed = true
        counters.tagsChanged ||= result?.tagsChanged === true
      }
    }
  }
  return { failed: all.filter(mail => mail.hasFailed || mail.mustStay || mail.isOut).length }
}

/** Its failures are counted apart, and make no mail fail. */
async function callIntegration({ action, counters, signal }: Step, pid: number): Promise<void> {
  if (isIntegrationStopped(counters, action)) return void counters.integrationSkipped++
  const logText = `[rule-folder-run] ${action.type} failed for pid ${pid}`
  const context = guarded(logText, () => buildRuleContext(pid))
  // A mail that was deleted meanwhile says nothing about the target.
  if (!context) return void counters.integrationFailures++
  const call = () => executeIntegrationAction(action, context, { signal })
  noteIntegrationCall(counters, action, await guarded(logText, call, { success: false }))
}

/** Returns the mails whose copy has landed. */
async function copy({ action, accountId, mails, counters }: Step): Promise<Traveller[]> {
  const target = parseMailboxId(action.value)
  if (!target) return mails
  const options = { keepGoneTarget: true, history: counters.history }
  if (isLocalMailAccount(target.accountId)) {
    const { success, keptPids, skipped } = await copyMailsToLocalFolder(
      mails.map(mail => mail.ref.pid),
      mailboxIdOf(target),
      false,
      options,
    )
    const kept = among(mails, keptPids)
    noteLocalTransfer(counters, accountId, firstPidsOf(kept), skipped)
    return success ? mails.filter(mail => !kept.includes(mail)) : []
  }
  const landed: Traveller[] = []
  const taken = new Set<number>()
  for (const mail of mails) {
    if (mail.ref.uid <= 0 || leftAloneFor(counters, [accountId, target.accountId], [mail.firstPid])) continue
    // An earlier run may have copied it. A mail that lies there itself is about to leave.
    const once = mail.ref.mailbox_id === mailboxIdOf(target) ? options : { ...options, taken }
    const result = await copyMessageToMailbox(moveItemOf(mail.ref), target.accountId, target.path, once)
    if (result.newMailPid) taken.add(result.newMailPid)
    if (result.unavailable) noteUnavailable(counters, result.unavailable, [mail.firstPid])
    if (result.success || result.serverCopyExists) landed.push(mail)
  }
  return landed
}

async function relocate(step: Step): Promise<void> {
  const { action, mails, counters } = step
  const target = action.type === 'move_to_mailbox' ? parseMailboxId(action.value) : null
  let sent = mails.filter(
    ({ ref, mustStay }) =>
      // Only a server has folders with roles.
      !mustStay && (target || ref.uid > 0) && leadsAway(action, ref),
  )
  // Until it is seen to have arrived, so that a failure on the way leaves it out too.
  for (const mail of sent) mail.isOut = true

  if (action.type === 'move_to_archive' && sent.length > 0) {
    const kept = new Set(await keptInPlaceByArchive(step.accountId, refsOf(sent)))
    for (const mail of sent) mail.isOut = !kept.has(mail.ref)
    sent = sent.filter(mail => mail.isOut)
  }
  if (sent.length === 0) return

  const options = { history: counters.history, skipMoveBroadcast: true }
  if (!target) await moveToRole(action.type, refsOf(sent), options)
  else {
    if (leftAloneFor(counters, [target.accountId], firstPidsOf(sent))) return
    const items = sent.map(mail => moveItemOf(mail.ref))
    const { partial, refusal } = await moveMessagesToMailbox(items, target.accountId, target.path, {
      ...options,
      keepGoneTarget: true,
    })
    if (partial)
      noteLocalTransfer(counters, step.accountId, firstPidsOf(among(sent, partial.keptPids)), partial.skipped)
    const reason = refusal && SKIP_REASON_OF_REFUSAL[refusal.reason]
    if (reason) noteUnavailable(counters, { ...refusal, reason }, firstPidsOf(sent))
  }
  readBack(sent, target)
}

/** The answer of a move says little about each mail; the rows tell. One that is only queued has not arrived. */
function readBack(sent: readonly Traveller[], target: MailboxAddress | null): void {
  const rows = readScopeRefsByPids(
    db,
    sent.map(mail => mail.ref.pid),
  )
  const queued = pidsWithUnfinishedMoves(db, rows.keys())
  for (const mail of sent) {
    // A target that already held the mail keeps its own row, and the moved one is deleted.
    const now =
      rows.get(mail.ref.pid) ??
      (target && readScopeRefInMailbox(db, mail.ref.message_id, target.accountId, mailboxIdOf(target)))
    if (!now || queued.has(now.pid)) continue
    if (target ? now.mailbox_id !== mailboxIdOf(target) : now.mailbox_id === mail.ref.mailbox_id) continue
    mail.ref = now
    mail.isOut = false
  }
}
