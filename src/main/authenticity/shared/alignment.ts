/** The domain of an address, or a domain itself, as domains are compared. */
export function domainOfAuthValue(value: string | null | undefined): string {
  const text = value ?? ''
  return text
    .slice(text.lastIndexOf('@') + 1)
    .trim()
    .toLowerCase()
    .replace(/\.$/, '')
}

/** A domain and its subdomains align; two siblings do not. */
export function isRelaxedAligned(one: string | null | undefined, other: string | null | undefined): boolean {
  const [a, b] = [domainOfAuthValue(one), domainOfAuthValue(other)]
  return a !== '' && b !== '' && (a === b || a.endsWith(`.${b}`) || b.endsWith(`.${a}`))
}
