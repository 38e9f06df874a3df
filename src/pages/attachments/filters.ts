import type { AttachmentConditions, AttachmentFilter } from '#main/attachments/channels.ts'

const DAY_MS = 24 * 60 * 60 * 1000
const MEGABYTE = 1_000_000

/** What the MIME types of such files contain; one of it is enough. */
const TYPE_PARTS = {
  pictures: ['image/'],
  pdf: ['pdf'],
  documents: ['document', 'msword', 'ms-excel', 'ms-powerpoint', 'rtf', 'application/vnd.apple.'],
  archives: ['zip', '7z', 'x-tar', 'vnd.rar', 'x-rar'],
  audio: ['audio/'],
  video: ['video/'],
}
type FileType = keyof typeof TYPE_PARTS
export const FILE_TYPES = Object.keys(TYPE_PARTS) as FileType[]

/** What the filter fields hold; the empty text and 0 let everything through. */
export function noFilters() {
  return {
    filename: '',
    type: '' as FileType | '',
    subject: '',
    mail_from: '',
    mailboxId: '',
    accountId: 0,
    minMegabytes: 0,
    withinDays: 0,
  }
}

export function conditionsOf(q: string, chosen: ReturnType<typeof noFilters>): AttachmentConditions {
  const filters: AttachmentFilter[] = [
    ...(['filename', 'subject', 'mail_from'] as const).map(field => ({
      field,
      op: 'contains' as const,
      value: chosen[field].trim(),
    })),
    { field: 'mime_type', op: 'contains', value: chosen.type && TYPE_PARTS[chosen.type] },
    { field: 'mailbox_id', value: chosen.mailboxId },
    { field: 'mail_account_id', value: chosen.accountId },
    { field: 'size', op: 'greater_or_equal', value: chosen.minMegabytes * MEGABYTE },
  ]
  return {
    q,
    createdAfter: chosen.withinDays ? Date.now() - chosen.withinDays * DAY_MS : undefined,
    filters: filters.filter(({ value }) => value),
  }
}
