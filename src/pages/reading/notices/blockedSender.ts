/*
 * Warns while the sender's address is blocked and offers to unblock it; the address is passed as a
 * getter, and the notice vanishes once blockText is empty.
 */
import { Ban } from 'lucide'
import { useSenderBlock } from '#pages/contacts/senderBlock.ts'
import { t } from '#pages/i18n.ts'
import { senderOf } from '#pages/people.ts'
import type { NoticeSource } from './notice.ts'

export const blockedSenderNotice: NoticeSource = ({ mail }) => {
  const { blockText, unblock } = useSenderBlock(() => senderOf(mail.value).address)
  return () =>
    blockText.value
      ? {
          icon: Ban,
          tone: 'warning',
          label: t('contactManagement.blocked'),
          text: blockText.value,
          actions: [{ label: t('blockedSenders.unblock'), run: unblock }],
        }
      : null
}
