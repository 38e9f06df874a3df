import { ref, shallowRef } from 'vue'
import type { Signature } from '#main/foundation/records/Signature.ts'
import { htmlOf, ownNodes } from '#pages/editor/editableHtml.ts'
import { EMPTY_LINE } from './bodyParts.ts'
import { editor } from './composition.ts'

export const signatures = shallowRef<Signature[]>([])
/** Undefined for one that is not among them, such as one from another computer. */
export const signatureId = ref<number | null>()

export async function loadSignatures(): Promise<void> {
  signatures.value = await window.signatureAPI.list()
}

const signatureWith = (id: number | null) => signatures.value.find(signature => signature.id === id)
const block = () => editor.value!.squire.getRoot().querySelector<HTMLElement>(':scope > [data-signature]')

/** Empty without a signature. */
export function signatureHtml(id: number | null): string {
  const signature = signatureWith(id)
  if (!signature) return ''
  const nodes = ownNodes(signature.content_html)
  return `<div data-signature="${id}" data-lines="${digestsOf(nodes)}">${EMPTY_LINE}${htmlOf(nodes)}</div>`
}

/** After the editor got a whole text. */
export function noteSignature(): void {
  const present = block()
  signatureId.value = present ? signatureIn(present)?.id : null
}

/** A number means another signature, or none, on another computer of the user. */
function signatureIn({ dataset }: HTMLElement): Signature | undefined {
  const numbered = signatureWith(Number(dataset.signature))
  const { lines } = dataset
  if (!lines) return numbered
  return [numbered, ...signatures.value].find(
    signature => signature && digestsOf(ownNodes(signature.content_html)) === lines,
  )
}

/** What the user has written above and below the signature's own lines, but within its element. */
function writtenAround(present: HTMLElement): Node[][] {
  const digests = present.dataset.lines ?? digestsOf(ownNodes(signatureIn(present)?.content_html ?? ''))
  const own = digests.split(' ').filter(Boolean)
  const isOwn = (line: Node) => own.includes(digestOf(line))
  const lines = [...present.childNodes]
  const last = lines.findLastIndex(isOwn)
  // Of a signature that was changed, only the place tells.
  const [from, to] =
    last < 0 ? [Math.max(lines.length - own.length, 0), lines.length] : [lines.findIndex(isOwn), last + 1]
  return [lines.slice(0, from), lines.slice(to)].map(part => (part.some(contentOf) ? part : []))
}

/** Empty for a blank line. */
function contentOf(line: Node): string {
  const pictures = (line as Partial<Element>).querySelectorAll?.('img') ?? []
  return [line.textContent?.replace(/\s+/g, ''), ...Array.from(pictures, ({ src }) => src)].join('')
}

const digestsOf = ({ childNodes }: ParentNode) => Array.from(childNodes, digestOf).filter(Boolean).join(' ')

/** Tells a line again, but not to others what the user has deleted from it. Empty for a blank line. */
function digestOf(line: Node): string {
  const content = contentOf(line)
  let digest = 0
  for (let at = 0; at < content.length; at++) digest = (Math.imul(digest, 31) + content.charCodeAt(at)) | 0
  return content && digest.toString(36)
}

/** Puts the signature in place of the present one, or before the quote. It can be undone. */
export function chooseSignature(id: number | null): void {
  const { squire } = editor.value!
  const root = squire.getRoot()
  squire.saveUndoState()
  const nodes = root.ownerDocument.importNode(ownNodes(signatureHtml(id)), true)
  // Above it, the user may have copied some of its lines.
  const quote = [...root.querySelectorAll(':scope > [data-quote]')].at(-1) ?? null
  const gap = quote?.previousElementSibling
  const isGap = gap?.outerHTML === EMPTY_LINE && gap !== root.firstElementChild
  const present = block()
  if (present) {
    const [above, below] = writtenAround(present) as [Node[], Node[]]
    present.replaceWith(...above, nodes, ...below)
  } else root.insertBefore(nodes, isGap ? gap : quote)
  noteSignature()
}

/** Follows a change of sender, unless the user has chosen another signature or written into this one. */
export function swapDefaultSignature(before: number | null, after: number | null): void {
  noteSignature()
  if (before !== after && isUntouched(before)) chooseSignature(after)
}

function isUntouched(id: number | null): boolean {
  const present = block()
  if (!present) return !signatureWith(id)
  const known = signatureIn(present)
  if (known) return known.id === id && present.textContent === ownNodes(signatureHtml(id)).textContent
  // It may have been edited in the settings since.
  const { signature, lines } = present.dataset
  return Number(signature) === id && digestsOf(present) === lines
}
