import { onScopeDispose, watch } from 'vue'
import { parseMailboxId } from '#main/foundation/mailboxIds.ts'
import type { ConversationMail } from '#main/threads/shared/ConversationMail.ts'
import { useSetting } from '#pages/composables/useSetting.ts'
import { entrance } from '#pages/entrance.ts'
import { noteRead } from './chosenMessage.ts'
import { readingSettings } from './settings.ts'

const SIGHT_CHECK_MS = 1000

/**
 * Marks the mails as read when the settings say so; the returned function tells of a click into them.
 * Each is looked at once, so a mail that the user marks as unread while it is open stays so.
 * One that nobody can have seen yet waits until it is in sight.
 */
export function useMarkAsRead(
  shown: () => ConversationMail[],
  mailsInSight: () => (mail: ConversationMail) => boolean,
): () => void {
  const mode = useSetting(readingSettings.markAsReadMode)
  const delaySeconds = useSetting(readingSettings.markAsReadDelaySeconds)
  const marksByItself = () => mode.value === 'delay' || mode.value === 'both'
  const known = new Set<number>()
  const waiting = new Set<number>()
  let timer: ReturnType<typeof setTimeout> | undefined

  function look(marks = marksByItself()): void {
    clearTimeout(timer)
    const isInSight = mailsInSight()
    const { later = [], now = [] } = Object.groupBy(
      shown().filter(mail => waiting.has(mail.pid)),
      mail => (isInSight(mail) ? 'now' : 'later'),
    )
    noteRead(now)
    const mails = now.filter(mail => mail.awaitsReading)
    waiting.clear()
    for (const { pid } of marks ? later : [...later, ...mails]) waiting.add(pid)
    if (later.length > 0) timer = setTimeout(lookWhenInFront, SIGHT_CHECK_MS)
    if (!marks || mails.length === 0) return
    window.emailAPI
      .setMailsAsSeenOrUnseen(
        'seen',
        mails.map(mail => mail.uid),
        mails.map(mail => mail.mail_account_id),
        mails.map(mail => parseMailboxId(mail.mailbox_id)?.path ?? ''),
        mails.map(mail => mail.pid),
      )
      .catch(error => console.error('The mails could not be marked as read:', error))
  }

  /** Asks again and again: the window gets no event when the focus returns into a mail's frame. */
  function lookWhenInFront(): void {
    if (document.hasFocus()) look()
    else timer = setTimeout(lookWhenInFront, SIGHT_CHECK_MS)
  }

  // Nobody reads what arrives behind the lock screen, or what opens or joins by itself while the user is elsewhere.
  watch(
    [shown, () => entrance.isLocked],
    ([mails, isLocked]) => {
      const isOpenedByUser = known.size === 0 && document.hasFocus()
      const added = isLocked ? [] : mails.filter(mail => !known.has(mail.pid))
      for (const mail of added) {
        known.add(mail.pid)
        if (mail.awaitsReading) waiting.add(mail.pid)
      }
      if (!added.some(mail => mail.awaitsReading)) return
      clearTimeout(timer)
      timer = setTimeout(isOpenedByUser ? look : lookWhenInFront, delaySeconds.value * 1000)
    },
    { immediate: true },
  )
  onScopeDispose(() => clearTimeout(timer))

  return () => {
    if (mode.value === 'click' || mode.value === 'both') look(true)
  }
}
