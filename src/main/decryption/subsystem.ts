import { handleExpandTnefMail } from '#main/attachments/rows/expandStoredMail.ts'
import type { Subsystem } from '#main/runtime/requests.ts'
import type { MimeRequests } from './channels.ts'
import { cryptoRequests } from './cryptoRequests.ts'

export const mimeSubsystem: Subsystem<MimeRequests> = {
  requests: {
    ...cryptoRequests,
    'tnef:expand-mail': (_event, request) => handleExpandTnefMail(request?.mailPid),
  },
}
