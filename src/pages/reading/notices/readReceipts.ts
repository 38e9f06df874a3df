import { CheckCheck, MailQuestionMark } from 'lucide'
import { computed, watch } from 'vue'
import { hasMailFlag } from '#main/foundation/flags/flagLists.ts'
import type { ReceiptMode } from '#main/sending/channels.ts'
import { useQuery } from '#pages/composables/useQuery.ts'
import { useToast } from '#pages/composables/useToast.ts'
import { t } from '#pages/i18n.ts'
import { roleOf } from '#pages/mailCommands/target.ts'
import { senderOf } from '#pages/people.ts'
import { shortTime } from '#pages/times.ts'
import type { NoticeSource } from './notice.ts'

/** Also sends the receipt unasked where the user chose that. */
export const receiptRequestNotice: NoticeSource = ({ mail }) => {
  const { pid } = mail.value
  const isRequested = computed(() => Boolean(mail.value.mdn_requested) && !mail.value.mdn_response_sent)
  const request = useQuery(async () => (isRequested.value ? window.smtpAPI.getMdnRequestState(pid) : null))

  async function send(mode: ReceiptMode): Promise<void> {
    const outcome = await window.smtpAPI.sendMdnResponse(pid, mode)
    if ('error' in outcome) useToast().error(outcome.error, t('reading.receipt.failed'))
    if (mode === 'manual') await request.reload()
  }

  async function dismiss(): Promise<void> {
    await window.smtpAPI.dismissMdnRequest(pid)
    await request.reload()
  }

  watch(
    // A reply that joins the open conversation is there before it is seen.
    () => request.data.value?.action === 'send' && hasMailFlag(mail.value.flags, 'seen'),
    isRead => isRead && send('automatic'),
  )

  return () => {
    const state = request.data.value
    if (state?.action !== 'ask') return null
    return {
      icon: MailQuestionMark,
      label: t('reading.receipt.label'),
      text: state.otherAddress
        ? t('reading.receipt.toOther', { address: state.address ?? '' })
        : t('reading.receipt.text'),
      actions: [
        { label: t('reading.receipt.send'), run: () => send('manual') },
        { label: t('reading.receipt.dismiss'), run: dismiss },
      ],
    }
  }
}

/** The receipts that came back for a mail of the user. */
export const receiptsNotice: NoticeSource = ({ mail }) => {
  const { data: receipts } = useQuery(
    async () => {
      const { has_read_receipt, message_id, mail_account_id } = mail.value
      // A receipt that was stored before the sent mail has left no mark on it.
      const isRead =
        has_read_receipt ||
        (roleOf(mail.value) === 'sent' &&
          (await window.emailAPI.getReadReceiptStatus(message_id, mail_account_id)).hasBeenRead)
      return isRead ? window.emailAPI.getReadReceiptsForMessage(message_id, mail_account_id) : null
    },
    // Only the first one changes the mail.
    { staleOn: ['read-receipt-received', 'refresh-all-mail-data-from-db'] },
  )
  return () => {
    if (!mail.value.has_read_receipt && !receipts.value) return null
    return {
      icon: CheckCheck,
      tone: 'success',
      label: t('reading.receipt.readLabel'),
      text: t('reading.receipt.read'),
      details: receipts.value?.map(receipt => `${senderOf(receipt).name} · ${shortTime(receipt.date)}`),
      isQuiet: true,
    }
  }
}
