import { t } from '#main/i18n/mainI18n.ts'
import type { Toast } from '#main/runtime/channels.ts'
import { broadcast, getMainWindow, sendTo } from '#main/runtime/MainProcessHelper.ts'

/** Tells the user what became of a compose window whose page crashed. */
export function showComposeCrashNotice(notice: 'reopened' | 'inDrafts' | 'noDraft'): void {
  const toast: Toast = {
    type: notice === 'reopened' ? 'warning' : 'error',
    title: t('compose.crashed.title'),
    message: t(`compose.crashed.${notice}`),
  }
  const page = getMainWindow()?.page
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
