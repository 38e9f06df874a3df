import { getDraftAttachmentsForPrefill } from '#main/attachments/rows/DraftAttachmentsDAO.ts'
import type { Handlers } from '#main/runtime/requests.ts'
import { retryAllDrafts } from '../upload/draftRetry.ts'
import { countDraftsOwedToServer } from '../upload/owedDrafts.ts'
import { flushDraftUploadOnClose } from '../upload/uploadGate.ts'
import { senderComposeWindow } from '../windows/DraftWindowRegistry.ts'
import { saveAfterSnapshot } from '../windows/SessionEndDrafts.ts'
import { noteUnsentAtQuit } from '../windows/unsentAtQuit.ts'
import { deleteDraftEverywhere, discardDraft } from './deleteDraft.ts'
import { draftFrom, saveChangedDraft, saveNewDraft } from './saveDraft.ts'

export const draftRequests = {
  'save-draft-mail': (event, draft) => {
    const window = senderComposeWindow(event)
    return saveAfterSnapshot(window, () => saveNewDraft(draftFrom(event.page, draft), window))
  },
  'update-draft-mail': (event, draft) => {
    const window = senderComposeWindow(event)
    return saveAfterSnapshot(window, () => saveChangedDraft(draftFrom(event.page, draft), window))
  },
  'delete-draft-mail': (_event, pid) => deleteDraftEverywhere(pid),
  'discard-draft-mail': (_event, pid) => {
    void discardDraft(pid)
    return true
  },
  // No fallback to false: the window would close, and it may have the only copy of its text.
  'flush-draft-upload': (_event, pid) => flushDraftUploadOnClose(Number(pid)),
  'draft:unsent-at-quit': (_event, pid) => noteUnsentAtQuit(Number(pid)),
  // No fallback to an empty list: the window's next save would drop the draft's files.
  'get-draft-attachments-for-prefill': (_event, pid) => getDraftAttachmentsForPrefill(pid),
  'draft-sync:unsynced-count': () => countDraftsOwedToServer(),
  'draft-sync:retry-all': () => retryAllDrafts(),
} satisfies Handlers
