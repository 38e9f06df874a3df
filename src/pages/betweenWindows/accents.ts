import type { KeyPress } from '#platform/types.ts'

/**
 * A dead key writes an accent on the next letter. The system puts the two together in a text field only, so for keys that
 * were held it is done here. The browser tells what such a key writes alone, but not what with Shift or AltGr.
 */

const ACCENTS = new Map([
  ["'", '\u0301'],
  ['`', '\u0300'],
  ['^', '\u0302'],
  ['~', '\u0303'],
  ['¨', '\u0308'],
  ['¸', '\u0327'],
  ['ˇ', '\u030c'],
  ['°', '\u030a'],
])

/** The accents with Shift and with AltGr. A keyboard is known by its two keys on the right of L. */
const WITH_MODIFIER: Record<string, Record<string, string>> = {
  // Portugal, Brazil
  çº: { BracketLeft: ' ¨', BracketRight: '`~', Quote: ' ^', Backslash: '^`' },
  'ç~': { Digit6: '¨', BracketLeft: '`', Quote: '^' },
  // Spain, Latin America
  "ñ'": { BracketLeft: '^', Semicolon: ' ~', Quote: '¨' },
  'ñ{': { BracketLeft: '¨¨', Quote: ' ^', Backslash: ' `' },
  // France and Belgium, Canada, French Switzerland
  mù: { BracketLeft: '¨¨', Backslash: ' `' },
  ';`': { BracketLeft: '^', BracketRight: '¨', Quote: '`' },
  éà: { Minus: " '", Equal: '`~' },
  // Germany, Austria, German Switzerland, Sweden, Finland
  öä: { Minus: " '", Equal: '`', BracketLeft: ' ¨', BracketRight: '^~', Quote: ' ^' },
  // Norway, Denmark
  øæ: { Equal: "`'", BracketRight: '^~' },
  æø: { Equal: '`', BracketRight: '^~' },
  // Czechia, Slovakia
  'ů§': { Backquote: '°', Equal: 'ˇ' },
  'ô§': { Backquote: '°', Equal: 'ˇ' },
  // United States, international
  ";'": { Digit6: '^', Backquote: '~', Quote: '¨' },
}

/** What each key writes alone, by its place. */
type Layout = ReadonlyMap<string, string>

export async function readLayout(): Promise<Layout> {
  const { keyboard } = navigator as Navigator & { keyboard?: { getLayoutMap(): Promise<Layout> } }
  return (await keyboard?.getLayoutMap().catch(() => undefined)) ?? new Map()
}

/** Portuguese, Spanish and French have accents in most lines. */
export const isForAccents = (layout: Layout): boolean => /^[çñmé]$/.test(layout.get('Semicolon') ?? '')

export const isDead = (press: KeyPress | undefined): boolean => press?.key === 'Dead'

/** The same keys, with the letters as the system would have written them. */
export function withAccents(keys: KeyPress[], layout: Layout): KeyPress[] {
  const modified = WITH_MODIFIER[`${layout.get('Semicolon')}${layout.get('Quote')}`]
  const signOf = ({ code, shift, alt }: KeyPress) =>
    shift || alt ? modified?.[code]?.[alt ? 1 : 0] : layout.get(code)

  return keys.flatMap((press, at) => {
    if (isDead(press)) return []
    const before = keys[at - 1]
    if (!before || !isDead(before)) return press
    // It takes back the accent.
    if (press.key === 'Backspace') return []
    const sign = signOf(before)
    const accent = ACCENTS.get(sign ?? '')
    if (!sign || !accent || !press.text || press.key === 'Enter') return press
    // Windows has put them together already, in any place.
    if (press.text === sign || press.text.normalize('NFD').includes(accent)) return press
    if (press.text === ' ') return typed(press, sign)
    const letter = (press.text + accent).normalize('NFC')
    return letter.length === 1 ? typed(press, letter) : [typed(press, sign), press]
  })
}

const typed = (press: KeyPress, text: string): KeyPress => ({ ...press, key: text, text })

const BACKSPACE = 'Backspace'
export const isTypedAtOnce = ({ key, text, control, alt, meta }: KeyPress) =>
  (text !== '' || key === BACKSPACE) && !control && !alt && !meta

/**
 * Takes the keys up to the first that only the browser can press. On their way through it, an accent would overtake them.
 * No event comes in between, but the editor is told of each change by itself, and so remembers its steps.
 */
export async function typeAtOnce(keys: KeyPress[], text: Document): Promise<void> {
  // The editor takes no events of another window.
  const { InputEvent, KeyboardEvent } = text.defaultView!
  let word = ''
  async function write(): Promise<void> {
    if (word) text.execCommand('insertText', false, word)
    word = ''
    await undefined
  }
  while (keys[0] && isTypedAtOnce(keys[0])) {
    const { key, code, keyCode, shift: shiftKey, text: letter } = keys.shift()!
    const location = KeyboardEvent.DOM_KEY_LOCATION_LEFT
    const event = { key, code, keyCode, shiftKey, location, bubbles: true, cancelable: true }
    if (!letter.trim()) await write()
    const isFree = text.activeElement!.dispatchEvent(new KeyboardEvent('keydown', event))
    await undefined
    if (isFree && key === 'Enter') {
      // The editor makes the line itself.
      const inputType = shiftKey ? 'insertLineBreak' : 'insertParagraph'
      const asked = { inputType, bubbles: true, cancelable: true }
      text.activeElement!.dispatchEvent(new InputEvent('beforeinput', asked))
    } else if (isFree && key === BACKSPACE) text.execCommand('delete')
    else if (isFree) word += letter
    text.activeElement!.dispatchEvent(new KeyboardEvent('keyup', event))
  }
  await write()
}
