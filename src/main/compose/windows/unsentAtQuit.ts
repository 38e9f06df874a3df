import { positiveInt } from '#main/foundation/positiveInt.ts'
import { settings } from '#main/foundation/settings.ts'
import { runWhenUnlocked } from '#main/security/AppLockMain.ts'
import { findOutboxItemForDraft } from '#main/sending/outbox/OutboxDAO.ts'
import { revisionOfDraft } from '../drafts/draftRows.ts'
import { openComposeWindowFor } from './openComposeWindow.ts'

/**
 * Mails for which the user had pressed "Send", and which still asked something when the app ended: no subject, a missing
 * key, the master password. In Drafts they would pass for sent, so the next start opens them again.
 */

const KEY = 'unsentAtQuit'

function unsentPids(): number[] {
  const pids = settings().get(KEY)
  return Array.isArray(pids) ? pids.flatMap(pid => positiveInt(pid) ?? []) : []
}

export function noteUnsentAtQuit(pid: number): void {
  settings().set(KEY, [...unsentPids(), pid])
}

export function forgetUnsentAtQuit(pid: number): void {
  settings().set(
    KEY,
    unsentPids().filter(one => one !== pid),
  )
}

export function reopenUnsentMails(): void {
  const drafts = unsentPids()
  if (drafts.length === 0) return
  runWhenUnlocked(async () => {
    settings().delete(KEY)
    for (const mailPid of drafts) {
      const draft = revisionOfDraft(mailPid)
      if (draft && !findOutboxItemForDraft(mailPid))
        await openComposeWindowFor({ type: 'editdraft', mailPid, mailAccountId: draft.accountId })
    }
  })
}
