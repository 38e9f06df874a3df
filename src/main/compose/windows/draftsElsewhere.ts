import { requestAccountSync } from '#main/connections/AccountSyncSoon.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { sendTo } from '#main/runtime/windowEvents.ts'
import type { AppWindow } from '#platform/types.ts'
import { revisionOfDraft } from '../drafts/draftRows.ts'
import { draftHeldBy, draftWindowFor } from './DraftWindowRegistry.ts'

/**
 * A draft that is open here may be changed, sent or deleted on another device. Its window keeps the text, and says so: the
 * user could send a second mail, or an older text.
 */

const SETTLE_MS = 200

/** For a window that opens or gets the focus: the user may come from another device. */
export function lookForChangesElsewhere(window: AppWindow): void {
  const draft = revisionOfDraft(draftHeldBy(window) ?? 0)
  // A folder that was synced within the last minute is passed over.
  if (draft?.uid) requestAccountSync(draft.accountId, { folders: [draft.mailboxPath], settleMs: SETTLE_MS })
}

/** The draft's copy has left the server, and not by this device. */
export function tellOfChangeElsewhere(pid: number): void {
  const page = draftWindowFor(pid)?.page
  if (!page) return
  sendTo(page, 'show-toast', {
    type: 'warning',
    title: '',
    message: t('compose.window.changedElsewhere'),
    key: 'draft-changed-elsewhere',
    timeoutMs: 0,
  })
}
