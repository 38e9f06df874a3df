import { parseRowJsonArray } from '../rowShaping.ts'
import { isFilledIn, isValidEmail } from './addressHeaders.ts'
import { comparableAddress } from './comparableAddress.ts'

/**
 * Names and addresses in mail come from strangers. Before one is shown, what
 * could hide or reorder text goes, and a name that shows nothing is no name, so
 * that nobody hides the address behind it.
 */

const DIRECTION_CONTROLS = /[\u202A-\u202E\u2066-\u2069]/g
const ZERO_WIDTH = /[\u034F\u00AD\u180E\u200B\u2060-\u2064\uFEFF]/g
const CONTROL_RUNS = /[\u0000-\u001F\u007F-\u009F\u2028\u2029]+/g
/** A joiner belongs between two visible characters, as in emoji sequences and Indic words. */
const LONE_JOINERS = /(?<![^\s\u200C\u200D])[\u200C\u200D]|[\u200C\u200D](?![^\s\u200C\u200D])/g
const ANY_HIDDEN =
  /[\u034F\u0000-\u001F\u007F-\u009F\u00AD\u180E\u200B-\u200D\u2028-\u202E\u2060-\u2064\u2066-\u2069\uFEFF]/
const SHOWS_SOMETHING = /[^\s\u200C-\u200F\u061C\u115F\u1160\u2800\u3164\uFFA0]/

export function cleanDisplayText(raw: unknown): string {
  const text = String(raw ?? '')
  if (!ANY_HIDDEN.test(text)) return text.trim()
  return text
    .replace(DIRECTION_CONTROLS, '')
    .replace(ZERO_WIDTH, '')
    .replace(CONTROL_RUNS, ' ')
    .replace(LONE_JOINERS, '')
    .trim()
}

/** The cleaned text, or the empty text when a reader would see nothing of it. */
export function visibleDisplayText(raw: unknown): string {
  const text = cleanDisplayText(raw)
  return SHOWS_SOMETHING.test(text) ? text : ''
}

export function cleanSenderName(name: unknown, address: unknown): string {
  return visibleDisplayText(name) || visibleDisplayText(address)
}

export interface SenderEntry {
  name?: unknown
  address?: unknown
}

/**
 * Without what a server fills in for a missing address: every such sender would pass for the same, whom the user may
 * trust. Of "From: root" the name is left.
 */
export function withoutFilledIn(entry: SenderEntry): SenderEntry {
  const address = String(entry.address ?? '').trim()
  if (!isFilledIn(address)) return entry
  const mailbox = address.slice(0, address.lastIndexOf('@'))
  return { name: visibleDisplayText(entry.name) || (/^missing_mailbox$/i.test(mailbox) ? '' : mailbox) }
}

/**
 * "Miller, Ann <ann@x.example>" is one person, whom her program has named without quotes. Servers list a Miller without an
 * address, and then Ann.
 */
export function withWholeNames<Entry extends SenderEntry>(entries: readonly Entry[]): Entry[] {
  let before: Entry[] = []
  const whole = entries.flatMap(entry => {
    const address = String(entry.address ?? '')
    if (isFilledIn(address) && !/syntax_error$/i.test(address)) {
      before.push(entry)
      return []
    }
    const parts = before
    before = []
    if (!entry.name || !address || isFilledIn(address)) return [...parts, entry]
    const names = [...parts.map(withoutFilledIn), entry].map(({ name }) => name)
    return [{ ...entry, name: names.filter(Boolean).join(', ') }]
  })
  return [...whole, ...before]
}

/** The entry of a From column (JSON text or list) that is shown as the sender. */
export function displayedSender(mailFrom: unknown): SenderEntry | null {
  const entries = parseRowJsonArray<SenderEntry | null>(mailFrom).filter(entry => typeof entry === 'object')
  const [first] = withWholeNames(entries.filter(entry => entry !== null))
  return first ? withoutFilledIn(first) : null
}

/** Trimmed and in lower case; null without one. */
export function displayedSenderAddress(mailFrom: unknown): string | null {
  const address = displayedSender(mailFrom)?.address
  return (
    String(address ?? '')
      .trim()
      .toLowerCase() || null
  )
}

/** Between the words of a name. An apostrophe may also stand within an address. */
const WORD_ENDS = /'?[\s"<>()[\],;:]+'?|^'|'$/

/** Where no address stands beside the name: who calls himself "boss@work.example" would pass for the boss. */
export function nameStandingAlone(entry: SenderEntry): string {
  const name = cleanSenderName(entry.name, entry.address)
  // Asked of every row of a list.
  if (!/[@＠﹫]/.test(name)) return name
  const own = comparableAddress(String(entry.address ?? ''))
  const isOther = (word: string) => isValidEmail(word) && comparableAddress(word) !== own
  return name.normalize('NFKC').split(WORD_ENDS).some(isOther) ? formatMailAddressDisplay(entry) : name
}

/** "Name <address>", or the one of the two that shows something. */
export function formatMailAddressDisplay(entry: SenderEntry | string | null | undefined): string {
  if (entry === null || entry === undefined) return ''
  if (typeof entry === 'string') return visibleDisplayText(entry)
  const name = visibleDisplayText(entry.name)
  const address = visibleDisplayText(entry.address)
  return name && address ? `${name} <${address}>` : name || address
}
