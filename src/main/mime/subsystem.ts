/*
 * Builds the request table of the MIME subsystem: the crypto handlers, plus one that expands a
 * stored mail by its `mailPid`.
 */
import type { Subsystem } from '#main/runtime/requests.ts'
import type { MimeRequests } from './channels.ts'
import { cryptoRequests } from './crypto/cryptoRequests.ts'
import { handleExpandTnefMail } from './tnef/expandStoredMail.ts'

export const mimeSubsystem: Subsystem<MimeRequests> = {
  requests: {
    ...cryptoRequests,
    'tnef:expand-mail': (_event, request) => handleExpandTnefMail(request?.mailPid),
  },
}
