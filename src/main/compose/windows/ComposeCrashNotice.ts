import { t } from '#main/i18n/mainI18n.ts'
import type { Toast } from '#main/runtime/channels.ts'
import { broadcast, getMainWindow, sendTo } from '#main/runtime/MainProcessHelper.ts'

const SCRIPTS_COME_WITHIN_MS = 3_000

/** Tells the user what became of a compose window whose page crashed. */
export function showComposeCrashNotice(notice: 'reopened' | 'inDrafts' | 'noDraft'): void {
  const toast: Toast = {
    type: notice === 'reopened' ? 'warning' : 'error',
    title: t('compose.crashed.title'),
    message: t(`compose.crashed.${notice}`),
  }
  const page = getMainWindow()?.page
  // The browser took it along, and it hears nothing until its scripts have come, too.
  if (page?.isLoading())
    return void page.once('did-finish-load', () =>
      setTimeout(showComposeCrashNotice, SCRIPTS_COME_WITHIN_MS, notice),
    )
  try {
    if (page) {
      sendTo(page, 'show-toast', toast)
      return
    }
  } catch {
    // The page went away under the send: the other windows show it.
  }
  broadcast('show-toast', toast)
}
