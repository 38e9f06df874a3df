/** The key of a folder: account id, a hyphen, path. Account 0 holds the app's own virtual folders. */
export function formatMailboxId(path: string, accountId: number): string {
  return `${accountId}-${path}`
}

/** Where the mails lie that the app writes itself. It belongs to no account, and has no row among the folders. */
export const APP_MAILBOX_ID = 'SYSTEM'

/** Where a mail lies, also one whose folder has no row, as Gmail's All Mail may. Takes the SQL of a mailbox id. */
export function mailboxPathSql(id: string): string {
  return `substr(${id}, instr(${id}, '-') + 1)`
}

/** Whether the folder's missing row is no loss: Gmail's All Mail gets one only where mail programs see it. */
export function needsNoFolderRowSql(path: string): string {
  return `(${path} LIKE '[Gmail]/%' OR ${path} LIKE '[Google Mail]/%')`
}

export interface MailboxAddress {
  accountId: number
  path: string
}

/** Null for anything that is no mailbox id. A bare account id has the empty path. */
export function parseMailboxId(mailboxId: unknown): MailboxAddress | null {
  if (typeof mailboxId !== 'string' || mailboxId === '') return null
  const hyphen = mailboxId.indexOf('-')
  const accountId = readDecimal(hyphen < 0 ? mailboxId : mailboxId.slice(0, hyphen))
  if (!Number.isFinite(accountId)) return null
  return { accountId, path: hyphen < 0 ? '' : mailboxId.slice(hyphen + 1) }
}

/** A decimal number with white space around it ignored; blank reads as 0, anything else as NaN. */
export function readDecimal(text: string): number {
  return /^[-+\d.e\s]*$/i.test(text) ? Number(text) : Number.NaN
}
