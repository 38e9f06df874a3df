/** Of a link in a mail: templates of web pages leave out its scheme, and so do people who type it. */
export function linkAddress(href: string): string {
  return href
    .trim()
    .replace(/^(?=\/\/)/, 'https:')
    .replace(/^(?=www\.)/i, 'https://')
}
