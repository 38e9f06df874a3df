const changed = new Set<string>()

/** The windows hear of it at the end of the cycle. */
export function noteFolderChanged(mailboxId: string): void {
  if (mailboxId) changed.add(mailboxId)
}

/** The folders noted since the last call. */
export function takeChangedFolders(): string[] {
  const mailboxIds = [...changed]
  changed.clear()
  return mailboxIds
}
