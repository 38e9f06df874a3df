import { normalizeFlagList } from '#main/foundation/flags/flagLists.ts'

/** One line that is the same for a row and for the mail on the server. */
export function describeMail(
  path: string,
  uid: number,
  subject: string,
  flags: Iterable<string>,
  text: string,
) {
  const words = [path, uid, subject, ...normalizeFlagList([...flags]).sort()]
  return [...words, text.includes(`The text of ${subject}.`) ? 'with its text' : text.slice(0, 40)].join(' ')
}
