import type { Subsystem } from '#main/runtime/requests.ts'
import type { MimeRequests } from './channels.ts'
import { handleExpandTnefMail } from './tnef/expandStoredMail.ts'

export const mimeSubsystem: Subsystem<MimeRequests> = {
  requests: {
    'tnef:expand-mail': (_event, request) => handleExpandTnefMail(request?.mailPid),
  },
}
