import { bounceNotice, deletedMarkNotice, unsubscribeNotice } from './mailKinds.ts'
import type { NoticeSource } from './notice.ts'
import { receiptRequestNotice, receiptsNotice } from './readReceipts.ts'
import { remotePicturesNotice } from './remotePictures.ts'

/** The most urgent first: that one is the banner, and the others fold into the trust line. */
export const NOTICE_SOURCES: readonly NoticeSource[] = [
  bounceNotice,
  deletedMarkNotice,
  receiptRequestNotice,
  remotePicturesNotice,
  unsubscribeNotice,
  receiptsNotice,
]
