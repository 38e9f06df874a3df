import { chunkArray } from '#main/foundation/mails/sequenceSets.ts'
import { Mail } from '#main/foundation/records/Mail.ts'

/** Each answer holds the window while it is read. */
const MAILS_PER_READ = 500

/** The mails where they lie now, by pid; those that are gone are left out. They come as rows of a list, without text. */
export async function readAgain(mails: readonly { pid: number }[]): Promise<Map<number, Mail>> {
  const now = new Map<number, Mail>()
  for (const pids of chunkArray(
    mails.map(mail => mail.pid),
    MAILS_PER_READ,
  )) {
    for (const row of await window.emailAPI.getListMails(pids)) now.set(row.pid, new Mail(row))
  }
  return now
}
