import { MailMinus, MailWarning, Trash2 } from 'lucide'
import { ref } from 'vue'
import type { Newsletter, UnsubscribeOutcome } from '#main/bodies/channels.ts'
import { listAddressOf } from '#main/bodies/shared/listAddress.ts'
import { hasMailFlag } from '#main/foundation/flags/flagLists.ts'
import { offlineText } from '#pages/composables/useOnlineState.ts'
import { useQuery } from '#pages/composables/useQuery.ts'
import { useToast } from '#pages/composables/useToast.ts'
import { findAccount } from '#pages/folders/folderTree.ts'
import { t } from '#pages/i18n.ts'
import type { NoticeSource } from './notice.ts'

export const bounceNotice: NoticeSource =
  ({ mail }) =>
  () => {
    const { is_bounce, bounce_type, dsn_status, original_recipient, bounce_reason, dsn_code } = mail.value
    if (!is_bounce) return null
    const reason = bounce_reason || dsn_code
    // A server that has given up may have done so because of a full mailbox.
    const kind = bounce_type === 'soft' && dsn_status !== 'failed' ? 'soft' : 'hard'
    return {
      icon: MailWarning,
      tone: kind === 'soft' ? 'warning' : 'danger',
      label: t(`reading.bounce.${kind}Label`),
      text: t(`reading.bounce.${kind}`, {
        recipient: original_recipient ?? t('reading.bounce.someRecipient'),
      }),
      // Anybody can write a report, and what he likes into it.
      details: reason ? [t('reading.bounce.reason', { reason })] : [],
    }
  }

export const deletedMarkNotice: NoticeSource = ({ mail }) => {
  const isCleared = ref(false)

  async function clear(): Promise<void> {
    const answer = await window.emailAPI.clearDeletedMark(mail.value.pid)
    if (answer === 'cleared') isCleared.value = true
    else if (answer === 'offline') useToast().warning(offlineText(t('reading.deletedMark.offline')))
    else useToast().warning(t(`reading.deletedMark.${answer}`))
  }

  return () => {
    if (isCleared.value || !hasMailFlag(mail.value.flags, 'deleted')) return null
    return {
      icon: Trash2,
      tone: 'warning',
      label: t('reading.deletedMark.label'),
      text: t('reading.deletedMark.text'),
      actions: [{ label: t('reading.deletedMark.keep'), run: clear }],
    }
  }
}

/** Some issues are on their way already. What comes later shows that the sender knows of nothing. */
const LAST_ISSUES_MS = 3 * 24 * 60 * 60_000

/** Also what was left on a page that the user may never have finished, or by a request that the sender ignores. */
export const canBeLeft = ({ is_unsubscribed, unsubscribed_at, last_seen_date }: Newsletter): boolean =>
  !is_unsubscribed || last_seen_date > Number(unsubscribed_at) + LAST_ISSUES_MS

export const unsubscribeNotice: NoticeSource = ({ mail }) => {
  const { pid, is_newsletter } = mail.value
  const { data: newsletter } = useQuery(
    async () => (is_newsletter ? window.newsletterAPI.getByMail(pid) : null),
    { staleOn: ['newsletter-updated'] },
  )
  const unsubscribe = async () =>
    tellUnsubscribeOutcome(await window.newsletterAPI.unsubscribeFromMail(mail.value.pid))

  return () => {
    // Whether the sender really signed the way out is read from the mail on its server.
    const isLocal = findAccount(mail.value.mail_account_id)?.account_type === 'local'
    if (isLocal || !mail.value.is_newsletter || newsletter.value === undefined) return null
    if (newsletter.value && !canBeLeft(newsletter.value)) return null
    // Colleagues who write through the list of their team send no newsletter.
    const isOfList = newsletter.value && listAddressOf(newsletter.value) !== newsletter.value.sender_email
    return {
      icon: MailMinus,
      label: t(isOfList ? 'reading.unsubscribe.listLabel' : 'reading.unsubscribe.label'),
      text: t('reading.unsubscribe.text'),
      actions: [{ label: t('reading.unsubscribe.action'), run: unsubscribe }],
      isQuiet: true,
    }
  }
}

export function tellUnsubscribeOutcome(outcome: UnsubscribeOutcome): void {
  if (outcome.success) useToast().success(t(`reading.unsubscribe.done.${outcome.method}`))
  else
    useToast().warning(
      `${t(`reading.unsubscribe.failed.${outcome.reason}`)} ${t('reading.unsubscribe.instead')}`,
    )
}
