import { watch } from 'vue'
import type { OutboxItem } from '#main/sending/channels.ts'
import { unsentToastKey } from '#main/sending/shared/noticeKeys.ts'
import { refusedInMarker } from '#main/sending/shared/rejectedRecipients.ts'
import { describeWait } from '#main/sending/shared/waitReasons.ts'
import { type NewToast, useToast } from '#pages/composables/useToast.ts'
import { translate } from '#pages/compose/translate.ts'
import { t } from '#pages/i18n.ts'
import { openedSheet, openSheet } from '../sheetViews.ts'
import { unsentMails } from './waitingWork.ts'

/** What the outbox notes in place of an error; others tell of those. */
const MARKER = /^(smtp|backup):/
const WAITS_MS = 10_000
/** From more mails that wait, one notice tells. */
const MOST_ALONE = 2
const WAITING_KEY = 'waiting-mails'

/** Whether it leaves by itself, or the user may have to change something first. */
type State = 'waits' | 'refused' | 'given up'

function stateOf({ status, attempts, last_error: error }: OutboxItem): State {
  if (status === 'failed') return 'given up'
  if (describeWait(error, translate)) return 'waits'
  return attempts > 0 || refusedInMarker(error) ? 'refused' : 'waits'
}

const reasonOf = ({ last_error: error }: OutboxItem) => describeWait(error, translate) ?? error ?? ''

/**
 * Tells of every mail that could not leave, also of one from before a restart, until the user has seen the outbox or
 * the mail is on its way again; for the main window.
 */
export function followRefusedMails(): void {
  const toast = useToast()
  /** A mail that was given up may have another reason than the refusals before. */
  const told = new Map<string, State>()
  const isShown = (key: string) => toast.toasts.some(one => one.key === key)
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
    // The next attempt says nothing yet.
    const stateNow = (key: string, mail: OutboxItem) =>
      mail.status === 'sending' ? told.get(key) : stateOf(mail)
    const waiting = [...kept].filter(([key, mail]) => stateNow(key, mail) === 'waits').map(([, mail]) => mail)
    const areMany = waiting.length > MOST_ALONE
    let hasNews = isShown(WAITING_KEY)
    for (const [key, mail] of kept) {
      if (mail.status === 'sending') continue
      const state = stateOf(mail)
      const before = told.get(key)
      told.set(key, state)
      const isCounted = areMany && state === 'waits'
      if (isCounted && before !== state) hasNews = true
      if (sheet?.id === 'outbox' || isCounted) withdraw(key)
      else if (before !== state || (state !== 'waits' && isShown(key))) tell(key, mail, state)
    }
    if (sheet?.id === 'outbox' || !areMany) withdraw(WAITING_KEY)
    else if (hasNews) tellOfMany(waiting)
  })

  function tellOfMany(mails: OutboxItem[]): void {
    const reasons = new Set(mails.map(reasonOf))
    const error = reasons.size === 1 ? [...reasons].join() : ''
    const message = t('outboxPanel.toast.manyWait', { count: mails.length, error }).trim()
    show(WAITING_KEY, { type: 'info', title: t('outboxPanel.title'), message, timeoutMs: WAITS_MS })
  }

  function tell(key: string, mail: OutboxItem, state: State): void {
    const named = mail.subject || t('outboxPanel.noSubject')
    const list = refusedInMarker(mail.last_error)
    const error = reasonOf(mail)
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
    show(key, { type, title, message, timeoutMs: state === 'waits' ? WAITS_MS : 0 })
  }

  function show(key: string, notice: NewToast): void {
    const action = { label: t('outboxPanel.title'), callback: () => openSheet('outbox') }
    // The main process may have told of it already, without the way to mend it; or some have got the mail since.
    const id = toast.add({ ...notice, key })
    toast.update(id, { ...notice, action })
  }
}
