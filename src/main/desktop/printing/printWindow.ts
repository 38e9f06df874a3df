import { guarded } from '#main/foundation/failures.ts'
import type { Handlers } from '#main/runtime/requests.ts'
import { staticWindowWebPreferences } from '#main/runtime/secureWebPreferences.ts'
import { onAppLocked, refuseWhileLocked } from '#main/security/AppLockMain.ts'
import { allowRemotePicturesBy } from '#main/security/remotePictures.ts'
import type { Page } from '#platform/types.ts'
import { windows } from '#platform/windows.ts'
import { buildPrintDocument } from './printDocument.ts'
import { allowedPictureAddress, type PrintJob, parsePrintMailPayload } from './printJob.ts'

/** The print dialog stands inside this window. */
const PRINT_WINDOW_SIZE = { width: 1_000, height: 720 }

export const printRequests = {
  'print-mail': (_event, payload) => {
    const job = parsePrintMailPayload(payload)
    return job && !refuseWhileLocked() ? printMailDocument(job) : false
  },
} satisfies Handlers

/** Shows the print dialog. Never rejects. */
function printMailDocument(job: PrintJob): Promise<boolean> {
  return guarded(
    'print-mail error:',
    () => withPrintWindow(job, { offscreen: false }, page => page.print()),
    false,
  )
}

/** A4. The body need not be cleaned: nothing in it can run, and it loads only the pictures of the job's sources. */
export function renderMailPdf(job: PrintJob): Promise<Buffer> {
  return withPrintWindow(job, { offscreen: true }, page => page.printToPDF())
}

/** The document is served from memory, so no readable copy of the mail touches the disk. */
async function withPrintWindow<T>(
  job: PrintJob,
  { offscreen }: { offscreen: boolean },
  use: (page: Page) => Promise<T>,
): Promise<T> {
  const window = windows.create({
    ...PRINT_WINDOW_SIZE,
    page: staticWindowWebPreferences({ javascript: false, offscreen }),
  })
  // The dialog of a minimized window would stay open, with a picture of the mail.
  const stopWatching = offscreen ? () => {} : onAppLocked(() => window.destroy())
  try {
    window.page.setWindowOpenHandler(() => {})
    window.page.on('will-frame-navigate', event => event.preventDefault())
    allowRemotePicturesBy(window.page, address => allowedPictureAddress(address, job))
    await window.loadHTML(buildPrintDocument(job))
    return await use(window.page)
  } finally {
    stopWatching()
    window.destroy()
  }
}
