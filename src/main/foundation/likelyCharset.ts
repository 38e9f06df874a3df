import iconv from 'iconv-lite'

/** The most frequent letters of languages that no program writes in windows-1252, half of any longer text. */
const LETTERS = {
  'windows-1251': 'оеаинтср',
  'koi8-r': 'оеаинтср',
  'windows-1253': 'αοιετνσηρπ',
  'windows-1255': 'יוהלארמת',
}
/** The same of languages whose letters take two bytes: a fifth of any text, and of one that is misread next to none. */
const CHARACTERS = {
  gb18030: '的一是不了在有我这个们中大为和到以要会可你对您好请谢发司公',
  big5: '的一是不了在有我這個們中大為和到以要會可你對您好請謝發司公',
  shift_jis: 'のにはをたがでてとしれさいまするなおりご',
  'euc-jp': 'のにはをたがでてとしれさいまするなおりご',
  'euc-kr': '이다는을의에가를하고은지한로습니사기도요안',
}
const SEARCHED_BYTES = 20_000
const MIN_LETTERS = 20
const MIN_SHARE = 0.4
const MIN_CHARACTERS = 10
const MIN_CHARACTER_SHARE = 0.12

/** Of a text in another script that declares nothing; null for all others. */
export function likelyCharset(bytes: Buffer): string | null {
  const start = bytes.subarray(0, SEARCHED_BYTES)
  return alphabetOf(start.toString('latin1')) ?? scriptOfTwoBytes(start)
}

function alphabetOf(text: string): string | null {
  const all = text.match(/[\xc0-\xff]/g)?.length ?? 0
  const letters = (text.match(/[\xc0-\xff]{3,}/g) ?? []).join('')
  const signs = text.match(/[\x80-\xbf]/g)?.length ?? 0
  // In a Latin text most of them stand alone.
  if (letters.length < Math.max(MIN_LETTERS, all / 2) || signs > letters.length / 4) return null
  const shares = Object.entries(LETTERS).map(([charset, frequent]) => {
    const codes = iconv.encode(frequent, charset).toString('latin1')
    return { charset, share: shareOf(letters, codes) }
  })
  return mostLikely(shares, MIN_SHARE)
}

/** Most special letters stand alone between plain ones. */
export function looksLatin(bytes: Buffer): boolean {
  const runs = bytes.toString('latin1').match(/[\x80-\xff]+/g) ?? []
  return runs.filter(run => run.length === 1).length > runs.join('').length / 2
}

function scriptOfTwoBytes(bytes: Buffer): string | null {
  // Polish letters, each with the plain one behind it, could pass for Chinese.
  if (looksLatin(bytes)) return null
  const shares = Object.entries(CHARACTERS).map(([charset, frequent]) => {
    const characters = iconv.decode(bytes, charset).replace(/[\0-\x7f]+/g, '')
    return { charset, share: characters.length < MIN_CHARACTERS ? 0 : shareOf(characters, frequent) }
  })
  return mostLikely(shares, MIN_CHARACTER_SHARE)
}

const shareOf = (text: string, frequent: string) =>
  [...text].filter(character => frequent.includes(character)).length / text.length

function mostLikely(shares: { charset: string; share: number }[], least: number): string | null {
  const best = shares.reduce((one, other) => (other.share > one.share ? other : one))
  return best.share >= least ? best.charset : null
}
