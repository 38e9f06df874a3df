import { readNote } from '#main/database/notebook.ts'
import { db } from '#main/database/sqliteDatabase.ts'

/** Every change in All Mail with a higher MODSEQ is still to be applied. */
interface AllMailPollCursor {
  uidValidity: number
  modseq: bigint
}

function allMailPollCursorKey(accountId: number): string {
  return `all_mail_poll_cursor:${accountId}`
}

/** Null without a readable one. */
export function loadAllMailPollCursor(accountId: number): AllMailPollCursor | null {
  const stored = readNote(allMailPollCursorKey(accountId))
  const [, uidValidity = '0', modseq = '0'] = /^(\d{1,15}):(\d{1,40})$/.exec(String(stored)) ?? []
  const cursor = { uidValidity: Number(uidValidity), modseq: BigInt(modseq) }
  return cursor.uidValidity > 0 && cursor.modseq > 0n ? cursor : null
}

/** The next pass reads the labels of all mail. */
export function rewindAllMailPoll(accountId: number): void {
  const cursor = loadAllMailPollCursor(accountId)
  if (cursor) store(accountId, { ...cursor, modseq: 1n })
}

/** Only ever forward: the pass of a replaced connection may end after that of the new one. */
export function saveAllMailPollCursor(accountId: number, cursor: AllMailPollCursor): void {
  const stored = loadAllMailPollCursor(accountId)
  if (stored?.uidValidity !== cursor.uidValidity || stored.modseq < cursor.modseq) store(accountId, cursor)
}

function store(accountId: number, { uidValidity, modseq }: AllMailPollCursor): void {
  db.prepare(
    'INSERT OR REPLACE INTO tag_keyword_meta (key, value) SELECT ?, ? FROM mail_accounts WHERE id = ?',
  ).run(allMailPollCursorKey(accountId), `${uidValidity}:${modseq}`, accountId)
}
