/** The passphrases of mails that wait to be signed, by outbox id. They never touch the disk and end with the process. */
const passphrases = new Map<number, string>()

export function putOutboxPassphrase(id: number, passphrase: string): void {
  passphrases.set(id, passphrase)
}

export function peekOutboxPassphrase(id: number): string | null {
  return passphrases.get(id) ?? null
}

export function dropOutboxPassphrase(id: number): void {
  passphrases.delete(id)
}
