import type { ImapFlow, SearchObject } from 'imapflow'
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { normalizeImapflowValue } from '#main/foundation/flags/flagLists.ts'
import { HAS_COLOR } from '#main/schema/tables/mailIndexes.ts'
import { searchUids } from '../uidCollection.ts'

// Without CONDSTORE, a search for each flag tells whose flags changed. That takes a few commands, where reading the
// flags of a large folder takes hundreds.

/** Every flagged mail has a colour. The plus signs leave the planner only the small index of these rows. */
const USUAL = [
  { query: { seen: false }, rows: 'mailbox_id = ? AND is_seen = 0 AND +uid > 0' },
  { query: { flagged: true }, rows: `+mailbox_id = ? AND ${HAS_COLOR} AND +uid > 0` },
]

const SYSTEM_FLAGS: Record<string, SearchObject> = {
  answered: { answered: true },
  deleted: { deleted: true },
  draft: { draft: true },
}
const NOT_SEARCHED = ['seen', 'flagged', 'recent', '*']

/**
 * The mails of the selected folder whose flags differ from their rows: read, unread and flagged ones, and with
 * `everyFlag`, which reads all rows, the others too. A search that the server refuses finds none.
 */
export async function findChangedFlags(
  client: ImapFlow,
  mailboxId: string,
  { everyFlag = false } = {},
): Promise<Set<number>> {
  const changed = new Set<number>()
  const compare = async (query: SearchObject, here: number[]) => {
    const there = await searchUids(client, query, here.length)
    for (const uid of there ? new Set(here).symmetricDifference(new Set(there)) : []) changed.add(uid)
  }
  for (const { query, rows } of USUAL) {
    await compare(query, await readAsJson<number>('uid', mailboxId, rows))
  }
  if (!everyFlag || !client.mailbox) return changed

  const flagged = await readAsJson<[number, string]>(
    'json_array(uid, flags)',
    mailboxId,
    `mailbox_id = ? AND uid > 0 AND flags NOT IN ('[]', '["seen"]')`,
  )
  for (const flag of client.mailbox.flags) {
    const stored = normalizeImapflowValue(flag)
    if (NOT_SEARCHED.includes(stored)) continue
    const text = JSON.stringify(stored)
    const here = flagged.filter(([, flags]) => flags.includes(text)).map(([uid]) => uid)
    await compare(SYSTEM_FLAGS[stored] ?? { keyword: flag }, here)
  }
  return changed
}

/** As one text, which crosses from the worker far quicker than rows do. */
async function readAsJson<T>(value: string, mailboxId: string, rows: string): Promise<T[]> {
  const found = await dbAsync.get<{ list: string }>(
    `SELECT json_group_array(${value}) AS list FROM mails WHERE ${rows}`,
    [mailboxId],
  )
  return JSON.parse(found!.list)
}
