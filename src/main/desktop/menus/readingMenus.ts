/*
 * Shows the menus for a right click on a mail's text, an address or an attachment. Entries made
 * with answers(...) become the result of the request, so the page that asked carries them out; the
 * copying entries write to the clipboard here. Text from the page goes through textOf, so a
 * missing or mistyped value counts as empty.
 */
import { isSafeExternalUrl } from '#main/connections/web/urlSchemes.ts'
import { t } from '#main/i18n/mainI18n.ts'
import type { Handlers } from '#main/runtime/requests.ts'
import { sendTo } from '#main/runtime/windowEvents.ts'
import { toAddressRole } from '#main/search/shared/rulePresets.ts'
import { clipboard } from '#platform/clipboard.ts'
import type { Page } from '#platform/types.ts'
import type { AddressChoice, AttachmentChoice, MailTextChoice, MailTextClick } from '../channels.ts'
import { popUpForChoice, SEPARATOR } from './contextMenu.ts'
import { createRuleForAddress } from './createRuleEntries.ts'

/** The menus of a displayed mail. They copy by themselves, and leave everything else to the page. */
export const readingMenuRequests = {
  'show-mail-body-context-menu': ({ page }, click) => showMailTextMenu(page, click ?? {}),

  'show-address-context-menu': ({ page }, request) => {
    const address = textOf(request?.address).trim().toLowerCase()
    // Without an @ no menu opens, and the page gets null at once.
    if (!address.includes('@')) return null
    return popUpForChoice<AddressChoice>(page, answers => [
      copying(t('addressContextMenu.copyAddress'), address),
      { label: t('addressContextMenu.compose'), click: answers('compose') },
      { label: t('contactCard.show'), click: answers('contact') },
      SEPARATOR,
      createRuleForAddress(address, toAddressRole(request.role), answers),
    ])
  },

  'show-attachment-context-menu': async ({ page }, { attachmentId, busy }) => {
    // Only a literal true greys the entries; the menu opens all the same.
    const enabled = busy !== true
    const choice = await popUpForChoice<AttachmentChoice>(page, answers => [
      process.platform === 'darwin' && {
        label: t('attachmentContextMenu.quickLook'),
        enabled,
        click: answers('quick-look'),
      },
      { label: t('attachmentContextMenu.open'), enabled, click: answers('open') },
      SEPARATOR,
      { label: t('attachmentContextMenu.copy'), enabled, click: answers('copy') },
      { label: t('attachmentContextMenu.saveAs'), enabled, click: answers('save-as') },
      { label: t('attachmentContextMenu.saveToDownloads'), enabled, click: answers('save-downloads') },
    ])
    // Sent whether or not something was chosen, and before the choice itself is returned.
    sendTo(page, 'attachment-context-menu-closed', attachmentId)
    return choice
  },
} satisfies Handlers

function showMailTextMenu(page: Page, click: MailTextClick): Promise<MailTextChoice | null> {
  const href = textOf(click.href)
  // The trimmed text only decides whether the copy entry appears; what is copied keeps its spaces.
  const selected = textOf(click.selectedText)
  const wholeText = textOf(click.copyText)
  // For a long mail both whole-message entries stay enabled and are answered to the page.
  // Otherwise they copy the text that came with the click, and are greyed when there is none.
  const isLong = click.isLong === true
  // A link that fails the check gets neither the open nor the copy entry.
  const isLink = href !== '' && isSafeExternalUrl(href)
  const [, mailAddress] = /^mailto:([^?]+)/i.exec(href) ?? []
  // A click beside an image has no image data, so all three are undefined and the image entries
  // stay out.
  const { save, copy, address } = click.image ?? {}
  return popUpForChoice<MailTextChoice>(page, answers => [
    isLink && { label: t('mailBodyContextMenu.openLink'), click: answers('open-link') },
    isLink && copying(t('mailBodyContextMenu.copyLinkUrl'), href),
    mailAddress !== undefined && copying(t('mailBodyContextMenu.copyEmailAddress'), mailAddress),
    SEPARATOR,
    save === true && { label: t('mailBodyContextMenu.saveImageAs'), click: answers('image-save-as') },
    save === true && {
      label: t('mailBodyContextMenu.saveImageToDownloads'),
      click: answers('image-save-downloads'),
    },
    copy === true && { label: t('mailBodyContextMenu.copyImage'), click: answers('image-copy') },
    /^https?:\/\//i.test(textOf(address)) &&
      copying(t('mailBodyContextMenu.copyImageAddress'), textOf(address)),
    SEPARATOR,
    selected.trim() !== '' && copying(t('mailBodyContextMenu.copy'), selected),
    {
      label: t('mailBodyContextMenu.copyFullMessage'),
      enabled: isLong || Boolean(click.copyHtml || wholeText),
      click: isLong ? answers('copy-message') : () => clipboard.writeHTML(textOf(click.copyHtml), wholeText),
    },
    {
      label: t('mailBodyContextMenu.copyFullMessagePlaintext'),
      enabled: isLong || wholeText !== '',
      click: isLong ? answers('copy-message-text') : () => clipboard.writeText(wholeText),
    },
    SEPARATOR,
    { label: t('mailBodyContextMenu.print'), click: answers('print') },
  ])
}

const textOf = (value: unknown) => (typeof value === 'string' ? value : '')

/**
 * The text is fixed when the menu is built, and written only when the entry is chosen.
 */
const copying = (label: string, text: string) => ({ label, click: () => clipboard.writeText(text) })
