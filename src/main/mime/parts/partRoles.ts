import { detectMimeType } from 'nodemailer/lib/mime-funcs'
import {
  isEmbeddedMessagePart,
  partContentType,
  type StructureNode,
  structurePartFilename,
} from '../content/EmbeddedMessageFilter.ts'
import { normalizeDisposition } from '../InlineAttachmentRule.ts'
import { isReactionPart } from '../parser/ReactionParser.ts'
import { parseContentType } from '../raw/MimeRaw.ts'
import { envelopeWithin, isEncryptedContainerStructure, MAX_BLANK_BYTES } from './cryptoStructure.ts'

// What each part of a message is. Everybody who shows, lists, forwards or checks parts asks here, whether the structure
// came from the server or from the message's own bytes. The place of a part decides before its type, and never its name.

/**
 * "text": shown as text of the mail. "variant": a form of the text that this app does not show. "signature" and
 * "envelope": what the message is signed or encrypted with. "report": the machine-readable part of a report.
 * "reaction": an answer by emoji. All else is a file, also a picture that the text shows.
 */
type PartRole = 'text' | 'variant' | 'file' | 'signature' | 'envelope' | 'report' | 'reaction' | 'container'

export interface MessagePart {
  /** The IMAP section; '' for a multipart root. */
  id: string
  /** In lower case. */
  type: string
  role: PartRole
  node: StructureNode
  /** None for an embedded message, which is one file. */
  parts: MessagePart[]
}

const READABLE_TEXTS = ['text/plain', 'text/html', 'text/enriched', 'text/richtext', 'text/markdown']
const REPORT =
  /^(?:message\/(?:global-)?(?:delivery-status|disposition-notification|headers)|text\/rfc822-headers)$/
const HEADERS = /headers$/
const SIGNATURES = [
  'application/pgp-signature',
  'application/pkcs7-signature',
  'application/x-pkcs7-signature',
]
const SIGNATURE_FILE = /^(?:smime\.p7s|(?:openpgp_)?signature\.asc)$/i
/** What nobody writes a mail in. */
const DATA_TEXT = /^text\/(?:x-)?(?:calendar|vcalendar|vcard|directory|csv|rtf|xml)$/
const MAX_PLAIN_BYTES = 256 * 1024
const MAX_HTML_BYTES = 1024 * 1024
/** Of all text parts together. */
export const MAX_SHOWN_BYTES = 2 * 1024 * 1024

export function partsOfStructure(node: StructureNode): MessagePart {
  const root = describe(node, null, 0, isEncryptedContainerStructure(node))
  if (!holdsText(root)) for (const leaf of leavesOf(root)) if (mayStandForText(leaf)) leaf.role = 'text'
  return root
}

/**
 * Some scripts call their text a file, or make up a type for it, and some servers have no words for people when a mail
 * could not be delivered.
 */
function mayStandForText({ role, type, node }: MessagePart): boolean {
  if (role === 'report') return !HEADERS.test(type)
  const isText = type.startsWith('text/') && !DATA_TEXT.test(type)
  return role === 'file' && isText && structurePartFilename(node) === ''
}

function describe(
  node: StructureNode,
  parent: MessagePart | null,
  index: number,
  isOpened: boolean,
): MessagePart {
  const type = parseContentType(partContentType(node)).value
  const children = isEmbeddedMessagePart(node) ? [] : (node.childNodes ?? [])
  const isContainer = children.length > 0 || type.startsWith('multipart/')
  const part: MessagePart = {
    id: node.part ?? (parent || isContainer ? '' : '1'),
    type,
    role: isContainer ? 'container' : roleOf(node, type, parent, index, isOpened),
    node,
    parts: [],
  }
  part.parts = children.map((child, place) => describe(child, part, place, isOpened))
  // Nobody could read any form of the text.
  if (type === 'multipart/alternative' && !part.parts.some(holdsText))
    for (const form of part.parts) if (form.role === 'variant') form.role = 'file'
  return part
}

