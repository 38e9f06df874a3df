import { contentOf, textPartsOf } from '../parts/mailContent.ts'
import { partsOfStructure } from '../parts/partRoles.ts'
import { bodyBytes } from '../parts/splitSource.ts'
import { readMimeParts, toImapflowBodyStructure } from '../raw/RawMimeWalk.ts'
import { mailPreview } from './MailPreviewText.ts'

const MAX_SOURCE_SCAN_BYTES = 64 * 1024

/** The preview of a message that is not parsed yet, or cannot be, from its first bytes; '' when they hold no text. */
export function previewFromSource(raw: Buffer | string | null | undefined): string {
  if (!raw) return ''
  const start = (typeof raw === 'string' ? Buffer.from(raw.slice(0, MAX_SOURCE_SCAN_BYTES)) : raw).subarray(
    0,
    MAX_SOURCE_SCAN_BYTES,
  )
  try {
    const parts = readMimeParts(start)
    const root = partsOfStructure(toImapflowBodyStructure(parts)!)
    const bytes = new Map(parts.map(({ partId, source }) => [partId, bodyBytes(start, source)]))
    return textPartsOf(root).length > 0 ? mailPreview(contentOf(root, bytes)) : ''
  } catch (error) {
    console.error('previewFromSource error:', error)
    return ''
  }
}
