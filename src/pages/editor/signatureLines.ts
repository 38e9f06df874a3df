import type Squire from 'squire-rte'

/**
 * Where a mail's own signature begins and ends. What the user writes or pastes right beside it lies in its element too,
 * or parts that. So only the lines that are still as they came belong to it; all else is the user's.
 */

const ELEMENTS = ':scope > [data-signature]'

export function signatureIn(root: Element): HTMLElement | null {
  const parts = [...root.querySelectorAll<HTMLElement>(ELEMENTS)]
  return parts.find(part => signatureLines(part).length > 0) ?? parts[0] ?? null
}

/** With the blank ones among them. */
export function signatureLines(signature: HTMLElement): ChildNode[] {
  const left = signature.dataset.lines?.split(' ').filter(Boolean) ?? []
  const lines = [...signature.childNodes]
  // From below, and each once: the user may have written the same above.
  const own = lines.toReversed().filter(line => {
    const at = left.lastIndexOf(digestOf(line))
    return at >= 0 && left.splice(at, 1)
  })
  const between = lines.slice(lines.indexOf(own.at(-1)!), lines.indexOf(own[0]!) + 1)
  return own.length > 0 ? between.filter(line => own.includes(line) || !contentOf(line)) : []
}

/** As `signatureLines`, with those that the user has rewritten in their places. */
export function editedSignatureLines(signature: HTMLElement): ChildNode[] {
  const digests = signature.dataset.lines?.split(' ') ?? []
  const lines = [...signature.childNodes]
  const written = lines.filter(contentOf)
  const own = signatureLines(signature).filter(contentOf)
  if (own.length === 0) return written.slice(-digests.length)
  const [first, last] = [own[0]!, own.at(-1)!]
  const above = written.indexOf(first) - digests.indexOf(digestOf(first))
  const below = written.indexOf(last) + digests.length - 1 - digests.lastIndexOf(digestOf(last))
  const edges = [written[Math.max(0, above)]!, written[Math.min(below, written.length - 1)]!]
  return lines.slice(lines.indexOf(edges[0]!), lines.indexOf(edges[1]!) + 1)
}

const BLOCKS = 'address, blockquote, center, dl, div, h1, h2, h3, h4, h5, h6, hr, ol, p, pre, table, ul'

/** Puts bare text into lines. Squire would do so at the next Backspace, and nobody would know them again. */
export function inLines<T extends ParentNode & Node>(signature: T): T {
  let line: Element | null = null
  for (const node of [...signature.childNodes]) {
    const element = node as Node & Partial<Element>
    const isBlock = element.matches?.(BLOCKS) || element.querySelector?.(BLOCKS)
    const isBreak = node.nodeName === 'BR'
    if (isBlock || (!line && !isBreak && !contentOf(node))) line = null
    else if (line && isBreak) {
      node.remove()
      line = null
    } else {
      if (!line) {
        line = signature.ownerDocument!.createElement('div')
        node.before(line)
      }
      line.append(node)
      if (isBreak) line = null
    }
  }
  return signature
}

/** Nothing is missing in it, nor written into it. */
export const isWhole = (signature: HTMLElement): boolean =>
  ` ${digestsOf(signature)} `.includes(` ${signature.dataset.lines} `)

/** Runs what may bring another signature along. That is text like any other: the mail's own stays the only one. */
export function keepingSignature(root: Element, change: () => void): void {
  const before = signatureIn(root)
  const held = before && (signatureLines(before)[0] ?? before)
  change()
  if (!held || !root.contains(held)) return
  for (const other of root.querySelectorAll(ELEMENTS))
    if (!other.contains(held))
      for (const name of ['data-signature', 'data-lines', 'class']) other.removeAttribute(name)
}

/** Whoever clicks into the empty space below a signature wants to go on writing, and not in its last line. */
export function writeAboveSignature(squire: Squire, { target, clientY }: MouseEvent): void {
  const root = squire.getRoot()
  const last = root.lastElementChild
  if (target !== root || !last?.matches('[data-signature]') || clientY < last.getBoundingClientRect().bottom)
    return
  // The end of a selection that was drawn with the mouse is a click, too.
  if (!squire.getSelection().collapsed) return
  if (!last.previousElementSibling) squire.modifyDocument(() => last.before(squire.createDefaultBlock()))
  const end = root.ownerDocument.createRange()
  end.selectNodeContents(last.previousElementSibling!)
  end.collapse(!last.previousElementSibling!.textContent)
  squire.setSelection(end)
}

/** Squire joins neighbours that look alike, and one of them would lose its mark. */
export function keepPartsApart(root: Element): void {
  for (const part of root.querySelectorAll(':scope > :is([data-signature], [data-quote])'))
    part.className = part.matches('[data-quote]') ? 'mail-quote' : 'mail-signature'
}

/** Empty for a blank line. */
export function contentOf(line: Node): string {
  const pictures = (line as Partial<Element>).querySelectorAll?.('img') ?? []
  return [line.textContent?.replace(/\s+/g, ''), ...Array.from(pictures, ({ src }) => src)].join('')
}

export const digestsOf = ({ childNodes }: ParentNode): string =>
  Array.from(childNodes, digestOf).filter(Boolean).join(' ')

/** Tells a line again, but not to others what the user has deleted from it. Empty for a blank line. */
function digestOf(line: Node): string {
  const content = contentOf(line)
  let digest = 0
  for (let at = 0; at < content.length; at++) digest = (Math.imul(digest, 31) + content.charCodeAt(at)) | 0
  return content && digest.toString(36)
}
