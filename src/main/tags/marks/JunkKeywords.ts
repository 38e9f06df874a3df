/** Every keyword that means spam, and those that the app sets. */
export const JUNK_KEYWORDS = ['$Junk', 'Junk', '$Phishing']
export const JUNK_MARK_KEYWORDS = ['$Junk', 'Junk']

/** Every keyword that means not spam. Some programs read "NonJunk" over any "Junk". */
export const NOT_JUNK_KEYWORDS = ['$NotJunk', 'NotJunk', 'NonJunk']
export const NOT_JUNK_MARK_KEYWORD = 'NonJunk'
/** For a folder that does not take "NonJunk". */
export const NOT_JUNK_FALLBACK_KEYWORD = '$NotJunk'
