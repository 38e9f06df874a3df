import { chunkArray } from '#main/foundation/mails/sequenceSets.ts'
import { Mail } from '#main/foundation/records/Mail.ts'

/** The mails come with their texts, but for long ones. */
const MAILS_PER_READ = 100

/** The mails where they lie now, by pid; those that are gone are left out. */
export async function readAgain(mails: readonly { pid: number }[]): Promise<Map<number, Mail>> {
  const now = new Map<number, Mail>()
  for (const pids of chunkArray(
    mails.map(mail => mail.pid),
    MAILS_PER_READ,
  )) {
    for (const record of await window.emailAPI.getOpenMails(pids))
      now.set(record.pid, new Mail({ ...record, mail_body: null }))
  }
  return now
}
