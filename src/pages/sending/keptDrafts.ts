import type { DesktopEvents } from '#main/desktop/channels.ts'
import { openComposeWindow } from '#pages/betweenWindows/typedAhead.ts'
import { takeEarlyOffers } from '#pages/boot/earlyNotices.ts'
import { useEvent } from '#pages/composables/useEvent.ts'
import { useToast } from '#pages/composables/useToast.ts'
import { t } from '#pages/i18n.ts'

const NOTICE_MS = 8_000

/** Leads back to a mail whose window was closed before it was sent; for the main window. */
export function showKeptDrafts(): void {
  takeEarlyOffers().forEach(show)
  useEvent('offer-undo', show)
}

function show(done: Parameters<DesktopEvents['offer-undo']>[0]): void {
  if (!('draftPid' in done)) return
  const { draftPid: mailPid, mailAccountId, subject: title, message, stays } = done
  const callback = () => void openComposeWindow({ type: 'editdraft', mailPid, mailAccountId })
  const action = { label: t('messageContextMenu.open'), callback }
  useToast().add({ type: 'info', title, message, timeoutMs: stays ? 0 : NOTICE_MS, action })
}
