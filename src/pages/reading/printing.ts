import { cleanDisplayText } from '#main/foundation/addresses/displayTexts.ts'
import { bodyNeedsFetch, mailBodyStateOf } from '#main/foundation/mails/MailBodyPlaceholders.ts'
import type { Mail, MailAddress } from '#main/foundation/records/Mail.ts'
import { sanitizeDisplayFilename } from '#main/mime/shared/AttachmentRisk.ts'
import { useToast } from '#pages/composables/useToast.ts'
import { t } from '#pages/i18n.ts'
import { personOf } from '#pages/people.ts'
import { fullTime } from '#pages/times.ts'
import { cleanAway } from './frame/cleanAway.ts'
import type { CleanMail } from './frame/cleanMail.ts'
import { loadInlinePictures, placeInlinePictures } from './frame/inlinePictures.ts'
import { type MessageBody, trustsPicturesOf } from './useMessageBody.ts'

/** The messages that this window shows, by pid: they are printed as they are seen. */
export const openBodies = new Map<number, MessageBody>()

/** Remote pictures print only where the user has allowed them. */
export async function printMail(pid: number): Promise<void> {
  const [mail, files] = await Promise.all([
    window.emailAPI.getMailForMailPid(pid),
    window.attachmentAPI.getAttachmentsForMailPid(pid),
  ])
  const shown = openBodies.get(pid)
  const isShownWhole = shown && !shown.isCutShort.value && !shown.isBeingRead.value
  const clean = (isShownWhole && shown.clean.value) || (mail && (await loadBody(mail)))
  if (!mail || !clean) return void useToast().error(t('reading.printNoText'))

  const showsPictures = shown ? shown.showsRemotePictures.value : trustsPicturesOf(mail)
  const isPrinted = await window.windowAPI.printMail({
    subject: cleanDisplayText(mail.subject) || t('threadContent.noSubject'),
    from: addressLine(mail.mail_from),
    to: addressLine(mail.mail_to),
    cc: addressLine(mail.mail_cc),
    date: fullTime(mail.date),
    attachments: files
      .filter(file => file.is_inline !== 1)
      .map(file => sanitizeDisplayFilename(file.filename)),
    html: standaloneHtml(clean, await loadInlinePictures(pid), showsPictures),
    allowedImageSources: showsPictures
      ? [...new Set(clean.remotePictures.map(address => new URL(address).origin))]
      : [],
  })
  if (!isPrinted) useToast().error(t('reading.printFailed'))
}

async function loadBody(stored: Mail): Promise<CleanMail | null> {
  const mail = bodyNeedsFetch(mailBodyStateOf(stored))
    ? await window.emailAPI.fetchMailBodyOnDemand(stored.pid)
    : stored
  return mail && mailBodyStateOf(mail) === 'present' ? cleanAway(mail.mail_body ?? '') : null
}

function addressLine(entries: MailAddress[]): string {
  return entries
    .map(personOf)
    .map(({ name, address }) => (address && name !== address ? `${name} <${address}>` : name))
    .join(', ')
}

/** The mail with its own pictures inside, and without links that would lead into the app. */
function standaloneHtml(
  { root }: CleanMail,
  inlinePictures: Record<string, string>,
  showsRemote: boolean,
): string {
  const copy = root.cloneNode(true) as HTMLElement
  placeInlinePictures(copy, inlinePictures)
  // A picture that may not load would print as a broken one.
  if (!showsRemote) for (const picture of copy.querySelectorAll('img:not([src^="data:" i])')) picture.remove()
  for (const link of copy.querySelectorAll('[href]')) {
    if (!URL.canParse(link.getAttribute('href')!)) link.removeAttribute('href')
  }
  // In the print the body's own styles may not reach the headers above it.
  const body = copy.querySelector('body')
  const sheet = copy.ownerDocument.createElement('div')
  sheet.style.cssText = body?.style.cssText ?? ''
  sheet.append(...(body?.childNodes ?? []))
  body?.append(sheet)
  return [...copy.querySelectorAll('head > style, body')].map(element => element.outerHTML).join('')
}
