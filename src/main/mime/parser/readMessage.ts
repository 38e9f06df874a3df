import { mayHoldKey } from '../parts/cryptoStructure.ts'
import { isReportType } from '../parts/partRoles.ts'
import { asBuffer } from '../raw/MimeRaw.ts'
import { describeBody, shownBodyOf } from '../shownBody.ts'
import { type ParsedAttachment, type ParsedMessage, parseWithSimpleParser } from './parsedMessage.ts'

/** A parse whose answer leaves its thread: with what the main one would else work out, and without the files. */
export async function readMessage(source: Buffer): Promise<ParsedMessage> {
  const parsed = await parseWithSimpleParser(source)
  const shown = shownBodyOf(parsed)
  return {
    ...parsed,
    shown: { ...shown, description: describeBody(shown) },
    attachments: parsed.attachments.map(part => ({
      ...part,
      // A copy: a view would take the whole message with it.
      content: part.content && needsContent(part) ? asBuffer(new Uint8Array(part.content)) : null,
    })),
  }
}

function needsContent(part: ParsedAttachment): boolean {
  return part.isTNEFChild || isReportType(part.contentType.toLowerCase()) || mayHoldKey(part)
}
