import { ref, shallowRef } from 'vue'
import type { Signature } from '#main/foundation/records/Signature.ts'
import { useToast } from '#pages/composables/useToast.ts'
import { htmlOf, ownNodes } from '#pages/editor/editableHtml.ts'
import {
  contentOf,
  digestsOf,
  editedSignatureLines,
  inLines,
  isWhole,
  keepPartsApart,
  signatureIn,
  signatureLines,
} from '#pages/editor/signatureLines.ts'
import { t } from '#pages/i18n.ts'
import { EMPTY_LINE } from './bodyParts.ts'
import { editor } from './composition.ts'

export const signatures = shallowRef<Signature[]>([])
/** Undefined for one that is not among them, such as one from another computer. */
export const signatureId = ref<number | null>()

export async function loadSignatures(): Promise<void> {
  signatures.value = await window.signatureAPI.list()
}

const signatureWith = (id: number | null) => signatures.value.find(signature => signature.id === id)

const linesOf = ({ content_html }: Signature) => inLines(ownNodes(content_html))

/** Empty without a signature. `isChosen` is for one that the user has picked in place of the sender's, and that stays whoever that is. */
export function signatureHtml(id: number | null, isChosen = false): string {
  const signature = signatureWith(id)
  if (!signature) return ''
  const nodes = linesOf(signature)
  const mark = isChosen ? ' data-chosen=""' : ''
  return `<div data-signature="${id}"${mark} data-lines="${digestsOf(nodes)}">${EMPTY_LINE}${htmlOf(nodes)}</div>`
}

function presentSignature(): HTMLElement | null {
  const { squire } = editor.value!
  const present = signatureIn(squire.getRoot())
  // A mail that has left once does not tell its lines any more.
  if (present && !present.dataset.lines) {
    const known = signatureWith(Number(present.dataset.signature))
    squire.modifyDocument(() => {
      inLines(present).dataset.lines = known ? digestsOf(linesOf(known)) : ''
    })
  }
  return present
}

/** After the editor got a whole text. */
export function noteSignature(): void {
  const present = presentSignature()
  signatureId.value = present ? knownAs(present)?.id : null
}

/** A number means another signature, or none, on another computer of the user. */
const knownAs = ({ dataset: { signature: id, lines } }: HTMLElement): Signature | undefined =>
  [signatureWith(Number(id)), ...signatures.value].find(
    signature => signature && digestsOf(linesOf(signature)) === lines,
  )

const idOf = (present: HTMLElement): number => knownAs(present)?.id ?? Number(present.dataset.signature)

/** What the text has from its sender, whose settings may name another signature by now. */
export function signatureOfText(): number | null {
  const present = presentSignature()
  return present && present.dataset.chosen === undefined ? idOf(present) : null
}

/** Puts the signature in place of the present one, or before the quote. It can be undone. */
export function chooseSignature(id: number | null): void {
  // An undo may go back past this after the sender has changed.
  if (id === null || ofSender === null) lacksBySender = id !== null
  editor.value!.squire.saveUndoState()
  putSignature(id, id !== ofSender)
}

function putSignature(id: number | null, isChosen = false, oldLines = signatureLines): void {
  const { squire } = editor.value!
  const root = squire.getRoot()
  const nodes = root.ownerDocument.importNode(ownNodes(signatureHtml(id, isChosen)), true)
  const present = presentSignature()
  if (present) {
    const caret = squire.getSelection()
    const { startContainer, startOffset } = caret
    const [above, below] = writtenAround(present, oldLines(present)) as [Node[], Node[]]
    present.replaceWith(...above, nodes, ...below)
    if (startContainer !== root && root.contains(startContainer)) {
      caret.setStart(startContainer, startOffset)
      caret.collapse(true)
      squire.setSelection(caret)
    }
  } else {
    // Above it, the user may have copied some of its lines.
    const quote = [...root.querySelectorAll(':scope > [data-quote]')].at(-1) ?? null
    const gap = quote?.previousElementSibling
    const isGap = gap?.outerHTML === EMPTY_LINE && gap !== root.firstElementChild
    root.insertBefore(nodes, isGap ? gap : quote)
  }
  keepPartsApart(root)
  noteSignature()
}

/** What the user has written above and below the signature's lines, but within its element. */
function writtenAround(present: HTMLElement, own: ChildNode[]): Node[][] {
  const lines = [...present.childNodes]
  const end = own.length > 0 ? lines.indexOf(own.at(-1)!) : lines.length
  return [lines.slice(0, end), lines.slice(end)]
    .map(part => part.filter(line => !own.includes(line)))
    .map(part => (part.some(contentOf) ? part : []))
}

let ofSender: number | null = null
/** A text without a signature has none because of its sender, and not because the user wants none. */
let lacksBySender = false

/** Follows a change of sender, unless the user has chosen another signature or written into this one. */
export function swapDefaultSignature(before: number | null, after: number | null): void {
  noteSignature()
  ofSender = after
  if (before === after) return
  if (!isDefault(before)) return tellOfEdited(after)
  lacksBySender ||= !presentSignature()
  editor.value!.squire.saveUndoState()
  putSignature(after)
}

function tellOfEdited(after: number | null): void {
  const present = presentSignature()
  if (!present || present.dataset.chosen !== undefined || isWhole(present) || idOf(present) === after) return
  useToast().add({
    type: 'info',
    message: t('compose.window.signatureEdited'),
    timeoutMs: 0,
    key: 'signature-edited',
    action: {
      label: t('compose.library.replaceSignature'),
      callback() {
        editor.value!.squire.saveUndoState()
        putSignature(ofSender, false, editedSignatureLines)
      },
    },
  })
}

/** An undo brings back an earlier text, but not its sender. `first` is the default signature of the one that the mail begins with. */
export function followUndo(first: number | null): void {
  const { squire } = editor.value!
  ofSender = first
  squire.addEventListener('undoStateChange', event => {
    const wasChanged = !(event as CustomEvent<{ canRedo: boolean }>).detail.canRedo
    if (wasChanged) {
      // The user may have deleted the signature.
      if (!signatureIn(squire.getRoot())) lacksBySender = false
    } else if (isOfAnotherSender()) squire.modifyDocument(() => putSignature(ofSender))
    else noteSignature()
  })
}

function isOfAnotherSender(): boolean {
  const present = presentSignature()
  if (!present) return lacksBySender && ofSender !== null
  return present.dataset.chosen === undefined && idOf(present) !== ofSender && isWhole(present)
}

function isDefault(id: number | null): boolean {
  const present = presentSignature()
  if (!present) return !signatureWith(id)
  // It may have been edited in the settings since.
  return present.dataset.chosen === undefined && idOf(present) === id && isWhole(present)
}
