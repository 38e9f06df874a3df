import { reactive } from 'vue'
import type { DkimVerificationResult } from '#main/authenticity/channels.ts'
import { domainOfAuthValue } from '#main/authenticity/shared/alignment.ts'
import { isProvenSender } from '#main/authenticity/shared/bimiEligibility.ts'
import type { Mail } from '#main/foundation/records/Mail.ts'
import { senderOf } from '#pages/people.ts'

/** What the app's own check has found of the open messages, by pid. */
export const ownChecks = reactive(new Map<number, DkimVerificationResult>())

/** With `again` the sender's DNS is asked, so only the user's own wish may set it. */
export const readOwnCheck = (pid: number, again = false) =>
  window.channelAPI.invoke('dkim:verify', { mail_pid: pid, again })

/** Whether the server or the app itself has found that the mail comes from the domain of its sender. */
export function isSenderProven(mail: Mail, ownCheck = ownChecks.get(mail.pid)): boolean {
  return isProvenSender(mail, domainOfAuthValue(senderOf(mail).address), ownCheck)
}
