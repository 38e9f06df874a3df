import type { ImapFlow } from 'imapflow'
import { parseHeadersBuffer } from '#main/mime/content/headerValues.ts'

/**
 * A redirected mail keeps the Message-ID of the mail it was made from; only its Resent-Message-ID tells the two apart.
 * Keeps the uids of the selected folder that carry the wanted one. A failed fetch throws.
 */
export async function filterUidsByResentMessageId(
  client: ImapFlow,
  uids: readonly number[],
  wantedId: string,
): Promise<number[]> {
  const wanted = comparable(wantedId)
  const kept: number[] = []
  for (const uid of wanted ? uids : []) {
    const message = await client.fetchOne(String(uid), { headers: ['resent-message-id'] }, { uid: true })
    const lines = parseHeadersBuffer(message ? message.headers : undefined)
    if (
      lines.some(({ key, value }) => comparable(key) === 'resent-message-id' && comparable(value) === wanted)
    )
      kept.push(uid)
  }
  return kept
}

function comparable(text: string): string {
  return text.replace(/[<>\s]/g, '').toLowerCase()
}
