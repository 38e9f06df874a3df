/*
 * Gives the page its calls for listing, saving, previewing, opening and copying attachments, for
 * inline images and for calendar texts found in mails. Nearly all of them hand the page's
 * arguments straight to one channel; only `expandTnefMail` reshapes its argument. The open
 * confirmation runs in two halves: a request arrives through `onOpenConfirmRequest`, and the page
 * replies with `confirmOpen`.
 */
import type { Calls } from '../../calls.ts'

export function attachmentsBridge({ request, subscription, allow }: Calls) {
  // These names get no method in the groups below, so code looking for their use has to search for
  // the channel name itself.
  allow(
    'attachment-cache:stats',
    'attachment-cache:clear',
    'attachment-cache:evict',
    'attachment:progress',
    'attachment:stop-transfers',
    'mail-attachments-changed',
  )
  // The channel takes an object, while the page passes a bare pid: `expandTnefMail(7)` sends `{
  // mailPid: 7 }`.
  const expandTnefMail = request('tnef:expand-mail')
  return {
    emailAPI: { expandTnefMail: (mailPid: number) => expandTnefMail({ mailPid }) },
    attachmentAPI: {
      listPaged: request('attachments:list-paged'),
      count: request('attachments:count'),
      findMissing: request('attachments:missing'),
      getAttachmentsForMailPid: request('get-attachments-for-mailpid'),
      saveAttachmentToPath: request('save-attachment-to-path'),
      saveAttachmentsToPathBulk: request('save-attachments-to-path-bulk'),
      getAttachmentPreview: request('get-attachment-preview'),
      getAttachmentText: request('get-attachment-text'),
      openAttachmentWithDefaultApp: request('open-attachment-with-default-app'),
      quickLookAttachment: request('open-attachment-with-quick-look'),
      copyAttachmentToClipboard: request('copy-attachment-to-clipboard'),
      exportMailAttachmentsToTemp: request('export-mail-attachments-to-temp'),
      getInlineImagePortion: request('get-inline-images-for-mail'),
      saveMailBodyImage: request('save-mail-body-image'),
      copyMailBodyImage: request('copy-mail-body-image'),
      prefetchAttachmentsToCache: request('prefetch-attachments-to-cache'),
      onOpenConfirmRequest: subscription('attachment:open-confirm-request'),
      confirmOpen: request('attachment:open-confirm'),
    },
    calendarAPI: {
      getFirstIcsTextForMailPid: request('calendar:get-first-ics-text'),
      openIcsText: request('calendar:open-ics-text'),
    },
  }
}
