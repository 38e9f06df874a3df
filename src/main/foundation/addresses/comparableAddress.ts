/** What a domain of other letters than ASCII is made of, and nothing that a web address would read as its own. */
const DOMAIN = /^[\p{L}\p{M}\p{N}\p{So}._-]+$/u

/**
 * Trimmed, in lower case and with its domain in ASCII: addresses of one mailbox give the same text. Servers name such a
 * domain in ASCII, people type its letters.
 */
export function comparableAddress(address: string | null | undefined): string {
  const text = (address ?? '').trim().toLowerCase()
  const at = text.lastIndexOf('@') + 1
  const domain = text.slice(at)
  if (/^[\0-\x7f]*$/.test(domain) || !DOMAIN.test(domain)) return text
  return text.slice(0, at) + (URL.parse(`http://${domain}`)?.hostname || domain)
}

/** Mail to "me+shop@example.org" comes to "me@example.org". */
export function withoutPlusTag(address: string): string {
  return address.replace(/^([^+]*)\+[^@]*@/, '$1@')
}