function holdsText({ role, node, parts }: MessagePart): boolean {
  return (role === 'text' && (node.size ?? Infinity) > MAX_BLANK_BYTES) || parts.some(holdsText)
}

function roleOf(
  node: StructureNode,
  type: string,
  parent: MessagePart | null,
  index: number,
  isOpened: boolean,
): PartRole {
  // What stands below the words of others is not decrypted, and would be out of reach if it were no file.
  if (parent?.type === 'multipart/encrypted') return isOpened || index === 0 ? 'envelope' : 'file'
  if (parent?.type === 'multipart/signed' && index === 1) {
    if (SIGNATURES.includes(type) || isUnlabelledSignature(type, structurePartFilename(node)))
      return 'signature'
  }
  if (!parent && isOpened) return 'envelope'
  if (isOpened && index === 0 && envelopeWithin(parent?.node) === node) return 'envelope'
  if (isReactionPart(type, node.disposition)) return 'reaction'
  const isInline = (normalizeDisposition(node.disposition) ?? 'inline') === 'inline'
  if (isReportType(type) && isInline) return 'report'
  // Some older programs gave the text of an OpenPGP mail a type of its own.
  const isText =
    READABLE_TEXTS.includes(type) || (type === 'application/pgp' && node.parameters?.format === 'text')
  if (isText && isInline) return 'text'
  // Some scripts put their files among the forms of the text.
  const isVariant =
    parent?.type === 'multipart/alternative' &&
    type.startsWith('text/') &&
    isInline &&
    structurePartFilename(node) === ''
  return isVariant && type !== 'text/calendar' ? 'variant' : 'file'
}

/** Some gateways leave a signature nothing but its name. */
export const isUnlabelledSignature = (type: string, filename: string) =>
  type === 'application/octet-stream' && SIGNATURE_FILE.test(filename)

/** What a delivery report or a read receipt tells machines. Some programs attach it as a file. */
export const isReportType = (type: string) => REPORT.test(type)

/** The files of a message, the pictures of its text among them. */
export function filesOf(root: MessagePart): MessagePart[] {
  const leaves = leavesOf(root)
  const texts = leaves.filter(({ role }) => role === 'text')
  let room = MAX_SHOWN_BYTES
  // A text that is not shown whole can be had as a file.
  const cutTexts = new Set(
    texts.filter(({ type, node: { size = 0 } }) => {
      const shown = Math.min(size, room, shownBytesOf(type))
      room -= shown
      return shown < size
    }),
  )
  const files = leaves.filter(
    part =>
      part.role === 'file' ||
      cutTexts.has(part) ||
      (part.role === 'text' && part !== texts[0] && structurePartFilename(part.node) !== ''),
  )
  // Calendars send an invitation as a form of the text, and once more as a file.
  const isTwice = files.some(({ type }) => type === 'application/ics')
  return files.filter(
    ({ type, node }) => !(isTwice && type === 'text/calendar' && structurePartFilename(node) === ''),
  )
}

/** Whether any of the `listed` parts is more than a signature, which is no file beside the text. */
export function hasMoreThanSignatures(
  root: MessagePart,
  listed: readonly { partId?: string | undefined }[],
): boolean {
  const signatures = leavesOf(root).filter(({ role }) => role === 'signature')
  const ids = new Set<string | undefined>(signatures.map(({ id }) => id))
  return listed.some(({ partId }) => !ids.has(partId))
}

/** How much of a text part is shown. A page of many megabytes would hold its window for seconds. */
export function shownBytesOf(type: string): number {
  return type === 'text/html' ? MAX_HTML_BYTES : MAX_PLAIN_BYTES
}

/** The parts that hold something, in the order of the message. */
export function leavesOf(part: MessagePart): MessagePart[] {
  return part.role === 'container' ? part.parts.flatMap(leavesOf) : [part]
}

/** Many programs send every file as "application/octet-stream", and phones a picture as "image/*". The name then tells the type. */
export function reportedType(type: string, filename: string | null | undefined): string {
  const isUnknown = type === 'application/octet-stream' || type.endsWith('/*')
  return isUnknown && filename ? detectMimeType(filename) : type
}
