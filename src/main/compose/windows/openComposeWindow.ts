import { positiveInt } from '#main/foundation/positiveInt.ts'
import { isFromSharedAlias } from '#main/localCopy/mails/sharedSender.ts'
import { refuseWhileLocked } from '#main/security/AppLockMain.ts'
import { contentProtection } from '#main/sending/protection/confidential.ts'
import type { AppWindow } from '#platform/types.ts'
import type { ComposePayload } from '../channels.ts'
import { createComposeMailWindow } from '../composeWindows/createComposeMailWindow.ts'
import { raiseWindowDraftProtection, storedDraftCryptoChoice } from '../drafts/draftProtection.ts'
import { subjectOfDraft } from '../drafts/draftRows.ts'
import { bringDraftWindowToFront, claimDraftWindow } from './DraftWindowRegistry.ts'
import { lookForChangesElsewhere } from './draftsElsewhere.ts'
import { prepareDraftForEditing } from './editDraftGate.ts'

/** Opens at most one window, and says whether it does. Where a draft cannot be opened, a toast says why. */
export async function openComposeWindowFor(payload: ComposePayload): Promise<boolean> {
  if (refuseWhileLocked()) return false
  const draftPid = payload?.type === 'editdraft' && positiveInt(payload.mailPid)
  if (!draftPid) {
    createComposeWindowOnContent(payload)
    return true
  }
  if (bringDraftWindowToFront(draftPid) || !(await prepareDraftForEditing(draftPid))) return false
  // The gate may have waited for the network.
  if (refuseWhileLocked() || bringDraftWindowToFront(draftPid)) return false
  const draftProtection = contentProtection({ draftPid })
  const window = createComposeMailWindow({
    ...payload,
    threadSubject: subjectOfDraft(draftPid),
    draftProtection,
    draftCryptoChoice: storedDraftCryptoChoice(draftPid),
  })
  claimDraftWindow(draftPid, window)
  raiseWindowDraftProtection(window, draftProtection)
  lookForChangesElsewhere(window)
  return true
}

/** A window that is not on a draft. One on encrypted content protects every draft that it saves. */
export function createComposeWindowOnContent(payload: ComposePayload): AppWindow {
  const sourcePid = payload && 'mailPid' in payload ? payload.mailPid : null
  const draftProtection =
    (sourcePid && contentProtection({ sourcePid })) || (payload?.draftProtection ?? null)
  const added = {
    ...(draftProtection && { draftProtection }),
    ...(sourcePid && isFromSharedAlias(sourcePid) && { isFromSharedAlias: true }),
  }
  const window = createComposeMailWindow(payload && { ...payload, ...added })
  raiseWindowDraftProtection(window, draftProtection)
  return window
}
