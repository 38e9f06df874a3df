import { setImmediate as nextTurn } from 'node:timers/promises'
import { guarded } from '#main/foundation/failures.ts'
import { wallAgeMs } from '#main/foundation/wallClock.ts'
import { t } from '#main/i18n/mainI18n.ts'
import type { Toast } from '#main/runtime/channels.ts'
import { isLeaving } from '#main/runtime/exitState.ts'
import { broadcast, getMainWindow, sendTo } from '#main/runtime/windowEvents.ts'
import { runWhenUnlocked } from '#main/security/AppLockMain.ts'
import { findOutboxItemForDraft } from '#main/sending/outbox/OutboxDAO.ts'
import type { AppWindow } from '#platform/types.ts'
import { revisionOfDraft } from '../drafts/draftRows.ts'
import { isDraftDeleted } from '../upload/uploadState.ts'
import { draftHeldBy, draftWindowFor } from './DraftWindowRegistry.ts'
import { openComposeWindowFor } from './openComposeWindow.ts'
import { saveHeldDraftOf } from './SessionEndDrafts.ts'

/** A draft that crashes its page by itself would otherwise open and crash forever. */
const RECRASH_GUARD_MS = 120_000

const reopenedAt = new Map<number, number>()

/** Saves what the page had handed over, ends its window and opens the draft in a new one. */
export async function recoverCrashedComposeWindow(window: AppWindow): Promise<void> {
  // First, while the window exists: the protection that its content needs goes with it.
  const outcome = saveHeldDraftOf(window)
  const pid = draftHeldBy(window)
  window.destroy()
  console.warn(`[ComposeCrashRecovery] snapshot: ${outcome}, draft: ${pid ?? 'none'}`)
  // The browser may have ended as a whole, and the main window hears of that next.
  await nextTurn()
  if (isLeaving()) return
  if (!pid) return showComposeCrashNotice('noDraft')
  runWhenUnlocked(async () => {
    // The mail was being sent, and the outbox tells how that ended.
    if (findOutboxItemForDraft(pid) || isDraftDeleted(pid)) return
    if (wallAgeMs(reopenedAt.get(pid) ?? 0) >= RECRASH_GUARD_MS) {
      reopenedAt.set(pid, Date.now())
      await guarded('[ComposeCrashRecovery] opening the draft again failed:', () => reopen(pid))
    }
    showComposeCrashNotice(draftWindowFor(pid) ? 'reopened' : 'inDrafts')
  })
}

async function reopen(mailPid: number): Promise<void> {
  const draft = revisionOfDraft(mailPid)
  if (draft) await openComposeWindowFor({ type: 'editdraft', mailPid, mailAccountId: draft.accountId })
}

/** Tells the user what became of a compose window whose page crashed. */
function showComposeCrashNotice(notice: 'reopened' | 'inDrafts' | 'noDraft'): void {
  const toast: Toast = {
    type: notice === 'reopened' ? 'warning' : 'error',
    title: t('compose.crashed.title'),
    message: t(`compose.crashed.${notice}`),
    // The new compose window may cover the main one, or take long to open.
    timeoutMs: 0,
  }
  const page = getMainWindow()?.page
  // The browser took it along, and it hears nothing until it is back.
  if (page?.isLoading()) page.once('did-finish-load', () => showComposeCrashNotice(notice))
  else if (page) sendTo(page, 'show-toast', toast)
  else broadcast('show-toast', toast)
}
