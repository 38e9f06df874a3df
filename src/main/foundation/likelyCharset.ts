import iconv from 'iconv-lite'

/** The most frequent letters of languages that no program writes in windows-1252, half of any longer text. */
const LETTERS = {
  'windows-1251': 'оеаинтср',
  'koi8-r': 'оеаинтср',
  'windows-1253': 'αοιετνσηρπ',
  'windows-1255': 'יוהלארמת',
}
const SEARCHED_BYTES = 20_000
const MIN_LETTERS = 20
const MIN_SHARE = 0.4

/** Of a text in another alphabet that declares nothing; null for all others, and for those that take two bytes a letter. */
export function likelyCharset(bytes: Buffer): string | null {
  const text = bytes.toString('latin1', 0, SEARCHED_BYTES)
  const all = text.match(/[\xc0-\xff]/g)?.length ?? 0
  const letters = (text.match(/[\xc0-\xff]{3,}/g) ?? []).join('')
  const signs = text.match(/[\x80-\xbf]/g)?.length ?? 0
  // In a Latin text most of them stand alone.
  if (letters.length < Math.max(MIN_LETTERS, all / 2) || signs > letters.length / 4) return null
  const shares = Object.entries(LETTERS).map(([charset, frequent]) => {
    const codes = iconv.encode(frequent, charset).toString('latin1')
    return { charset, share: [...letters].filter(letter => codes.includes(letter)).length / letters.length }
  })
  const [best] = shares.sort((a, b) => b.share - a.share)
  return best!.share >= MIN_SHARE ? best!.charset : null
}
