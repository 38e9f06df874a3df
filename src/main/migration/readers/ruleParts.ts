// Conditions and folder targets in the forms that the rule mapper reads.
import type { ParsedCondition } from '../importModel.ts'

/** By the header's name in lower case. */
export const ADDRESS_HEADER_FIELDS = {
  from: 'from',
  sender: 'from',
  to: 'to',
  cc: 'cc',
  bcc: 'bcc',
  'reply-to': 'reply_to',
}
export const HEADER_FIELDS = { ...ADDRESS_HEADER_FIELDS, subject: 'subject' }

/** A condition without a counterpart here. The mapper reports it by this name. */
export const namedCondition = (field: string, value = ''): ParsedCondition => ({ field, operator: '', value })

/** Stands in for a damaged condition: just leaving it out would make the rule match more mail. */
export const unreadableCondition = () => namedCondition('Unreadable condition')

export function accountCondition(address: string): ParsedCondition {
  return { field: 'account', operator: 'equals', value: address }
}

/** The value of a date condition. Empty for an invalid date. */
export function localDay(moment: Date): string {
  if (Number.isNaN(moment.getTime())) return ''
  return [moment.getFullYear(), moment.getMonth() + 1, moment.getDate()]
    .map(part => String(part).padStart(2, '0'))
    .join('-')
}

// encodeURIComponent throws on half a surrogate pair.
const encoded = (part: string) => encodeURIComponent(part.toWellFormed())

export function imapFolderTarget(login: string, host: string, levels: string[]): string {
  return `imap://${encoded(login)}@${host}/${levels.map(encoded).join('/')}`
}

export function localFolderTarget(levels: string[]): string {
  return `mailbox://nobody@Local%20Folders/${levels.map(encoded).join('/')}`
}

export function folderLevels(path: string, delimiter = '/'): string[] {
  return path
    .split(delimiter)
    .map(level => level.trim())
    .filter(Boolean)
}
