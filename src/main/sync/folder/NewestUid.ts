import type { ImapFlow } from 'imapflow'
import { describeImapError } from '#main/connections/imapErrors.ts'
import { maskName } from '#main/foundation/log/logRedaction.ts'

interface NewestUid {
  newestUid: number
  /** With "error" the 0 says nothing about the folder. */
  source: 'uidnext' | 'fetch' | 'empty' | 'error'
}

/**
 * The newest UID of the selected folder. UIDNEXT is as old as the SELECT; `verify` asks the server
 * for what came since. Never rejects.
 */
export async function resolveNewestUid(
  client: ImapFlow,
  { uidNext, exists }: { uidNext?: number; exists?: number },
  { verify = false, mailboxPath = '' } = {},
): Promise<NewestUid> {
  const next = Number(uidNext)
  const announced: NewestUid | null = next >= 1 ? { newestUid: next - 1, source: 'uidnext' } : null
  if (announced && !verify) return announced
  if (!exists) return announced ?? { newestUid: 0, source: 'empty' }
  const highest = await fetchHighestUid(client, mailboxPath)
  if (highest > (announced?.newestUid ?? 0)) return { newestUid: highest, source: 'fetch' }
  return announced ?? { newestUid: 0, source: 'error' }
}

async function fetchHighestUid(client: ImapFlow, mailboxPath: string): Promise<number> {
  try {
    const message = await client.fetchOne('*', { uid: true })
    return message ? message.uid : 0
  } catch (error) {
    console.warn('[NewestUid] FETCH * (UID) failed for', maskName(mailboxPath), describeImapError(error))
    return 0
  }
}
