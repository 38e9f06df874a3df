import type { CopyResponseObject, ImapFlow } from 'imapflow'
import { isMailboxSelected, serverSupportsMove } from '#main/connections/imapMailbox.ts'
import { moveMessages } from '#main/connections/imapStoreOps.ts'
import { guarded } from '#main/foundation/failures.ts'

/** For a mail that the user has filed or deleted while its copy was on its way. False when the copy stays where it is. */
export async function moveCopyToItsRow(
  client: ImapFlow,
  jobId: number,
  { path, uids }: { path: string; uids: readonly number[] },
  target: string,
): Promise<CopyResponseObject | false> {
  if (!serverSupportsMove(client)) return false
  const move = async () => {
    if (!isMailboxSelected(client, path)) await client.mailboxOpen(path)
    return (await moveMessages(client, uids, target)) || false
  }
  return guarded(`[SentCopy] Job ${jobId}: the copy stays in its first folder:`, move, false)
}
