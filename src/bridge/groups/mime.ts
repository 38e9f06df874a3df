/*
 * Gives the page `expandTnefMail`, which wraps a bare pid in the object its channel takes.
 */
import type { Calls } from '../calls.ts'

export function mimeBridge({ request, allow }: Calls) {
  allow('mail-attachments-changed')
  const expandTnefMail = request('tnef:expand-mail')
  return { emailAPI: { expandTnefMail: (mailPid: number) => expandTnefMail({ mailPid }) } }
}
