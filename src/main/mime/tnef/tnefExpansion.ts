import type { ParsedAttachment, ParsedMessage } from '../parser/parsedMessage.ts'
import { shownBytesOf } from '../parts/partRoles.ts'
import { replaceElements, replaceUpToLastGt } from '../text/LinearScan.ts'
import { buildIcsFromMeeting } from './tnefMeeting.ts'
import { isTNEFAttachment } from './tnefParts.ts'
import { parseTNEF, type TnefFile, type TnefResult } from './tnefStream.ts'

// Outlook may send a stub of a body, with the real body and the real attachments inside a winmail.dat.

/** A body with fewer visible characters counts as such a stub. */
const STUB_BODY_MAX_CHARS = 32

const MAX_BODY_LENGTH = shownBytesOf('text/html')

interface TnefExpansion {
  result: TnefResult
  container: ParsedAttachment
}

interface TnefApplyOptions {
  /** The body that the caller holds: the message's HTML, or its text as HTML. */
  html?: string | null
  text?: string | null
  hasMimeHtml?: boolean
}

interface TnefApplyOutcome {
  /** When `applied`, null for a container that has only a text. */
  html: string | null
  text: string | null
  /** The container's body replaced the caller's. */
  applied: boolean
  /** Null without a readable container. */
  expansion: TnefExpansion | null
}

const expansions = new WeakMap<ParsedMessage, TnefExpansion | null>()

/** Replaces the first winmail.dat in `parsed.attachments` by the files it holds, and decides which body to show. */
export function applyTNEFToParsed(parsed: ParsedMessage, options: TnefApplyOptions = {}): TnefApplyOutcome {
  if (!expansions.has(parsed)) expansions.set(parsed, expand(parsed))
  const expansion = expansions.get(parsed) ?? null
  const unchanged = { html: options.html ?? null, text: options.text ?? null, applied: false, expansion }
  if (!expansion) return unchanged

  const filled = (body: string | null) => (body?.trim() ? body : null)
  const [html, text] = [filled(expansion.result.html), filled(expansion.result.text)]
  if (!html && !text) return unchanged
  const replaces = (html !== null && !options.hasMimeHtml) || isUnusableBody(options.html ?? '')
  return replaces ? { html, text: text ?? unchanged.text, applied: true, expansion } : unchanged
}

function expand(parsed: ParsedMessage): TnefExpansion | null {
  const container = parsed.attachments.find(part => isTNEFAttachment(part.filename, part.contentType))
  const whole = container?.content && parseTNEF(container.content)
  if (!whole) return null
  const result = withShownBody(whole)
  // What could not be taken out stays within reach.
  const others = parsed.attachments.filter(part => part !== container || result.truncated)
  const hasCalendarPart = others.some(part => part.contentType.toLowerCase().startsWith('text/calendar'))
  const invitation = result.meeting && !hasCalendarPart ? buildIcsFromMeeting(result.meeting) : null
  const files: TnefFile[] = invitation
    ? [
        { filename: 'invite.ics', contentType: 'text/calendar', content: Buffer.from(invitation), cid: null },
        ...result.attachments,
      ]
    : result.attachments
  parsed.attachments = [
    ...others,
    ...files.map(file => ({
      ...file,
      size: file.content.length,
      contentDisposition: file.cid ? 'inline' : 'attachment',
      isTNEFChild: true,
    })),
  ]
  return { result, container }
}

/** As much as is shown of any other text. The container stays in the list with the rest. */
function withShownBody(result: TnefResult): TnefResult {
  const { html, text } = result
  const [shownHtml, shownText] = [html?.slice(0, MAX_BODY_LENGTH), text?.slice(0, MAX_BODY_LENGTH)]
  if (shownHtml?.length === html?.length && shownText?.length === text?.length) return result
  return { ...result, html: shownHtml ?? null, text: shownText ?? null, truncated: true }
}

export function isUnusableBody(html: string): boolean {
  const withoutTags = replaceUpToLastGt(replaceElements(html, ['script', 'style'], ''), /<[^>]*>/g, '')
  return withoutTags.replace(/(?:&nbsp;|\s)+/gi, ' ').trim().length < STUB_BODY_MAX_CHARS
}
