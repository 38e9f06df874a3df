import fs from 'node:fs'
import { imageFormatFromBytes } from '#main/attachments/pictures/ImageFormat.ts'
import { ensureInlineImageRows } from '#main/attachments/pictures/inlineImageRows.ts'
import { mimeTypeOnly } from '#main/attachments/rows/partClassification.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { wholeBodySql } from '#main/foundation/mails/picturesApart.ts'
import { updateMailByPidInDB } from '#main/localCopy/mails/MailWriteDAO.ts'
import { DRAWN_TYPES } from '#main/mime/EmbeddedCidImages.ts'
import { cidKey, findCidImageRefs, replaceCidImages } from '#main/mime/shared/cidImages.ts'
import { stripDanglingCidImages } from '#main/mime/text/inlineImages.ts'
import { splitDraftText, writeDraftPictures } from './draftPictures.ts'
import {
  adoptFiles,
  type DraftPartRow,
  draftPartRows,
  type PartFile,
  withPartFiles,
} from './externalDraftParts.ts'

/**
 * The parts that the text shows, by the key of their Content-ID: of several under one the first. What the editor cannot
 * draw, such as the TIFF of a pasted screenshot, is no picture of the text: it would be lost with the first save.
 */
export function picturesOfText(rows: readonly DraftPartRow[], body: string): Map<string, DraftPartRow> {
  const shown = new Set(findCidImageRefs(body))
  const drawn = rows.filter(({ cid, mime_type }) => {
    const type = mimeTypeOnly(mime_type)
    const canBePicture = DRAWN_TYPES.includes(type) || /^(?:application\/octet-stream|image\/\*)?$/.test(type)
    return cid && shown.has(cidKey(cid)) && canBePicture
  })
  return new Map(drawn.toReversed().map(row => [cidKey(row.cid), row]))
}

/**
 * Writes the pictures that a draft from elsewhere names by Content-ID into its text, where this
 * app's drafts keep theirs; all or none. What turns out to be no picture becomes an attached file. Returns the names of
 * those that cannot be had, and throws when the draft changed meanwhile.
 */
export async function inlineExternalDraftImages(pid: number, body: string): Promise<string[]> {
  const keys = findCidImageRefs(body)
  if (keys.length === 0) return []
  const state = await ensureInlineImageRows(pid)
  const byKey = picturesOfText(
    draftPartRows(pid).filter(row => !row.draft_local),
    body,
  )
  const rows = [...byKey.values()]
  // Once the server has said that it lacks a picture too, refusing would lock the draft for good.
  const unknown = state === 'unavailable' ? keys.filter(key => !byKey.has(key)) : []
  if (unknown.length > 0 || rows.length === 0) return unknown

  return withPartFiles(rows, files => {
    const uris = new Map(files.map(file => [cidKey(file.cid), dataUriOf(file)]))
    const text = replaceCidImages(body, key => uris.get(key), 'keep').html
    const pictures = files.filter(file => uris.get(cidKey(file.cid)))
    const others = files.filter(file => !pictures.includes(file))
    if (others.length === 0) {
      replaceBody(pid, body, text, pictures)
      return []
    }
    const stillNamed = findCidImageRefs(text).filter(key => !uris.has(key))
    const withoutOthers = stripDanglingCidImages(text, new Set(stillNamed))
    return adoptFiles(pid, others, () => replaceBody(pid, body, withoutOthers, pictures))
  })
}

/** The rows go with the references: one that the text no longer names would count as a file next time. */
export function replaceBody(pid: number, before: string, mail_body: string, parts: DraftPartRow[]): void {
  const { text, pictures } = splitDraftText({ mail_body })
  db.transaction(() => {
    const isUnchanged = db
      .prepare(`SELECT 1 FROM mails WHERE pid = @pid AND ${wholeBodySql('mails')} = @before`)
      .get({ pid, before })
    const remove = db.prepare('DELETE FROM attachments WHERE id = ? AND draft_local = 0')
    if (!isUnchanged || !parts.every(({ id }) => remove.run(id).changes === 1))
      throw new Error(`Draft ${pid} changed while its pictures were loaded`)
    updateMailByPidInDB(pid, { mail_body: text })
    writeDraftPictures(pid, pictures)
  })()
}

function dataUriOf({ filePath, mime_type }: PartFile): string | undefined {
  const bytes = fs.readFileSync(filePath)
  const type = bytes.length > 0 && inlineImageType(bytes, mime_type)
  return type ? `data:${type};base64,${bytes.toString('base64')}` : undefined
}

/** Many programs label their pictures as plain bytes. */
function inlineImageType(bytes: Buffer, declared: string | null): string | undefined {
  const type = (declared ?? '').trim().toLowerCase()
  if (/^image\/[a-z0-9.+-]+$/.test(type)) return type
  return DRAWN_TYPES.find(drawn => drawn === imageFormatFromBytes(bytes)?.mime)
}
