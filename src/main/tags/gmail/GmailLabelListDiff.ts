/**
 * Gmail never says that a label was renamed: one folder vanishes from the list and another appears. The mails that
 * carried the vanished label tell which it was. A wrong guess would cost the user a tag and a missed one costs
 * nothing, so whatever the mails leave open is "unclear".
 */

/** So many labels gone at once, and half of all, is a broken list rather than the user's work. */
const MASS_VANISHING_COUNT = 5

export interface ListEntry {
  path: string
  name?: string
  specialUse?: string | null
  flags?: Iterable<string>
}

interface LabelListDiff {
  /** Parents before their nested labels. */
  vanished: string[]
  appeared: string[]
  held?: 'implausible-mass-vanishing'
}

export interface VanishedLabel {
  label: string
  tagId: number
  /** Gmail's ids of the mails that were seen with the label. */
  carriers: string[]
  /** The tag is on some mail of the account, if only as a keyword. */
  onAccount: boolean
}

/** "moved": a renamed parent took it along. */
type LabelVerdict = { kind: 'renamed'; to: string } | { kind: 'moved' | 'deleted' | 'unclear' }

interface LabelMatchInput {
  facts: readonly VanishedLabel[]
  vanished: readonly string[]
  appeared: readonly string[]
  /** The mails of each new label; absent when they were not read. */
  mailsOf?: ReadonlyMap<string, ReadonlySet<string>>
  ownerOf(label: string): number | null
}

/** The user's labels among the listed folders. */
export function gmailLabelPathsOf(list: readonly ListEntry[]): string[] {
  const labels = list.filter(entry => {
    const isPlaceholder = [...(entry.flags ?? [])].some(flag => lower(flag) === '\\noselect')
    const isSnoozeFolder = lower((entry.name || entry.path).trim()) === 'snoozed'
    return !entry.specialUse && !isInbox(entry) && !isPlaceholder && !isSnoozeFolder
  })
  return [...new Set(labels.map(entry => entry.path.trim()))].filter(Boolean).sort()
}

/** A list without INBOX is broken, not an account without labels. */
export function isCompleteList(list: readonly ListEntry[]): boolean {
  return list.some(isInbox)
}

/** `before` is null for an account that was never listed. A change of case is a vanishing and an appearance. */
export function diffLabelLists(before: readonly string[] | null, now: readonly string[]): LabelListDiff {
  if (!before) return { vanished: [], appeared: [] }
  const depth = (label: string) => label.split('/').length
  const vanished = [...new Set(before).difference(new Set(now))].sort(
    (a, b) => depth(a) - depth(b) || a.localeCompare(b),
  )
  const outermost = vanished.filter(label => !vanished.some(parent => isNested(label, parent)))
  if (outermost.length >= Math.max(MASS_VANISHING_COUNT, before.length / 2)) {
    return { vanished: [], appeared: [], held: 'implausible-mass-vanishing' }
  }
  return { vanished, appeared: now.filter(label => !before.includes(label)) }
}

/** By vanished label. Several labels can change at once and share mails, so each label's whole set decides. */
export function matchVanishedLabels(input: LabelMatchInput): Map<string, LabelVerdict> {
  const { facts, vanished, appeared, mailsOf, ownerOf } = input
  const renames = new Map<VanishedLabel, string>()
  const taken = new Set<string>()
  const moved = new Set<string>()
  const appearedKeys = new Set(appeared.map(lower))

  const holds = (label: string) => (carrier: string) => mailsOf?.get(label)?.has(carrier)
  const untaken = () => appeared.filter(label => !taken.has(lower(label)))
  const candidatesOf = ({ tagId, carriers }: VanishedLabel) =>
    untaken().filter(
      label => carriers.length > 0 && carriers.every(holds(label)) && (ownerOf(label) ?? tagId) === tagId,
    )
  const isOpen = (fact: VanishedLabel) => !renames.has(fact) && !moved.has(lower(fact.label))
  const nestedMoves = ({ label }: VanishedLabel, to: string) =>
    vanished
      .filter(nested => isNested(nested, label))
      .map(nested => ({ from: lower(nested), to: lower(to + nested.slice(label.length)) }))

  const rename = (fact: VanishedLabel, to: string) => {
    renames.set(fact, to)
    taken.add(lower(to))
    for (const move of nestedMoves(fact, to).filter(move => appearedKeys.has(move.to))) {
      moved.add(move.from)
      taken.add(move.to)
    }
  }

  // A renamed parent shows itself by its nested labels, which all reappear below it.
  for (const fact of facts.values().filter(isOpen)) {
    const fitting = candidatesOf(fact).filter(to => {
      const moves = nestedMoves(fact, to)
      return moves.length > 0 && moves.every(move => appearedKeys.has(move.to))
    })
    if (fitting.length === 1) rename(fact, fitting[0]!)
  }

  // Otherwise there must be one fitting label, which fits no other. Each rename may settle another.
  for (let settledBefore = -1; settledBefore < renames.size; ) {
    settledBefore = renames.size
    for (const fact of facts.values().filter(isOpen)) {
      const [to, second] = candidatesOf(fact)
      if (to === undefined || second !== undefined) continue
      const isContested = facts.some(
        other => other !== fact && isOpen(other) && candidatesOf(other).includes(to),
      )
      if (!isContested) rename(fact, to)
    }
  }

  const verdictOf = (fact: VanishedLabel): LabelVerdict => {
    if (moved.has(lower(fact.label))) return { kind: 'moved' }
    if (renames.has(fact)) return { kind: 'renamed', to: renames.get(fact)! }
    const mayLiveOn =
      fact.carriers.length === 0
        ? fact.onAccount
        : !mailsOf || untaken().some(label => fact.carriers.some(holds(label)))
    return { kind: mayLiveOn ? 'unclear' : 'deleted' }
  }
  return new Map(facts.map(fact => [fact.label, verdictOf(fact)]))
}

function isInbox(entry: ListEntry): boolean {
  return lower(entry.path.trim()) === 'inbox'
}

function isNested(label: string, parent: string): boolean {
  return lower(label).startsWith(`${lower(parent)}/`)
}

function lower(text: string): string {
  return text.toLowerCase()
}
