import { attachmentDiskName } from '#main/foundation/fileNames.ts'
import { readSetting } from '#main/foundation/settings.ts'
import {
  classifyAttachmentRisk,
  classifyContentRisk,
  sanitizeDisplayFilename,
} from '#main/mime/shared/AttachmentRisk.ts'
import { sendTo } from '#main/runtime/windowEvents.ts'
import type { Page } from '#platform/types.ts'
import { windows } from '#platform/windows.ts'
import type { OpenQuestion } from '../channels.ts'
import type { AttachmentReadRow } from '../reading/readRows.ts'
import { attachmentSettings } from '../settings.ts'

// The question before a risky file is opened. The main process asks it, so that every way of opening passes
// it; a window shows it. Whatever goes wrong on the way means "do not open".

const CONFIRM_TIMEOUT_MS = 120_000

let lastRequestId = 0
let pending: { requestId: number; settle(accepted: boolean): void } | null = null

/** Call it again with the content once that is there: then it asks about what the name did not tell. */
export async function ensureRiskyAttachmentOpenAllowed(
  { id, filename, mime_type }: Pick<AttachmentReadRow, 'id' | 'filename' | 'mime_type'>,
  page: Page | null,
  content?: Uint8Array,
): Promise<boolean> {
  const name = attachmentDiskName(filename, id)
  const byName = classifyAttachmentRisk(name, mime_type)
  if (content && byName.risky) return true
  const verdict = content ? classifyContentRisk(name, content) : byName
  if (!verdict.risky || !readSetting(attachmentSettings.confirmRiskyOpen)) return true
  const { ext, kind, maskedAs } = verdict
  return ask({ filename: sanitizeDisplayFilename(filename), ext, kind, ...(maskedAs && { maskedAs }) }, page)
}

function ask(question: Omit<OpenQuestion, 'requestId'>, asking: Page | null): Promise<boolean> {
  const page = [asking, windows.focused()?.page, ...windows.all().map(window => window.page)].find(
    candidate => candidate && !candidate.isDestroyed() && !candidate.isLoading(),
  )
  if (!page) {
    console.warn('[AttachmentOpenConfirm] no window available to confirm in; refusing to open')
    return Promise.resolve(false)
  }
  // The dialog shows one question at a time, so nobody could answer the older one any more.
  pending?.settle(false)

  return new Promise(resolve => {
    const requestId = ++lastRequestId
    const timer = setTimeout(settle, CONFIRM_TIMEOUT_MS, false)
    const stopWatching = page.on('destroyed', () => settle(false))
    function settle(accepted: boolean): void {
      clearTimeout(timer)
      stopWatching()
      pending = null
      resolve(accepted)
    }
    pending = { requestId, settle }
    try {
      sendTo(page, 'attachment:open-confirm-request', { requestId, ...question })
    } catch {
      settle(false)
    }
  })
}

/** False when no question with that number is waiting. */
export function answerOpenQuestion(accepted: unknown, requestId: unknown): boolean {
  if (pending?.requestId !== Number(requestId)) return false
  pending.settle(Boolean(accepted))
  return true
}
