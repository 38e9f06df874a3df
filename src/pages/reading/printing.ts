/*
 * Turns a mail into one HTML text and hands it over for printing, with header lines, attachment
 * names and the origins that pictures may load from. An open message lends its text and picture
 * setting through a shared map; otherwise the stored body is used, or fetched first, and trust in
 * the sender decides about pictures. The body is cleaned before generators write it out, batch by
 * batch, into one string in document order.
 */
import { linkAddress } from '#main/authenticity/shared/linkAddress.ts'
import { cleanDisplayText } from '#main/foundation/addresses/displayTexts.ts'
import { bodyNeedsFetch, mailBodyStateOf } from '#main/foundation/mails/MailBodyPlaceholders.ts'
import type { Mail } from '#main/foundation/records/Mail.ts'
import { sanitizeDisplayFilename } from '#main/mime/shared/AttachmentRisk.ts'
import { pictureRoom } from '#main/mime/shared/pictureRoom.ts'
import { inTurns } from '#pages/composables/turns.ts'
import { useToast } from '#pages/composables/useToast.ts'
import { t } from '#pages/i18n.ts'
import { addressLine, isWrittenByUser } from '#pages/people.ts'
import { fullTime } from '#pages/times.ts'
import { cleanAway } from './frame/cleanAway.ts'
import type { CleanMail } from './frame/cleanMail.ts'
import { loadInlinePictures, placeInlinePictures } from './frame/inlinePictures.ts'
import { standForBody } from './frame/mailParts.ts'
import { quotedIn } from './frame/quotedHistory.ts'
import { readOwnCheck } from './senderProof.ts'
import { type MessageBody, trustsPicturesOf } from './useMessageBody.ts'

/** So many elements are copied and written out without a noticeable wait. */
const AT_ONCE = 300

/** The messages that this window shows, by pid: they are printed as they are seen. */
export const openBodies = new Map<number, MessageBody>()

/** Remote pictures print only where the user has allowed them. */
export async function printMail(pid: number): Promise<void> {
  const [mail, files] = await Promise.all([
    window.emailAPI.getMailForMailPid(pid),
    window.attachmentAPI.getAttachmentsForMailPid(pid),
  ])
  // A message that is cut short or still being read lends only its picture setting, and its text
  // is loaded below. An empty text is still a string and prints, while null ends in the toast.
  const shown = openBodies.get(pid)
  const isShownWhole = shown && !shown.isCutShort.value && !shown.isBeingRead.value
  const html = (isShownWhole ? shown.shown.value : null) ?? (mail && (await loadBody(mail)))
  if (!mail || typeof html !== 'string') return void useToast().error(t('reading.printNoText'))
  const clean = await cleanAway(html)

  // The check is read only for a mail that is not open, which gets 'own' or 'none'; 'all' can come
  // only from an open message.
  const isTrusted = !shown && trustsPicturesOf(mail, await readOwnCheck(pid))
  const pictures = shown ? shown.shownPictures.value : isTrusted ? 'own' : 'none'
  const { root, remotePictures, ownPictures } = clean
  // Under 'own', remote pictures in quoted history are taken out, which has to happen before
  // standaloneHtml reads the same root.
  if (pictures === 'own') {
    const isQuoted = quotedIn(root)
    for (const picture of root.querySelectorAll('img:is([src^="http" i], [src^="//"])'))
      if (isQuoted(picture)) picture.remove()
  }
  const isPrinted = await window.windowAPI.printMail({
    subject: cleanDisplayText(mail.subject) || t('threadContent.noSubject'),
    from: addressLine(mail.mail_from),
    to: addressLine(mail.mail_to),
    cc: addressLine(mail.mail_cc),
    bcc: (await isWrittenByUser(mail)) ? addressLine(mail.mail_bcc) : '',
    date: fullTime(mail.date),
    attachments: files
      .filter(file => file.is_inline !== 1)
      .map(file => sanitizeDisplayFilename(file.filename)),
    html: await standaloneHtml(clean, await loadInlinePictures(pid), pictures !== 'none'),
    allowedImageSources: [
      ...new Set(
        { none: [], own: ownPictures, all: remotePictures }[pictures].map(address => new URL(address).origin),
      ),
    ],
  })
  if (!isPrinted) useToast().error(t('reading.printFailed'))
}

/**
 * The state is checked again after a fetch, so a body that is still not there gives null, while
 * one that is present but null gives ''.
 */
async function loadBody(stored: Mail): Promise<string | null> {
  const mail = bodyNeedsFetch(mailBodyStateOf(stored))
    ? await window.emailAPI.fetchMailBodyOnDemand(stored.pid)
    : stored
  return mail && mailBodyStateOf(mail) === 'present' ? (mail.mail_body ?? '') : null
}

/** The mail with its own pictures inside, and without links that would lead into the app. */
async function standaloneHtml(
  { root, isPlainText }: CleanMail,
  inlinePictures: Record<string, string>,
  showsRemote: boolean,
): Promise<string> {
  const inert = root.ownerDocument
  const hasRoomFor = pictureRoom()
  let html = ''

  /** Writes out what is in `copies`, and empties it. */
  function written(copies: HTMLElement): string {
    // Inline pictures go in first, as the removal below spares only addresses that start with
    // data:.
    placeInlinePictures(copies, inlinePictures, hasRoomFor)
    // A picture that may not load would print as a broken one.
    if (!showsRemote)
      for (const picture of copies.querySelectorAll('img:not([src^="data:" i])')) picture.remove()
    for (const link of copies.querySelectorAll('[href]')) {
      const address = linkAddress(link.getAttribute('href')!)
      if (URL.canParse(address)) link.setAttribute('href', address)
      else link.removeAttribute('href')
    }
    const text = copies.innerHTML
    copies.replaceChildren()
    return text
  }

  function* write(nodes: Iterable<Node>): Generator<void> {
    const copies = inert.createElement('div')
    let count = 0
    for (const node of nodes) {
      // A node counts with all elements inside it. Sizes 120, 150 and 80 make a batch of 270; the
      // third would bring it to 350, so it starts the next one.
      const size = 1 + (node instanceof Element ? node.getElementsByTagName('*').length : 0)
      if (count + size > AT_ONCE) {
        html += written(copies)
        count = 0
        yield
      }
      // A node over the limit is never cloned whole: its children are batched between its own
      // tags. The flush above has already written what precedes it, which keeps the order.
      if (size > AT_ONCE) yield* writeAround(node, write(node.childNodes))
      else copies.append(node.cloneNode(true))
      count += size
    }
    html += written(copies)
  }

  // The element is copied without children and its text cut before the closing tag: <td></td>
  // gives <td> and </td>, with the content written between them. A generator passed as content
  // runs only at yield*, so nothing of it lands before the opening tag.
  function* writeAround(element: Node, content: Iterable<void>): Generator<void> {
    const copies = inert.createElement('div')
    copies.append(element.cloneNode())
    const tags = written(copies)
    const end = tags.lastIndexOf('</')
    html += tags.slice(0, end)
    yield* content
    html += tags.slice(end)
  }

  const body = root.querySelector('body') ?? inert.createElement('body')
  // In the print the body's own styles may not reach the headers above it.
  const sheet = inert.createElement('div')
  standForBody(sheet, root)
  if (isPlainText) sheet.style.whiteSpace = 'pre-wrap'
  await inTurns(write(root.querySelectorAll('head > style')))
  // The nesting gives body, then sheet, then the content. The head's styles are already in the
  // string by then, so they come before it.
  await inTurns(writeAround(body, writeAround(sheet, write(body.childNodes))))
  return html
}
