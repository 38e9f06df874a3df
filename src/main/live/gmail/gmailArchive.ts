/** Archiving on Gmail takes the Inbox label off, so only a mail of the INBOX has anything to lose. */
function isGmailArchivable(uid: unknown, path: string | null | undefined): boolean {
  return Number(uid) > 0 && path?.trim().toUpperCase() === 'INBOX'
}

/** The places, in two parallel lists, of the mails that an archive moves. */
export function gmailArchivableIndexes(
  uids: readonly unknown[],
  paths: readonly (string | null | undefined)[],
): number[] {
  return [...uids.keys()].filter(index => isGmailArchivable(uids[index], paths[index]))
}
