import { mimeTypeOnly } from '#main/attachments/rows/partClassification.ts'
import { DRAWN_TYPES, embeddedCidKeys, OWN_INLINE_CID_SUFFIX } from '#main/mime/EmbeddedCidImages.ts'
import { cidKey, findCidImageRefs } from '#main/mime/shared/cidImages.ts'
import { stripDanglingCidImages } from '#main/mime/text/inlineImages.ts'
import { isTNEFAttachment, isTNEFChildPartId } from '#main/mime/tnef/tnefParts.ts'
import { picturesOfText, replaceBody } from './externalDraftImages.ts'
import { adoptFiles, type DraftPartRow, draftPartRows, withPartFiles } from './externalDraftParts.ts'

/**
 * Makes the files of a draft from elsewhere its own, all or none: a single own row makes the
 * whole draft count as this app's. Returns the names of those that cannot be had.
 */
export async function adoptExternalDraftAttachments(pid: number, body: string): Promise<string[]> {
  const parts = draftPartRows(pid)
  const rows = selectExternalDraftAttachments(parts, body)
  if (rows.length === 0) return []
  const shown = picturesOfText(parts, body)
  const files = new Set(rows.map(({ cid }) => cidKey(cid)))
  const stillNamed = findCidImageRefs(body).filter(key => shown.has(key) || !files.has(key))
  const text = stripDanglingCidImages(body, new Set(stillNamed))
  const writeText = () => text === body || replaceBody(pid, body, text, [])
  return withPartFiles(rows, copies => adoptFiles(pid, copies, writeText))
}

/** The rows that somebody attached: no picture of the text and no container. */
function selectExternalDraftAttachments(rows: DraftPartRow[], body: string): DraftPartRow[] {
  if (rows.some(row => row.draft_local)) return []
  const shown = new Set(picturesOfText(rows, body).values())
  const embedded = embeddedCidKeys(body)
  const isUnpacked = rows.some(row => isTNEFChildPartId(row.part_id))
  return rows.filter(row => {
    const { cid, filename, mime_type } = row
    const key = cidKey(cid)
    const contentType = mimeTypeOnly(mime_type)
    const isPicture =
      key.endsWith(OWN_INLINE_CID_SUFFIX) ||
      shown.has(row) ||
      (embedded.has(key) && DRAWN_TYPES.includes(contentType))
    return !isPicture && !(isUnpacked && isTNEFAttachment(filename, contentType))
  })
}
