import type { SaveMode } from '#main/attachments/channels.ts'
import { cidKey, isSaveableDataImageUrl } from '#main/mime/shared/cidImages.ts'
import type { AddressPreset, AddressRole } from '#main/search/shared/rulePresets.ts'
import { useToast } from '#pages/composables/useToast.ts'
import { showContactCard } from '#pages/contacts/contactActions.ts'
import { t } from '#pages/i18n.ts'
import { createRuleFromMail } from '#pages/rules/ruleCommands.ts'
import { openComposeWindow } from '#pages/typedAhead.ts'
import {
  copyAttachment,
  openAttachment,
  saveAttachments,
  tellSaved,
} from './attachments/attachmentActions.ts'
import { writtenMail } from './frame/copying.ts'
import { addressOf, contentIdOf } from './frame/inlinePictures.ts'
import type { MailLink } from './frame/MailFrame.vue'
import { openMailLink } from './links.ts'
import { printMail } from './printing.ts'

// The main process shows these menus and returns what is left for the page to do.

/** Writing out a longer mail would keep its menu waiting. */
const LONG_TEXT = 100_000
const LONG_OF_ELEMENTS = 2_000

export async function showAddressMenu(
  address: string,
  role: AddressRole,
  mailAccountId: number,
): Promise<void> {
  const choice = await window.contextMenuAPI.showAddressContextMenu({ address, role })
  if (choice === 'compose') await openComposeWindow({ type: 'new', to: [address], mailAccountId })
  else if (choice === 'contact') await showContactCard(address)
  else if (choice)
    await createRuleFromMail({
      preset: choice.slice('rule:'.length) as AddressPreset,
      address,
      mailAccountId,
    })
}

export async function showAttachmentMenu(attachmentId: number): Promise<void> {
  const choice = await window.contextMenuAPI.showAttachmentContextMenu(attachmentId)
  if (choice === 'open' || choice === 'quick-look')
    await openAttachment(attachmentId, { quickLook: choice === 'quick-look' })
  else if (choice === 'copy') await copyAttachment(attachmentId)
  else if (choice) await saveAttachments([attachmentId], choice === 'save-as' ? 'ask' : 'downloads')
}

/** `event` is that of the mail's frame. */
export async function showMailTextMenu(pid: number, event: MouseEvent, link: MailLink | null): Promise<void> {
  event.preventDefault()
  const clicked = event.target as Element
  const frame = clicked.ownerDocument
  const picture = clicked.closest('img')
  const address = picture ? addressOf(picture) : ''
  // A remote picture belongs to another origin, so the page cannot read its bytes.
  const isOwn = address.startsWith('data:image/')
  const canSave = picture !== null && (contentIdOf(picture) !== undefined || isSaveableDataImageUrl(address))
  const choice = await window.channelAPI.invoke('show-mail-body-context-menu', {
    href: link?.href,
    selectedText: String(frame.getSelection() ?? ''),
    ...(isLong(frame) ? { isLong: true } : wholeMail(frame)),
    image: picture ? { save: canSave, copy: isOwn, address: isOwn ? undefined : address } : undefined,
  })
  if (choice === 'open-link') await openMailLink(link!)
  else if (choice === 'print') await printMail(pid)
  else if (choice === 'copy-message' || choice === 'copy-message-text') await copyWhole(frame, choice)
  else if (choice === 'image-copy') await copyPicture(picture!)
  else if (choice) await savePicture(pid, picture!, choice === 'image-save-as' ? 'ask' : 'downloads')
}

/** A picture stands in it as letters. */
const isLong = ({ body }: Document) =>
  body.getElementsByTagName('*').length > LONG_OF_ELEMENTS ||
  body.textContent.length > LONG_TEXT ||
  body.querySelector('img[src^="data:"]') !== null

async function copyWhole(frame: Document, choice: 'copy-message' | 'copy-message-text'): Promise<void> {
  const { copyHtml, copyText } = wholeMail(frame)
  const html = choice === 'copy-message' ? copyHtml : undefined
  await window.channelAPI.invoke('clipboard-write', { html, text: copyText })
}

/** With the quoted text that is folded away. */
function wholeMail({ body, documentElement: { classList } }: Document): {
  copyHtml: string
  copyText: string
} {
  const isFolded = classList.contains('folded')
  classList.remove('folded')
  // biome-ignore lint/performance/useDomNodeTextContent: the text must keep its lines
  const whole = { copyHtml: writtenMail(body), copyText: body.innerText }
  classList.toggle('folded', isFolded)
  return whole
}

async function copyPicture(picture: HTMLImageElement): Promise<void> {
  const canvas = Object.assign(document.createElement('canvas'), {
    width: picture.naturalWidth,
    height: picture.naturalHeight,
  })
  if (canvas.width > 0) canvas.getContext('2d')?.drawImage(picture, 0, 0)
  const { status } = await window.attachmentAPI.copyMailBodyImage(canvas.toDataURL('image/png'))
  if (status === 'error') useToast().error(t('reading.files.copyFailed'))
}

/** A picture that came as a part of the mail keeps its own name. */
async function savePicture(pid: number, picture: HTMLImageElement, mode: SaveMode): Promise<void> {
  const key = contentIdOf(picture)
  const parts = key ? await window.attachmentAPI.getAttachmentsForMailPid(pid) : []
  const part = parts.find(({ cid }) => cidKey(cid) === key)
  if (part) return saveAttachments([part.id], mode)

  const result = await window.attachmentAPI.saveMailBodyImage(picture.src, mode)
  if (result.status === 'error') useToast().error(t('reading.files.saveFailed'))
  else if (result.status === 'ok') tellSaved(result.dir, { name: result.savedName })
}
