/** Every keyword that means spam, and those that the app sets. */
export const JUNK_KEYWORDS = ['$Junk', 'Junk', '$Phishing']
export const JUNK_MARK_KEYWORDS = ['$Junk', 'Junk']

/** Every keyword that means not spam. Some programs read "NonJunk" over any "Junk". */
export const NOT_JUNK_KEYWORDS = ['$NotJunk', 'NotJunk', 'NonJunk']
export const NOT_JUNK_MARK_KEYWORD = 'NonJunk'
/** For a folder that does not take "NonJunk". */
export const NOT_JUNK_FALLBACK_KEYWORD = '$NotJunk'

export const JUNK_FAMILY_KEYWORDS = [...JUNK_KEYWORDS, ...NOT_JUNK_KEYWORDS]

/** The way back from a stored keyword, which is in lower case, to the form that the app writes. */
export function junkFamilySpelling(keyword: unknown): string | undefined {
  const wanted = String(keyword).toLowerCase()
  return JUNK_FAMILY_KEYWORDS.find(member => member.toLowerCase() === wanted)
}
