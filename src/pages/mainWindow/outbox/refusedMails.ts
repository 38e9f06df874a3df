import { watch } from 'vue'
import type { OutboxItem } from '#main/sending/channels.ts'
import { unsentToastKey } from '#main/sending/shared/noticeKeys.ts'
import { refusedInMarker } from '#main/sending/shared/rejectedRecipients.ts'
import { describeWait } from '#main/sending/shared/waitReasons.ts'
import { useToast } from '#pages/composables/useToast.ts'
import { translate } from '#pages/compose/translate.ts'
import { t } from '#pages/i18n.ts'
import { openedSheet, openSheet } from '../sheetViews.ts'
import { unsentMails } from './waitingWork.ts'

/** What the outbox notes in place of an error; others tell of those. */
const MARKER = /^(smtp|backup):/
const WAITS_MS = 10_000

/** Whether it leaves by itself, or the user may have to change something first. */
type State = 'waits' | 'refused' | 'given up'

function stateOf({ status, attempts, last_error: error }: OutboxItem): State {
  if (status === 'failed') return 'given up'
  if (describeWait(error, translate)) return 'waits'
  return attempts > 0 || refusedInMarker(error) ? 'refused' : 'waits'
}

/**
 * Tells of every mail that could not leave, also of one from before a restart, until the user has seen the outbox or
 * the mail is on its way again; for the main window.
 */
export function followRefusedMails(): void {
  const toast = useToast()
  /** A mail that was given up may have another reason than the refusals before. */
  const told = new Map<string, State>()
  const withdraw = (key: string) => {
    const shown = toast.toasts.find(one => one.key === key)
    if (shown) toast.remove(shown.id)
  }

  watch([unsentMails, openedSheet], ([mails, sheet]) => {
    const kept = new Map(
      mails
        .filter(({ last_error: error }) => error && !MARKER.test(error))
        .map(mail => [unsentToastKey(mail.id), mail]),
    )
    for (const key of [...told.keys()]) if (!kept.has(key) && told.delete(key)) withdraw(key)
    for (const [key, mail] of kept) {
      // The next attempt says nothing yet.
      if (mail.status === 'sending') continue
      const state = stateOf(mail)
      const before = told.get(key)
      told.set(key, state)
      if (sheet?.id === 'outbox') withdraw(key)
      else if (before !== state || (state !== 'waits' && toast.toasts.some(one => one.key === key)))
        tell(key, mail, state)
    }
  })

  function tell(key: string, { subject, last_error }: OutboxItem, state: State): void {
    const named = subject || t('outboxPanel.noSubject')
    const list = refusedInMarker(last_error)
    const error = describeWait(last_error, translate) ?? last_error ?? ''
    const [type, title, message] = list
      ? ([
          'warning',
          t('compose.send_.partialTitle'),
          t('outboxPanel.toast.partialMessage', { subject: named, list }),
        ] as const)
      : state === 'waits'
        ? ([
            'info',
            t('compose.window.queuedTitle'),
            t('outboxPanel.toast.waitsMessage', { subject: named, error }),
          ] as const)
        : ([
            'error',
            t('outboxPanel.toast.sendFailedTitle'),
            t('outboxPanel.toast.sendFailedMessage', { subject: named, error }),
          ] as const)
    const action = { label: t('outboxPanel.title'), callback: () => openSheet('outbox') }
    // The main process may have told of it already, without the way to mend it; or some have got the mail since.
    const id = toast.add({ type, key, title, message })
    toast.update(id, { type, title, message, action, timeoutMs: state === 'waits' ? WAITS_MS : 0 })
  }
}
