/*
 * Tells the windows about changed tags, by a translated toast or by two broadcasts, the second one
 * delayed.
 */
import { type KeyEnding, t } from '#main/i18n/mainI18n.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'

const MAIL_REFRESH_DELAY_MS = 500

type ToastKey = Extract<KeyEnding<'mailActions.toasts.'>, `tag${string}`>

export function showTagToast(
  type: 'success' | 'info' | 'warning' | 'error',
  title: Extract<ToastKey, `${string}Title`>,
  message: Exclude<ToastKey, `${string}${'Title' | 'One' | 'Many'}`>,
  params: { tag?: string; label?: string; target?: string; count?: number },
): void {
  // The caller's params come last and replace the defaults, which fill in whatever it left out.
  broadcast('show-toast', {
    type,
    title: t(`mailActions.toasts.${title}`),
    message: t(`mailActions.toasts.${message}`, { tag: '', label: '', target: '', count: 0, ...params }),
  })
}

/** For a change that the mail lists show too. */
export function announceCatalogueChange(): void {
  broadcast('mail-tags-updated')
  // Each call sets its own timer, so two calls bring two refreshes.
  setTimeout(() => broadcast('refresh-all-mail-data-from-db'), MAIL_REFRESH_DELAY_MS).unref()
}
