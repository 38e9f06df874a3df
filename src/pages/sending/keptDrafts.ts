import { useEvent } from '#pages/composables/useEvent.ts'
import { useToast } from '#pages/composables/useToast.ts'
import { t } from '#pages/i18n.ts'
import { openComposeWindow } from '#pages/typedAhead.ts'

const NOTICE_MS = 8_000

/** Leads back to a mail whose window was closed before it was sent; for the main window. */
export function showKeptDrafts(): void {
  useEvent('offer-undo', done => {
    if (!('draftPid' in done)) return
    const { draftPid: mailPid, mailAccountId, subject: title, message } = done
    const callback = () => void openComposeWindow({ type: 'editdraft', mailPid, mailAccountId })
    const action = { label: t('messageContextMenu.open'), callback }
    useToast().add({ type: 'info', title, message, timeoutMs: NOTICE_MS, action })
  })
}
