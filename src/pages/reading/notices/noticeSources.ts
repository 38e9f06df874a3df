import { followUpNotice, snoozeNotice } from '#pages/triage/messageNotices.ts'
import { phishingNotice, senderCheckNotice } from './authenticity.ts'
import { blockedSenderNotice } from './blockedSender.ts'
import { closedMailNotice, encryptedNotice, unsignedNotice } from './encryption.ts'
import { bounceNotice, deletedMarkNotice, unsubscribeNotice } from './mailKinds.ts'
import type { NoticeSource } from './notice.ts'
import { pgpSignatureNotice } from './pgpSignature.ts'
import { receiptRequestNotice, receiptsNotice } from './readReceipts.ts'
import { remotePicturesNotice } from './remotePictures.ts'
import { senderKeyNotice } from './senderKeys.ts'
import { smimeSignatureNotice } from './smimeSignature.ts'

/** The most urgent first: that one is the banner, and the others fold into the trust line. */
export const NOTICE_SOURCES: readonly NoticeSource[] = [
  phishingNotice,
  blockedSenderNotice,
  closedMailNotice,
  pgpSignatureNotice,
  smimeSignatureNotice,
  unsignedNotice,
  senderKeyNotice,
  encryptedNotice,
  senderCheckNotice,
  bounceNotice,
  deletedMarkNotice,
  followUpNotice,
  snoozeNotice,
  receiptRequestNotice,
  remotePicturesNotice,
  unsubscribeNotice,
  receiptsNotice,
]
