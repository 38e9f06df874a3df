import { randomUUID } from 'node:crypto'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { LRUCache } from '#main/foundation/LRUCache.ts'
import { namesIn, withNamedData } from '#main/foundation/mails/namedPictures.ts'
import { MARK, PICTURE_MARK, splitPictures } from '#main/foundation/mails/picturesApart.ts'
import type { Subsystem } from '#main/runtime/requests.ts'
import type { Page } from '#platform/types.ts'
import type { DraftSavePayload } from '../channels.ts'

// Photos seldom change while a text is written: a page hands each over once, and a save writes them only when they do.

const DRAFTS_REMEMBERED = 3

/** By their names, what the pages have handed over. */
const handedOver = new WeakMap<Page, Map<string, string>>()

export const pictureMessages = {
  'compose:picture': ({ page }, name, data) => {
    const known = handedOver.get(page) ?? new Map()
    handedOver.set(page, known.set(String(name), String(data)))
  },
} satisfies Subsystem<object>['messages']

export const picturesFrom = (page: Page): ReadonlyMap<string, string> => handedOver.get(page) ?? new Map()

const lately = new LRUCache<number, { stamp: string; pictures: string[] }>(DRAFTS_REMEMBERED)

/** Only the text of a page has names. Fails when a picture was not handed over, or the draft would lose it. */
export function splitDraftText({ mail_body, pictures }: Pick<DraftSavePayload, 'mail_body' | 'pictures'>): {
  text: string
  pictures: string[]
} {
  const html = String(mail_body ?? '')
  if (!pictures) return splitPictures(html)
  const dataOf = (name: string) => {
    const data = pictures.get(name)
    if (data === undefined) throw new Error('A picture of the draft was not handed over')
    return data
  }
  // A text with marks of its own stays whole.
  if (html.includes(PICTURE_MARK)) return { text: withNamedData(html, dataOf), pictures: [] }
  return { text: withNamedData(html, () => MARK), pictures: namesIn(html).map(dataOf) }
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
