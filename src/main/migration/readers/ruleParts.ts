// Conditions and folder targets in the forms that the rule mapper reads.
import type { ParsedCondition } from '../importModel.ts'

/** A condition without a counterpart here. The mapper reports it by this name. */
export const namedCondition = (field: string, value = ''): ParsedCondition => ({ field, operator: '', value })

/** Stands in for a damaged condition: just leaving it out would make the rule match more mail. */
export const unreadableCondition = () => namedCondition('Unreadable condition')

export function accountCondition(address: string): ParsedCondition {
  return { field: 'account', operator: 'equals', value: address }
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
