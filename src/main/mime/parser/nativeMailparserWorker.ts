import { parentPort } from 'node:worker_threads'
import { previewFromHtml } from '#main/bodies/content/MailPreviewText.ts'
import { errorMessage } from '#main/foundation/failures.ts'
import { mailBodySearchText } from '#main/search/mailSearchText.ts'
// Loaded now, so that it does not count against the time of the first parse.
import 'mailparser'
import { mayHoldKey } from '../crypto/cryptoStructure.ts'
import { asBuffer } from '../raw/MimeRaw.ts'
import { isTNEFAttachment, MAX_TNEF_CONTAINER_BYTES } from '../tnef/tnefParts.ts'
import { type ParsedAttachment, parseWithSimpleParser } from './parsedMessage.ts'
import { DEFER_TO_BACKGROUND, failedParse, type ParseTask, type WorkerParse } from './parserMessages.ts'

const PARSE_TIMEOUT_MS = 5_000
const BACKGROUND_PARSE_TIMEOUT_MS = 30_000
/** A larger message gets half the time, so that it does not hold the thread for all of it. */
const LARGE_EMAIL_THRESHOLD = 5 * 1024 * 1024

const REPORT_TYPES = ['message/delivery-status', 'message/disposition-notification', 'text/rfc822-headers']

parentPort!.on('message', async (task: ParseTask) =>
  parentPort!.postMessage(task.isBody ? describeBody(task) : await parse(task)),
)

function describeBody({ source, uid }: ParseTask): WorkerParse {
  const body = asBuffer(source).toString()
  return { uid, html: previewFromHtml(body), text: mailBodySearchText(body), attachments: [], headers: [] }
}

async function parse({ source, uid, enqueuedAt, backgroundMode }: ParseTask): Promise<WorkerParse> {
  const arrivedAt = Date.now()
  const fullTime = backgroundMode ? BACKGROUND_PARSE_TIMEOUT_MS : PARSE_TIMEOUT_MS
  const timeUp = Promise.withResolvers<never>()
  const timer = setTimeout(
    () => timeUp.reject(new Error(DEFER_TO_BACKGROUND)),
    source.length > LARGE_EMAIL_THRESHOLD ? fullTime / 2 : fullTime,
  )
  try {
    const parsed = await Promise.race([parseWithSimpleParser(source), timeUp.promise])
    return {
      ...parsed,
      attachments: parsed.attachments.map(part =>
        needsContent(part) || mayHoldKey(part) ? part : { ...part, content: null },
      ),
      uid,
      parseTimeMs: Date.now() - arrivedAt,
      queueTimeMs: arrivedAt - enqueuedAt,
    }
  } catch (error) {
    return failedParse(uid, errorMessage(error))
  } finally {
    clearTimeout(timer)
  }
}

/** Everything else travels back without its bytes, which keeps the answers small. */
function needsContent({ filename, contentType, size }: ParsedAttachment): boolean {
  if (REPORT_TYPES.includes(contentType.toLowerCase())) return true
  return isTNEFAttachment(filename, contentType) && size <= MAX_TNEF_CONTAINER_BYTES
}
