import type Squire from 'squire-rte'
import { isValidEmail } from '#main/foundation/addresses/addressHeaders.ts'
import { isSafePictureUrl } from '#main/mime/shared/cidImages.ts'
import { base64Of } from '#pages/composables/base64Of.ts'
import { useConfirm } from '#pages/composables/useConfirm.ts'
import { useToast } from '#pages/composables/useToast.ts'
import { t } from '#pages/i18n.ts'

export const PICTURE_TYPES = ['image/png', 'image/jpeg', 'image/gif', 'image/webp']
/** The picture is part of the text, which is copied with every save. */
const MAX_PICTURE_MB = 10
/** As much as most servers take. */
const MAX_PICTURES_MB = 25

export function linkAtCaret(squire: Squire): HTMLAnchorElement | null {
  const node = squire.getSelection().commonAncestorContainer
  return (node.nodeType === Node.ELEMENT_NODE ? (node as Element) : node.parentElement)?.closest('a') ?? null
}

/** Makes the selection a link, or changes the link that it lies in; an empty address takes the link away. */
export async function askForLink(squire: Squire): Promise<void> {
  const caret = squire.getSelection().cloneRange()
  const link = selectLink(squire)
  const range = squire.getSelection().cloneRange()
  const entered = await useConfirm().prompt({
    title: t('editor.link'),
    message: t('editor.linkAddress'),
    confirmLabel: t('common.apply'),
    inputValue: link?.getAttribute('href') ?? '',
    placeholder: 'https://',
  })
  // The dialog is still in front of the editor.
  await new Promise(requestAnimationFrame)
  squire.focus().setSelection(entered === null ? caret : range)
  if (entered === null) return
  const address = linkAddress(entered.trim())
  if (address) leaveLink(squire.makeLink(address))
  else if (entered.trim() === '') leaveLink(squire.removeLink())
  else useToast().error(t('editor.badLink'))
}

/** What is typed next is no part of a link that has just been made, and does not replace the words. */
export function leaveLink(squire: Squire): void {
  const behind = squire.getSelection()
  behind.collapse(false)
  squire.setSelection(behind)
  const link = linkAtCaret(squire)
  if (link) behind.setStartAfter(link)
  squire.setSelection(behind)
}

export function removeLink(squire: Squire): void {
  if (selectLink(squire)) leaveLink(squire.removeLink())
}

function selectLink(squire: Squire): HTMLAnchorElement | null {
  const link = linkAtCaret(squire)
  if (!link) return null
  const range = link.ownerDocument.createRange()
  range.selectNodeContents(link)
  squire.setSelection(range)
  return link
}

/** What a mail's links may begin with. */
const LINK = /^(?:(?:https?|ftps?):\/\/|(?:mailto|tel|callto|sms|xmpp|matrix):)/i
/** With digits behind the colon, it would be a host and its port. */
const OTHER_SCHEME = /^(?:\\\\|[a-z][a-z\d+.-]*:(?!\d))/i

function linkAddress(text: string): string | null {
  if (LINK.test(text)) return URL.parse(text)?.href ?? null
  if (OTHER_SCHEME.test(text)) return null
  if (isValidEmail(text) && !text.includes('/')) return `mailto:${text}`
  return URL.parse(`https://${text}`)?.href ?? null
}

const fitsIntoText = ({ type, size }: File): boolean =>
  PICTURE_TYPES.includes(type) && size <= MAX_PICTURE_MB * 2 ** 20

/** More pictures are better attached, where they can be made smaller: a text can grow too long for the browser. */
export const belongInText = (files: readonly File[]): boolean =>
  files.every(fitsIntoText) && files.reduce((sum, { size }) => sum + size, 0) <= MAX_PICTURES_MB * 2 ** 20

let coming: Promise<unknown> | null = null

/** Null when no picture is on its way into the text. */
export const comingPictures = (): Promise<unknown> | null => coming

export async function insertPictures(squire: Squire, files: readonly File[]): Promise<void> {
  const inserting = insertEach(squire, files)
  const all = Promise.allSettled([coming, inserting]).then(() => {
    if (coming === all) coming = null
  })
  coming = all
  // The text counts as changed from now on: its window may be closed before a large picture is read.
  squire.fireEvent('input')
  await inserting
}

async function insertEach(squire: Squire, files: readonly File[]): Promise<void> {
  for (const file of files) {
    const url = fitsIntoText(file) && `data:${file.type};base64,${await base64Of(file)}`
    if (isSafePictureUrl(url)) {
      squire.focus().saveUndoState()
      // Squire would put it before the selected words.
      if (!squire.getSelection().collapsed) squire.insertHTML('')
      squire.insertImage(url, { alt: '', style: 'max-width: 100%' })
    } else useToast().error(t('editor.badPicture', { name: file.name, limit: MAX_PICTURE_MB }))
  }
}
