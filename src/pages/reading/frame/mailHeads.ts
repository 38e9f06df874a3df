import { removeDiacritics } from '#main/foundation/foldCase.ts'
import {
  isSeparatorLine,
  looksLikeHeaderLine,
  looksLikeHistoryIntroTierB,
  looksLikeOriginalMessageDivider,
  looksLikeSenderLine,
  looksLikeSubjectLine,
} from '#main/mime/shared/quoteDetection.ts'

// Lines above a quoted mail, which say whose words come next.

/** As in "3 March 2026, 9:12, Eva:", in whatever language. A time alone may be that of a meeting. */
const SAYS_WHO =
  /^(?=.*\d[:.h]\d\d)(?=.*(?:\b\d{4}\b|\d[./-]\d\d?[./-]\d)).{0,300}[:：]$|@[^\s@<>]{1,200}>.{0,200}[:：]$/

export const folded = (text: string) => removeDiacritics(text.toLowerCase())

export const isIntro = (text: string) => SAYS_WHO.test(text) || looksLikeHistoryIntroTierB(text, folded(text))

export function isHeader(text: string): boolean {
  const line = folded(text)
  return looksLikeHeaderLine(line) || looksLikeSenderLine(line) || looksLikeSubjectLine(line)
}

/** Also one such as "-----Eva wrote: -----". */
export const isDivider = (text = '') =>
  isSeparatorLine(text) ||
  looksLikeOriginalMessageDivider(text) ||
  (text.startsWith('---') && text.endsWith('---'))

/** Whether these lines begin with an earlier mail. Plain text may have broken the first in two. */
export const startsWithHead = ([first = '', second = '']: readonly string[]) =>
  isHeader(first) || isDivider(first) || isIntro(first) || isIntro(`${first} ${second}`)
