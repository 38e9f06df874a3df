/*
 * Collects announced mails by account and shows them once the account has been quiet for a moment,
 * or after a fixed longest wait. A small burst gives one notification for each mail and a larger
 * one a single summary, with one sound either way. The buttons and the reply field of a single
 * notification act on the notice it was made from. The reply actions come from outside and have to
 * be provided before a user can press reply.
 */
import { accountToastLabel } from '#main/foundation/addresses/accountNotices.ts'
import {
  cleanDisplayText,
  nameStandingAlone,
  visibleDisplayText,
} from '#main/foundation/addresses/displayTexts.ts'
import { guarded } from '#main/foundation/failures.ts'
import { readSetting } from '#main/foundation/settings.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { findAccount } from '#main/localCopy/accounts/MailAccountDAO.ts'
import { MAX_BODY_CHARS, showNotification } from '#main/runtime/SystemNotifications.ts'
import { isAppLocked, notificationTextWhileLocked } from '#main/security/AppLockMain.ts'
import { bounceAppIcon } from '../badge/UnreadBadge.ts'
import { notificationSettings } from '../settings.ts'
import { playNewMailSound } from '../sounds.ts'
import { moveFromNotification } from './notificationMoves.ts'

/**
 * Each further mail starts this wait again, within the longest wait below.
 */
const BURST_SETTLE_MS = 800
const BURST_MAX_WAIT_MS = 4_000
/**
 * Three mails still give three notifications, and four give one summary.
 */
const SUMMARY_FROM = 4
/**
 * The names serve as keys of both the settings and the translations, and their order is the order
 * of the buttons.
 */
const BUTTONS = ['archive', 'delete', 'junk', 'reply'] as const

/** A mail as it arrived, which may be hours before a button of its notification is pressed. */
export interface Notice {
  accountId: number
  /**
   * May be out of date by the time a button is pressed, as the mail can have been moved or deleted
   * since.
   */
  pid: number
  /**
   * Empty when the mail has none.
   */
  messageId: string
  subject: string
  fromName: string
  fromAddress: string
  preview: string
  encrypted: boolean
  toAddresses: string[]
  ccAddresses: string[]
  replyToAddresses: string[]
}

interface ReplyActions {
  openWindow(notice: Notice): unknown
  send(notice: Notice, typed: string): unknown
}

/**
 * Unset until provideNoticeReplies has run, and used only when the user acts on a notification.
 */
let reply: ReplyActions

/** The sending of mail itself announces new mail, so it cannot be called from here. */
export function provideNoticeReplies(actions: ReplyActions): void {
  reply = actions
}

/** By account. */
const bursts = new Map<number, { notices: Notice[]; firstAt: number; timer?: NodeJS.Timeout }>()

/** Waits a moment for more mail of the account, so that many mails give one summary and one sound. */
export function queueNotice(notice: Notice): void {
  const { accountId } = notice
  const burst = bursts.get(accountId) ?? { notices: [], firstAt: performance.now() }
  bursts.set(accountId, burst)
  burst.notices.push(notice)
  clearTimeout(burst.timer)
  // A burst that began 3,500 ms ago waits min(800, 500) = 500 ms more, so a steady stream of mail
  // cannot put off the notification for ever. Past 4,000 ms the difference is negative and becomes
  // 0.
  const wait = Math.max(0, Math.min(BURST_SETTLE_MS, burst.firstAt + BURST_MAX_WAIT_MS - performance.now()))
  // Unref keeps a waiting burst from holding the process open.
  burst.timer = setTimeout(flushBurst, wait, accountId, burst.notices).unref()
}

function flushBurst(accountId: number, notices: Notice[]): void {
  // Removed before anything is shown, so the next mail starts a new burst even if showing this one
  // fails.
  bursts.delete(accountId)
  // Guarded on its own, so a failure here still leaves the sound and the icon to follow.
  guarded('[new-mail] showing the notification failed:', () => {
    if (notices.length >= SUMMARY_FROM) showSummary(accountId, notices.length)
    else notices.forEach(showSingle)
  })
  playNewMailSound()
  guarded('[badge] bounce failed:', bounceAppIcon)
}

function showSummary(accountId: number, count: number): void {
  const account = findAccount(accountId)
  const title = t('notifications.newEmailsSummary', { count })
  const body = accountToastLabel(accountId, account?.name || account?.email_address)
  // Silent because flushBurst plays the sound itself. While the app is locked the count may show,
  // but not the account.
  showNotification('new-mail', 'main-window', {
    ...notificationTextWhileLocked({ title, body }, { title }),
    silent: true,
  })
}

function showSingle(notice: Notice): void {
  const fallback = t('notifications.newEmailFallbackTitle')
  const name = nameStandingAlone({ name: notice.fromName, address: notice.fromAddress })
  const prefersName = readSetting(notificationSettings.preferSenderName)
  // The address is shown unless the user prefers names. If nothing of it is visible, the name
  // takes its place, and the title below falls back to a general text if that is empty too.
  const sender = (!prefersName && visibleDisplayText(notice.fromAddress)) || name
  const text = notice.encrypted ? t('notifications.encryptedMailBody') : cleanDisplayText(notice.preview)
  // An empty text line is dropped, so a mail without a preview shows its subject alone.
  const body = [visibleDisplayText(notice.subject) || fallback, text]
    .filter(Boolean)
    .join('\n')
    .slice(0, MAX_BODY_CHARS)

  // Read when the notification is made: one shown while the app is locked has neither buttons nor
  // a reply field.
  const isActive = !isAppLocked() && readSetting(notificationSettings.showActionButtons)
  const buttons = BUTTONS.filter(button => isActive && readSetting(notificationSettings[button]))
  const takesReply = isActive && readSetting(notificationSettings.inlineReply)
  const notification = showNotification('new-mail', notice, {
    ...notificationTextWhileLocked({ title: sender || fallback, body }, { title: fallback }),
    silent: true,
    actions: buttons.map(button => t(`notifications.actions.${button}`)),
    replyPlaceholder: takesReply ? t('notifications.actions.replyPlaceholder') : undefined,
  })
  // The index counts the buttons shown, not all that exist. With delete switched off, index 1 is
  // junk, so the lookup has to use the filtered list.
  notification.on('action', index => {
    const button = buttons[index]
    if (button === 'reply') reply.openWindow(notice)
    else if (button) void moveFromNotification(button, notice)
  })
  notification.on('reply', typed => void reply.send(notice, typed))
}
