/*
 * Joins the sending features into one `Subsystem`: their request handlers are merged into a single
 * table, and two hooks connect them to the store of mails and to changes of the clock.
 */
import { provideUnfiledCopies } from '#main/localCopy/mails/unfiledCopies.ts'
import type { Subsystem } from '#main/runtime/requests.ts'
import type { SendingRequests } from './channels.ts'
import { pullDelayedSendsBack } from './outbox/delayedSends.ts'
import { outboxRequests } from './outbox/outboxRequests.ts'
import { reactionRequests } from './ReactionMail.ts'
import { redirectRequests } from './RedirectMail.ts'
import { receiptRequests } from './receipts/receiptRequests.ts'
import { sendRequests } from './sendRequests.ts'
import { sentCopyRequests } from './sentCopies/processSentCopies.ts'
import { dropCopiesOfMails, pullSentCopyRetriesBack } from './sentCopies/SentCopyDAO.ts'
import { readUnfiledSource } from './sentCopies/unfiledFiles.ts'
import { smtpTestRequests } from './smtpConnectionTest.ts'

/**
 * The handlers are spread into one object, so a request name used twice would silently keep the
 * later handler.
 */
export const sendingSubsystem: Subsystem<SendingRequests> = {
  requests: {
    ...smtpTestRequests,
    ...sendRequests,
    ...outboxRequests,
    ...sentCopyRequests,
    ...receiptRequests,
    ...redirectRequests,
    ...reactionRequests,
  },
  join() {
    provideUnfiledCopies({ read: readUnfiledSource, drop: dropCopiesOfMails })
  },
  // Delayed sends and retries of sent copies are both moved by the same step.
  onClockStepBack(stepMs) {
    pullDelayedSendsBack(stepMs)
    pullSentCopyRetriesBack(stepMs)
  },
}
