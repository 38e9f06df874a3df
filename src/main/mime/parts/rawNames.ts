import { textCharsetOf } from '#main/foundation/charsets.ts'
import type { SelectivelyFetched } from '../content/bodyAssembly.ts'
import {
  isEmbeddedMessagePart,
  ownNodes,
  type Structure,
  structurePartFilename,
} from '../content/EmbeddedMessageFilter.ts'
import { headerBlocksOf, parseContentType, parseMimeParams } from '../raw/MimeRaw.ts'
import { parameterText, subjectOf } from './headerText.ts'

// Older programs write file names in the bytes of their own charset, of which a server's structure leaves only
// replacement characters, or with blanks but without quotes, of which it leaves the first word. The headers of such
// parts are fetched beside the text.

const MAX_HEADERS = 50
/** Of one part; a name is never as long. */
const MAX_HEADER_BYTES = 4 * 1024
/** Of an embedded message, whose subject may stand below the marks of many servers. */
const MAX_MESSAGE_BYTES = 16 * 1024

/** What is left of an older charset, or the escape with which a Japanese one begins. */
export const UNREAD = /[\ufffd\x1b]/

/** Whether the message's own bytes may tell more of a name than the server's structure. */
export function isDoubtfulName(name: string): boolean {
  return name !== '' && (UNREAD.test(name) || !/\.\d*[a-z]\w{0,8}$/i.test(name))
}

/** An embedded message without a name is named by its subject. Some programs write that in raw bytes, or encode the message. */
const lacksSubject = (node: NonNullable<Structure>) =>
  isEmbeddedMessagePart(node) &&
  !structurePartFilename(node) &&
  (!node.envelope?.subject || UNREAD.test(node.envelope.subject))

const isRaw = (node: NonNullable<Structure>) => isDoubtfulName(structurePartFilename(node))

/** Whether the message's own bytes may tell how a part is called. */
export const lacksName = (node: NonNullable<Structure>) => isRaw(node) || lacksSubject(node)

export function headersForRawNames(structure: Structure): { key: string; maxLength?: number }[] {
  const nodes = ownNodes(structure).filter(({ part }) => part)
  const names = nodes.filter(isRaw).map(({ part }) => ({ key: `${part}.MIME` }))
  const subjects = nodes
    .filter(lacksSubject)
    .map(({ part }) => ({ key: part!, maxLength: MAX_MESSAGE_BYTES }))
  return [...names, ...subjects].slice(0, MAX_HEADERS)
}

/** Some servers read the encoding only beside a Content-Type, and in the standard's own spelling. */
export function restoreEncoding({ bodyStructure: root, headers }: SelectivelyFetched) {
  const field = headerBlocksOf(headers ?? Buffer.alloc(0)).find(
    ({ lowerName }) => lowerName === 'content-transfer-encoding',
  )
  if (root && !root.childNodes?.length && field) root.encoding = parseMimeParams(field.value).value
}

/** Puts the names into the structure, for all who read it from here on. */
export function restoreRawNames({ bodyStructure, bodyParts }: SelectivelyFetched) {
  const nodes = ownNodes(bodyStructure)
  const textCharset = textCharsetOf(bodyStructure)
  for (const node of nodes) {
    const message = lacksSubject(node) && bodyParts?.get(node.part!)
    if (message) node.envelope = { subject: subjectOf(message, node.encoding, textCharset) }
    const header = isRaw(node) && bodyParts?.get(`${node.part}.mime`)
    if (!header) continue
    const blocks = headerBlocksOf(header.subarray(0, MAX_HEADER_BYTES))
    const field = (name: string) => blocks.find(({ lowerName }) => lowerName === name)?.value
    const filename =
      parameterText(parseMimeParams(field('content-disposition')), 'filename', textCharset) ||
      parameterText(parseContentType(field('content-type')), 'name', textCharset)
    if (filename) node.dispositionParameters = { ...node.dispositionParameters, filename }
  }
}
