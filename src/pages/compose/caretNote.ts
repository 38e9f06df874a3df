import type Squire from 'squire-rte'

// Who takes a mail back finds the caret where it was: the window's text notes its line, and how much of that is before it.

const NOTE = /^<div data-text="" data-caret="(\d+) (\d+)"/

export function withCaret(text: string, squire: Squire): string {
  const root = squire.getRoot()
  const { startContainer, startOffset } = squire.getSelection()
  const line = [...root.childNodes].findIndex(node => node.contains(startContainer))
  if (line < 0) return text
  const before = root.ownerDocument.createRange()
  before.setStart(root.childNodes[line]!, 0)
  before.setEnd(startContainer, startOffset)
  return text.replace('data-text=""', `data-text="" data-caret="${line} ${before.toString().length}"`)
}

export function putCaretBack(text: string, squire: Squire): void {
  const [, line, length] = NOTE.exec(text) ?? []
  const node = squire.getRoot().childNodes[Number(line)]
  if (!node) return
  const caret = node.ownerDocument!.createRange()
  caret.setStart(node, 0)
  const texts = node.ownerDocument!.createTreeWalker(node, NodeFilter.SHOW_TEXT)
  for (let left = Number(length); texts.nextNode(); ) {
    const { length: here } = texts.currentNode as Text
    caret.setStart(texts.currentNode, Math.min(left, here))
    if (left <= here) break
    left -= here
  }
  caret.collapse(true)
  squire.setSelection(caret)
  caret.startContainer.parentElement?.scrollIntoView({ block: 'center' })
}
