import { db } from '#main/database/sqliteDatabase.ts'
import type { Subsystem } from '#main/runtime/requests.ts'
import { sendTo } from '#main/runtime/windowEvents.ts'
import type { AppWindow } from '#platform/types.ts'
import type { ComposeSnapshot, DraftSaveResult } from '../channels.ts'
import { draftFrom, saveDraftForSessionEnd } from '../drafts/saveDraft.ts'
import { suspendDraftUploadsForExit } from '../upload/uploadState.ts'
import { openComposeWindows, senderComposeWindow } from './DraftWindowRegistry.ts'

/**
 * A page that crashes, and a session that the system ends, leave no time to ask a window to
 * save. So each compose window hands over, after every change, what its save would write.
 */

const snapshots = new WeakMap<AppWindow, ComposeSnapshot>()

export const snapshotMessages = {
  'compose:session-end-snapshot': (event, { payload, draftPid, onlyIfLost }) => {
    const window = senderComposeWindow(event)
    if (!window) return
    // No snapshot forces an upload.
    const { forceAppend: _, ...held } = draftFrom(event.page, payload)
    snapshots.set(window, { payload: held, draftPid, onlyIfLost })
  },
  'compose:session-end-snapshot:clear': event => {
    const window = senderComposeWindow(event)
    if (window) snapshots.delete(window)
  },
} satisfies Subsystem<object>['messages']

/** Runs a save that a window asked for. What the window had handed over before is older, and must not replace it. */
export async function saveAfterSnapshot(
  window: AppWindow | null,
  save: () => Promise<DraftSaveResult>,
): Promise<DraftSaveResult> {
  const before = window && snapshots.get(window)
  const result = await save()
  if (before && result.ok) before.onlyIfLost = true
  return result
}

/** The system asks whether the session may end. */
export function requestSessionEndSnapshots(): void {
  for (const { page } of openComposeWindows())
    if (!page.isDestroyed()) sendTo(page, 'compose:session-end-snapshot:now')
}

/** The process ends as soon as this returns, so the drafts stay local until the next start. */
export function saveSessionEndDrafts(): void {
  suspendDraftUploadsForExit()
  const outcomes = openComposeWindows()
    .map(saveHeldDraftOf)
    .filter(outcome => outcome !== 'none')
  const saved = outcomes.filter(outcome => outcome === 'saved').length
  if (outcomes.length > 0)
    console.log(
      `[SessionEndDrafts] saved ${saved} of ${outcomes.length} compose window(s) as drafts at the end of the session`,
    )
}

/** Each snapshot is saved once. Never throws. */
export function saveHeldDraftOf(window: AppWindow): 'saved' | 'failed' | 'none' {
  const snapshot = snapshots.get(window)
  snapshots.delete(window)
  if (!snapshot || !db?.open) return 'none'
  try {
    if (saveDraftForSessionEnd(window, snapshot)) return 'saved'
    console.error('[SessionEndDrafts] what a compose window held could not be saved')
  } catch (error) {
    console.error('[SessionEndDrafts] saving what a compose window held failed:', error)
  }
  return 'failed'
}
