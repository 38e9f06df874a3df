import { ref, shallowRef } from 'vue'
import type { Signature } from '#main/foundation/records/Signature.ts'
import { htmlOf, ownNodes } from '#pages/editor/editableHtml.ts'
import { EMPTY_LINE } from './bodyParts.ts'
import { editor } from './composition.ts'

export const signatures = shallowRef<Signature[]>([])
export const signatureId = ref<number | null>(null)

export async function loadSignatures(): Promise<void> {
  signatures.value = await window.signatureAPI.list()
}

const signatureWith = (id: number | null) => signatures.value.find(signature => signature.id === id)
const block = () => editor.value!.squire.getRoot().querySelector<HTMLElement>(':scope > [data-signature]')

/** Empty without a signature. */
export function signatureHtml(id: number | null): string {
  const signature = signatureWith(id)
  return signature
    ? `<div data-signature="${id}">${EMPTY_LINE}${htmlOf(ownNodes(signature.content_html))}</div>`
    : ''
}

/** After the editor got a whole text. */
export function noteSignature(): void {
  signatureId.value = Number(block()?.dataset.signature) || null
}

/** What the user has written above and below the signature's own lines, but within its element. */
function writtenAround(present: HTMLElement): Node[][] {
  const stored = ownNodes(signatureHtml(Number(present.dataset.signature))).firstElementChild
  const own = Array.from(stored?.childNodes ?? [], contentOf).filter(Boolean)
  const isOwn = (line: Node) => own.includes(contentOf(line))
  const lines = [...present.childNodes]
  const last = lines.findLastIndex(isOwn)
  // Of a signature that was changed, here or in the settings, only the place tells.
  const [from, to] =
    last < 0 ? [Math.max(lines.length - own.length, 0), lines.length] : [lines.findIndex(isOwn), last + 1]
  return [lines.slice(0, from), lines.slice(to)].map(part => (part.some(contentOf) ? part : []))
}

/** Empty for a blank line. */
function contentOf(line: Node): string {
  const pictures = (line as Partial<Element>).querySelectorAll?.('img') ?? []
  return [line.textContent?.trim(), ...Array.from(pictures, ({ src }) => src)].join('')
}

/** Puts the signature in place of the present one, or before the quote. It can be undone. */
export function chooseSignature(id: number | null): void {
  const { squire } = editor.value!
  const root = squire.getRoot()
  squire.saveUndoState()
  const nodes = root.ownerDocument.importNode(ownNodes(signatureHtml(id)), true)
  const quote = root.querySelector(':scope > [data-quote]')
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
  const isDefault = signatureId.value === (signatureWith(before)?.id ?? null)
  const isUnchanged = (block()?.textContent ?? '') === ownNodes(signatureHtml(before)).textContent
  if (before !== after && isDefault && isUnchanged) chooseSignature(after)
}
