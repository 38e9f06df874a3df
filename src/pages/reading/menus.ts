import type { FileId, SaveMode } from '#main/attachments/channels.ts'
import { cidKey, isSaveableDataImageUrl } from '#main/mime/shared/cidImages.ts'
import type { AddressPreset, AddressRole } from '#main/search/shared/rulePresets.ts'
import { openComposeWindow } from '#pages/betweenWindows/typedAhead.ts'
import { useToast } from '#pages/composables/useToast.ts'
import { showContactCard } from '#pages/contacts/contactActions.ts'
import { t } from '#pages/i18n.ts'
import { createRuleFromMail } from '#pages/rules/ruleCommands.ts'
import {
  copyAttachment,
  openAttachment,
  saveAttachments,
  tellSaved,
} from './attachments/attachmentActions.ts'
import type { ClickedPart, WholeText } from './frame/mailView.ts'
import { openMailLink } from './links.ts'
import { printMail } from './printing.ts'

// The main process shows these menus and returns what is left for the page to do.

export async function showAddressMenu(
  address: string,
  role: AddressRole,
  mailAccountId: number,
): Promise<void> {
  const choice = await window.contextMenuAPI.showAddressContextMenu({ address, role })
  if (choice === 'compose') await openComposeWindow({ type: 'new', to: [address], mailAccountId })
  else if (choice === 'contact') await showContactCard(address, mailAccountId)
  else if (choice)
    await createRuleFromMail({
      preset: choice.slice('rule:'.length) as AddressPreset,
      address,
      mailAccountId,
    })
}

export async function showAttachmentMenu(attachmentId: FileId): Promise<void> {
  const choice = await window.contextMenuAPI.showAttachmentContextMenu(attachmentId)
  if (choice === 'open' || choice === 'quick-look')
    await openAttachment(attachmentId, { quickLook: choice === 'quick-look' })
  else if (choice === 'copy') await copyAttachment(attachmentId)
  else if (choice) await saveAttachments([attachmentId], choice === 'save-as' ? 'ask' : 'downloads')
}

export async function showMailTextMenu(
  pid: number,
  { link, selectedText, picture }: ClickedPart,
  whole: () => WholeText | Promise<WholeText>,
): Promise<void> {
  const address = picture?.address ?? ''
  // A remote picture belongs to another origin, so the page cannot read its bytes.
  const isOwn = address.startsWith('data:image/')
  const canSave = picture?.contentId !== undefined || isSaveableDataImageUrl(address)
  const choice = await window.channelAPI.invoke('show-mail-body-context-menu', {
    href: link?.href,
    selectedText,
    // Writing out a mail takes a moment.
    isLong: true,
    image: picture ? { save: canSave, copy: isOwn, address: isOwn ? undefined : address } : undefined,
  })
  if (choice === 'open-link') await openMailLink({ mailPid: pid, ...link! })
  else if (choice === 'print') await printMail(pid)
  else if (choice === 'copy-message' || choice === 'copy-message-text') {
    const { html, text } = await whole()
    await window.channelAPI.invoke('clipboard-write', {
      html: choice === 'copy-message' ? html : undefined,
      text,
    })
  } else if (choice === 'image-copy') await copyPicture(address)
  else if (choice) await savePicture(pid, picture!, choice === 'image-save-as' ? 'ask' : 'downloads')
}

async function copyPicture(address: string): Promise<void> {
  const picture = Object.assign(new Image(), { src: address })
  const isThere = await picture.decode().then(
    () => true,
    () => false,
  )
  const canvas = Object.assign(document.createElement('canvas'), {
    width: picture.naturalWidth,
    height: picture.naturalHeight,
  })
  if (isThere && canvas.width > 0) canvas.getContext('2d')?.drawImage(picture, 0, 0)
  const { status } = await window.attachmentAPI.copyMailBodyImage(canvas.toDataURL('image/png'))
  if (status === 'error') useToast().error(t('reading.files.copyFailed'))
}

/** A picture that came as a part of the mail keeps its own name. */
async function savePicture(
  pid: number,
  { address, contentId }: NonNullable<ClickedPart['picture']>,
  mode: SaveMode,
): Promise<void> {
  const parts = contentId ? await window.attachmentAPI.getAttachmentsForMailPid(pid) : []
  const part = parts.find(({ cid }) => cidKey(cid) === contentId)
  if (part) return saveAttachments([part.id], mode)

  const result = await window.attachmentAPI.saveMailBodyImage(address, mode)
  if (result.status === 'error') useToast().error(t('reading.files.saveFailed'))
  else if (result.status === 'ok') tellSaved(result.dir, { name: result.savedName })
}
