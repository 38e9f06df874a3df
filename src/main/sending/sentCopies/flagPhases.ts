import { markByMessageId } from '#main/actions/flags/answeredMarks.ts'
import { guarded } from '#main/foundation/failures.ts'
import { findOriginalAccountId } from '#main/identity/MailIdentityDAO.ts'
import { markRedirectedKeywordOnServer } from '#main/tags/marks/markKeywords.ts'
import { runPostSendAction } from './postSendAction.ts'
import { type MarkPhase, type SentCopyJob, updateJob } from './SentCopyDAO.ts'

/** Failed tries after which a phase is given up, so that it cannot hold its job forever. */
const MAX_PHASE_ATTEMPTS = 5

/** True: done. 'later': the mail is being moved, which costs no try. */
type PhaseResult = boolean | 'later' | 'renumbered'

/** Marks the mail that was answered, forwarded or redirected. Returns why a phase is still owed, or null. */
export async function runFlagPhases(job: SentCopyJob): Promise<string | null> {
  const {
    in_reply_to: answered,
    forwarded_of: forwarded,
    redirected_pid: redirected,
    post_send_action: action,
  } = job
  const reference = answered ?? forwarded
  const phases: [MarkPhase, string, (() => Promise<PhaseResult>) | null][] = [
    ['answered', 'answered flag', answered ? () => markWhereItLies(job, answered, '\\Answered') : null],
    ['forwarded', 'forwarded flag', forwarded ? () => markWhereItLies(job, forwarded, '$Forwarded') : null],
    ['redirected', 'redirected flag', redirected ? () => markRedirected(redirected) : null],
    [
      'post_send',
      'post-send action',
      action && reference
        ? () => runPostSendAction(action, originalAccountOf(job, reference), reference)
        : null,
    ],
  ]
  for (const [phase, label, run] of phases) {
    if (!run || job[`${phase}_done`]) continue
    const result = await guarded(`[SentCopy] Job ${job.id}: the ${label} failed:`, async () => run(), false)
    if (result === 'later') return `${label} waits for a queued move`
    if (result !== true) {
      const attempts = job[`${phase}_attempts`] + 1
      updateJob(job, { [`${phase}_attempts`]: attempts })
      if (attempts < MAX_PHASE_ATTEMPTS)
        return `${label} ${result === 'renumbered' ? 'waits for the folder resync' : 'pending'}`
      console.warn(`[SentCopy] Job ${job.id}: giving up on the ${label}`)
    }
    updateJob(job, { [`${phase}_done`]: 1 })
  }
  return null
}

/** Also in the account that the answer left from: others may share that one, and see there what is still open. */
async function markWhereItLies(
  job: SentCopyJob,
  reference: string,
  flag: Parameters<typeof markByMessageId>[2],
): Promise<PhaseResult> {
  const { mail_account_id: sender } = job
  const original = originalAccountOf(job, reference)
  const isElsewhereToo = sender !== original && findOriginalAccountId(sender, reference) === sender
  const isMarkedThere = !isElsewhereToo || (await markByMessageId(sender, reference, flag))
  const result = await markByMessageId(original, reference, flag)
  return result === true ? isMarkedThere : result
}

async function markRedirected(pid: number): Promise<PhaseResult> {
  const outcome = await markRedirectedKeywordOnServer(pid)
  if (outcome === 'not-permitted')
    console.log('[SentCopy] The folder permits no keywords; $Redirected stays a local marker')
  if (outcome === 'pending-move') return 'later'
  return outcome === 'renumbered' ? outcome : outcome === 'stored' || outcome === 'not-permitted'
}

/** Fixed once it is found, so that all phases of a job work in one account. */
function originalAccountOf(job: SentCopyJob, reference: string): number {
  const found = job.original_account_id ? null : findOriginalAccountId(job.mail_account_id, reference)
  if (found) updateJob(job, { original_account_id: found })
  return job.original_account_id ?? job.mail_account_id
}
