import { percentDecoded } from '#main/foundation/percentDecoded.ts'
import { replaceReservedNameChars, stripBidiControls } from '../shared/AttachmentRisk.ts'

/** One node of a BODYSTRUCTURE. The IMAP client gives the full type; other builders may split off `subtype`. */
export interface StructureNode {
  /** The IMAP section. The root has none. */
  part?: string | undefined
  type: string
  subtype?: string | undefined
  parameters?: Record<string, string> | undefined
  /** The Content-ID as sent. */
  id?: string | undefined
  /** The address that the text may know a picture by, as in a page that was sent as a mail. */
  location?: string | undefined
  encoding?: string | undefined
  /** The size of the encoded body. */
  size?: number | undefined
  envelope?: { subject?: string | null | undefined } | undefined
  disposition?: string | undefined
  dispositionParameters?: Record<string, string> | undefined
  childNodes?: StructureNode[] | undefined
}

export type Structure = StructureNode | null | undefined

const ENCODED_LETTER = /%[c-f][\da-f]%[89ab][\da-f]/i
const MAX_DERIVED_NAME_LENGTH = 50
const EMBEDDED_MESSAGE_FALLBACK = 'embedded-message'

export function partContentType(node: Structure): string {
  const type = node?.type ?? ''
  return (node?.subtype ? `${type}/${node.subtype}` : type).toLowerCase()
}

export function isEmbeddedMessagePart(node: Structure): boolean {
  return partContentType(node) === 'message/rfc822'
}

/** The children of an embedded message are that message's parts, so it counts as one file. */
function isAttachmentLeaf(node: StructureNode): boolean {
  return isEmbeddedMessagePart(node) || !node.childNodes?.length
}

/** Web applications write names as in an address, without the charset that MIME wants there. */
export function readableFilename(name: string): string {
  return ENCODED_LETTER.test(name) ? percentDecoded(name) : name
}

/** The name that a node advertises, or ''. */
export function structurePartFilename(node: Structure): string {
  const parameters = node?.dispositionParameters
  return readableFilename(parameters?.filename || parameters?.['filename*'] || node?.parameters?.name || '')
}

/** Every node, parents first, those inside embedded messages included. */
export function allNodes(root: Structure): StructureNode[] {
  return root ? [root, ...(root.childNodes ?? []).flatMap(allNodes)] : []
}

/** The nodes of the message itself, parents first: an embedded message is listed but not entered. */
export function ownNodes(root: Structure): StructureNode[] {
  if (!root) return []
  return isAttachmentLeaf(root) ? [root] : [root, ...(root.childNodes ?? []).flatMap(ownNodes)]
}

/** Stored names depend on this, so it is never translated. */
export function embeddedMessageFilename(node: Structure, fallbackSection?: string | null): string {
  const explicit = structurePartFilename(node)
  if (explicit) return explicit
  const subject = replaceReservedNameChars(stripBidiControls(node?.envelope?.subject))
    .trim()
    .slice(0, MAX_DERIVED_NAME_LENGTH)
    .replace(/[.\s]+$/, '')
  if (subject) return `${subject}.eml`
  const section = replaceReservedNameChars(fallbackSection || node?.part || '')
  return `${EMBEDDED_MESSAGE_FALLBACK}${section && `-${section}`}.eml`
}

/** The message has no subject, or its server did not tell it. */
export const isMadeUpMessageName = (name: string) => name.startsWith(EMBEDDED_MESSAGE_FALLBACK)
