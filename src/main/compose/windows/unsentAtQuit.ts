import { positiveInt } from '#main/foundation/positiveInt.ts'
import { settings } from '#main/foundation/settings.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { getMainWindow, sendTo } from '#main/runtime/windowEvents.ts'
import { runWhenUnlocked } from '#main/security/AppLockMain.ts'
import { findOutboxItemForDraft } from '#main/sending/outbox/OutboxDAO.ts'
import { liesInDrafts, revisionOfDraft, subjectOfDraft } from '../drafts/draftRows.ts'
import { openComposeWindowFor } from './openComposeWindow.ts'

/**
 * Mails for which the user had pressed "Send", and which still asked something when the app ended: no subject, a missing
 * key, the master password. In Drafts they would pass for sent, so the next start opens them again.
 */
const UNSENT = 'unsentAtQuit'
/** Those whose windows were closed with the app. The next start says where they are. */
const KEPT = 'keptAtQuit'
const MOST_THAT_STAY = 2

function pidsOf(key: string): number[] {
  const pids = settings().get(key)
  return Array.isArray(pids) ? pids.flatMap(pid => positiveInt(pid) ?? []) : []
}

function note(key: string, pid: number): void {
  settings().set(key, [...new Set(pidsOf(key)).add(pid)])
}

export const noteUnsentAtQuit = (pid: number): void => note(UNSENT, pid)
export const noteKeptAtQuit = (pid: number): void => note(KEPT, pid)

export function forgetUnsentAtQuit(pid: number): void {
  settings().set(
    UNSENT,
    pidsOf(UNSENT).filter(one => one !== pid),
  )
}

export function reopenUnsentMails(): void {
  const drafts = pidsOf(UNSENT)
  if (drafts.length === 0) return
  runWhenUnlocked(async () => {
    settings().delete(UNSENT)
    for (const mailPid of drafts) {
      const draft = revisionOfDraft(mailPid)
      if (draft && !findOutboxItemForDraft(mailPid))
        await openComposeWindowFor({ type: 'editdraft', mailPid, mailAccountId: draft.accountId })
    }
  })
}

export function tellOfKeptDrafts(): void {
  const drafts = pidsOf(KEPT)
  if (drafts.length === 0) return
  runWhenUnlocked(() => {
    const page = getMainWindow()?.page
    if (!page) return
    settings().delete(KEPT)
    for (const draftPid of drafts) {
      if (!liesInDrafts(draftPid) || findOutboxItemForDraft(draftPid)) continue
      sendTo(page, 'offer-undo', {
        draftPid,
        mailAccountId: revisionOfDraft(draftPid)!.accountId,
        subject: subjectOfDraft(draftPid) || t('outboxPanel.noSubject'),
        message: t('compose.window.keptInDrafts'),
        // More would cover what the user came to read.
        stays: drafts.length <= MOST_THAT_STAY,
      })
    }
  })
}
