import { Folder, History, type IconNode, ListFilter, Tag, User } from 'lucide'
import type { AddressEntry } from '#main/foundation/addresses/addressHeaders.ts'
import { foldCase } from '#main/foundation/foldCase.ts'
import type { MailTag } from '#main/foundation/records/MailTag.ts'
import { useMailAccounts } from '#pages/composables/useMailAccounts.ts'
import { ownLabel } from '#pages/folders/folderTree.ts'
import { t } from '#pages/i18n.ts'
import { quotedIfNeeded } from './searchInput.ts'

const MAX_VALUES = 6
const MAX_RECENT = 5
const MAX_PEOPLE_FOR_A_WORD = 3

const OPERATORS = {
  from: 'from:',
  to: 'to:',
  subject: 'subject:',
  attachment: 'has:attachment',
  unread: 'is:unread',
  after: 'after:',
  cc: 'cc:',
  before: 'before:',
  tag: 'tag:',
  in: 'in:',
  account: 'account:',
  larger: 'larger:',
  smaller: 'smaller:',
  pdf: 'has:pdf',
  image: 'has:image',
  note: 'has:note',
  read: 'is:read',
  flagged: 'is:flagged',
  pinned: 'is:pinned',
  snoozed: 'is:snoozed',
} as const

const PEOPLE: string[] = [OPERATORS.from, OPERATORS.to, OPERATORS.cc]

export interface Suggestion {
  icon: IconNode
  label: string
  detail?: string
  /** What the field holds once the suggestion is taken. */
  input: string
}

const lastWord = (input: string) => /(?<=^|\s)(-?)([a-z]+:)?("[^"]*|[^\s"]*)$/i.exec(input) ?? []

/** What the last word of the input says of a person; empty when it can name none. */
export function typedPerson(input: string): string {
  const [, , operator = '', typed = ''] = lastWord(input)
  const isPerson = operator ? PEOPLE.includes(foldCase(operator)) : typed.length > 1
  return isPerson ? typed.replace('"', '') : ''
}

/** Earlier searches, and ways to finish the last word of the input. */
export function suggestionsFor(
  input: string,
  history: readonly string[],
  tags: readonly MailTag[],
  people: readonly AddressEntry[],
): Suggestion[] {
  const recent = history
    .filter(earlier => earlier !== input.trim() && foldCase(earlier).startsWith(foldCase(input.trim())))
    .slice(0, MAX_RECENT)
    .map(earlier => ({ icon: History, label: earlier, input: earlier }))
  const [last = '', minus = '', operator = '', typed = ''] = lastWord(input)
  if (input.trim() && !last) return recent
  const finished = (token: string) =>
    input.slice(0, input.length - last.length) + minus + token + (token.endsWith(':') ? '' : ' ')

  const begun = foldCase(operator + typed)
  // Who types "pdf" may not know of "has:pdf".
  const isMeant = (token: string) =>
    token !== begun &&
    (token.startsWith(begun) || (begun.length > 2 && token.split(':')[1]!.startsWith(begun)))
  const operators = (Object.keys(OPERATORS) as (keyof typeof OPERATORS)[])
    .filter(name => isMeant(OPERATORS[name]))
    .slice(0, MAX_VALUES)
    .map(name => ({
      icon: ListFilter,
      label: OPERATORS[name],
      detail: t(`search.operators.${name}`),
      input: finished(OPERATORS[name]),
    }))
  const values = valuesOf(foldCase(operator), typed.replace('"', ''), tags, people).map(
    ({ value, ...shown }) => ({
      ...shown,
      input: finished((operator || OPERATORS.from) + quotedIfNeeded(value)),
    }),
  )
  return [...recent, ...operators, ...values]
}

function valuesOf(
  operator: string,
  typed: string,
  tags: readonly MailTag[],
  found: readonly AddressEntry[],
): (Omit<Suggestion, 'input'> & { value: string })[] {
  const named = (icon: IconNode, names: string[]) =>
    [...new Set(names)]
      .filter(name => foldCase(name).includes(foldCase(typed)))
      .slice(0, MAX_VALUES)
      .map(name => ({ icon, label: name, value: name }))
  const people = (most: number) =>
    found.slice(0, most).map(({ name, address }) => ({
      icon: User,
      label: name || address,
      detail: name ? address : undefined,
      value: address,
    }))
  const accounts = useMailAccounts().accounts.value

  switch (operator) {
    case '':
      return people(MAX_PEOPLE_FOR_A_WORD)
    case OPERATORS.from:
    case OPERATORS.to:
    case OPERATORS.cc:
      return people(MAX_VALUES)
    case OPERATORS.tag:
      return named(
        Tag,
        tags.map(tag => tag.name),
      )
    case OPERATORS.in:
      return named(
        Folder,
        accounts.flatMap(account => account.mailboxes.map(ownLabel)),
      )
    case OPERATORS.account:
      return named(
        User,
        accounts.map(account => account.email_address || account.name),
      )
    default:
      return []
  }
}
