/** Amounts, telephone numbers and IBANs stand in mails in one piece or in groups, which are words of their own to the index. */

const NUMBER =
  /(?<![\p{L}\p{N}])(?:[a-z]{2}\d\d[a-z\d]{11,30}|(?:[a-z]{2})?\d[\d\s\p{P}]*)(?![\p{L}\p{N}])/giu
const AMOUNT = /^(\d+|\d{1,3}(?:[\s\p{P}]\d{3})+)[.,](\d\d)$/u
const SHORTEST_GROUPED = 4
const SHORTEST_PHONE = 7
const LONGEST_PHONE = 13
const PHONE_GROUPS = [2, 3, 4, 5]

/** The other ways to write the number that the word is, or belongs to. */
export function numberForms(word: string, text: string): string[] {
  const numbers = [...(word.match(NUMBER) ?? []), ...(text.match(NUMBER) ?? [])].map(found => found.trim())
  const own = new Set(numbers.filter(number => number.split(' ').includes(word)))
  return [...new Set([...own].flatMap(formsOf))].filter(form => form !== word)
}

/** For a number that is written in any of these forms; null for any other term. */
export function numberPattern(term: string): string | null {
  const digits = term.match(NUMBER)?.[0] === term ? term.match(/[a-z\d]/gi)! : []
  const separator = '(?:[\\s\\p{P}]{1,2})?'
  // "20:26" is no 2026.
  if (digits.length === SHORTEST_GROUPED) return digits[0] + separator + digits.slice(1).join('')
  return digits.length < SHORTEST_GROUPED ? null : digits.join(separator)
}

function formsOf(number: string): string[] {
  const [, whole = number, cents] = AMOUNT.exec(number) ?? []
  const digits = whole.replace(/[^a-z\d]/gi, '')
  const thousands = digits.replace(/(?<=\d)(?=(?:\d{3})+$)/g, ' ')
  if (cents) return [`${digits} ${cents}`, `${thousands} ${cents}`]
  if (digits.length < SHORTEST_GROUPED) return []
  if (digits.length < SHORTEST_PHONE) return [digits, thousands]
  if (digits.length > LONGEST_PHONE) return [digits, digits.replace(/.{4}(?=.)/g, '$& ')]
  return [thousands, ...phoneGroupings(digits)]
}

const phoneGroupings = (digits: string): string[] => [
  digits,
  ...PHONE_GROUPS.filter(size => digits.length - size > 1).flatMap(size =>
    phoneGroupings(digits.slice(size)).map(rest => `${digits.slice(0, size)} ${rest}`),
  ),
]
