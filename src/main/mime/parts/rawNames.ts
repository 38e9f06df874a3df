import { textCharsetOf } from '#main/foundation/charsets.ts'
import type { SelectivelyFetched } from '../content/bodyAssembly.ts'
import { allNodes, type Structure, structurePartFilename } from '../content/EmbeddedMessageFilter.ts'
import { headerBlocksOf, parseContentType, parseMimeParams } from '../raw/MimeRaw.ts'
import { parameterText } from './headerText.ts'

// Older programs write file names in the bytes of their own charset, of which a server's structure leaves only
// replacement characters, or with blanks but without quotes, of which it leaves the first word. The headers of such
// parts are fetched beside the text.

const MAX_HEADERS = 50
/** Of one part; a name is never as long. */
const MAX_HEADER_BYTES = 4 * 1024

/** Whether the message's own bytes may tell more of a name than the server's structure. */
export function isDoubtfulName(name: string): boolean {
  return name !== '' && (name.includes('\ufffd') || !/\.\w{1,9}$/.test(name))
}

const isRaw = (node: NonNullable<Structure>) => isDoubtfulName(structurePartFilename(node))

export function headersForRawNames(structure: Structure): string[] {
  const parts = allNodes(structure).filter(node => node.part && isRaw(node))
  return parts.slice(0, MAX_HEADERS).map(({ part }) => `${part}.MIME`)
}

/** Puts the names into the structure, for all who read it from here on. */
export function restoreRawNames({ bodyStructure, bodyParts }: SelectivelyFetched) {
  const nodes = allNodes(bodyStructure)
  const textCharset = textCharsetOf(bodyStructure)
  for (const node of nodes) {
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
