import { watch } from 'vue'
import { unsentToastKey } from '#main/sending/shared/noticeKeys.ts'
import { refusedInMarker } from '#main/sending/shared/rejectedRecipients.ts'
import { useQuery } from '#pages/composables/useQuery.ts'
import { useToast } from '#pages/composables/useToast.ts'
import { t } from '#pages/i18n.ts'
import { openedSheet, openSheet } from '../sheetViews.ts'

/** What the outbox notes in place of an error; others tell of those. */
const MARKER = /^(smtp|backup):/

/**
 * Tells of every mail that was refused, also of one from before a restart, until the user has seen the outbox or
 * the mail is on its way again; for the main window.
 */
export function followRefusedMails(): void {
  const toast = useToast()
  /** And whether the mail was given up by then: that may have another reason than the refusals before. */
  const told = new Map<string, boolean>()
  const { data: mails } = useQuery(() => window.channelAPI.invoke('outbox:list'), {
    staleOn: ['outbox:changed'],
    initial: [],
  })
  const withdraw = (key: string) => {
    const shown = toast.toasts.find(one => one.key === key)
    if (shown) toast.remove(shown.id)
  }

  watch([mails, openedSheet], ([mails, sheet]) => {
    const refused = new Map(
      mails
        .filter(({ last_error: error }) => error && !MARKER.test(error))
        .map(mail => [unsentToastKey(mail.id), mail]),
    )
    for (const key of [...told.keys()]) if (!refused.has(key) && told.delete(key)) withdraw(key)
    for (const [key, { subject, status, last_error }] of refused) {
      const isGivenUp = status === 'failed'
      if (sheet?.id === 'outbox') withdraw(key)
      else if (told.get(key) !== isGivenUp || toast.toasts.some(one => one.key === key)) {
        const named = subject || t('outboxPanel.noSubject')
        const list = refusedInMarker(last_error)
        const title = t(list ? 'compose.send_.partialTitle' : 'outboxPanel.toast.sendFailedTitle')
        const message = list
          ? t('outboxPanel.toast.partialMessage', { subject: named, list })
          : t('outboxPanel.toast.sendFailedMessage', { subject: named, error: last_error ?? '' })
        const action = { label: t('outboxPanel.title'), callback: () => openSheet('outbox') }
        // The main process may have told of it already, without the way to mend it; or some have got the mail since.
        const id = toast.add({ type: list ? 'warning' : 'error', key, title, message })
        toast.update(id, { message, action, timeoutMs: 0 })
      }
      told.set(key, isGivenUp)
    }
  })
}
