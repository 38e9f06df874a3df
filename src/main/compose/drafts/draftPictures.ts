import { randomUUID } from 'node:crypto'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { LRUCache } from '#main/foundation/LRUCache.ts'
import { splitPictures } from '#main/foundation/mails/picturesApart.ts'

// Each save hands over the whole text with its photos, which seldom change: they are written only when they do.

const LONG_TEXT = 512 * 1024
const DRAFTS_REMEMBERED = 3

const lately = new LRUCache<number, { stamp: string; pictures: string[] }>(DRAFTS_REMEMBERED)

export function splitDraftText(mail_body: string | undefined): { text: string; pictures: string[] } {
  const html = String(mail_body ?? '')
  return html.length < LONG_TEXT ? { text: html, pictures: [] } : splitPictures(html)
}

/** In the transaction that writes the text. */
export function writeDraftPictures(pid: number, pictures: string[]): void {
  if (pictures.length === 0) {
    prepared(db, 'DELETE FROM mail_pictures WHERE mail_pid = ?').run(pid)
    return
  }
  const stored = prepared<{ stamp: string | null }>(
    db,
    'SELECT stamp FROM mail_pictures WHERE mail_pid = ?',
  ).get(pid)
  const known = lately.get(pid)
  const isSame =
    stored !== undefined &&
    known?.stamp === stored.stamp &&
    known.pictures.length === pictures.length &&
    pictures.every((data, index) => data === known.pictures[index])
  if (isSame) return
  const stamp = randomUUID()
  prepared(db, 'INSERT OR REPLACE INTO mail_pictures (mail_pid, stamp, data) VALUES (?, ?, ?)').run(
    pid,
    stamp,
    pictures.join('\n'),
  )
  lately.set(pid, { stamp, pictures })
}
