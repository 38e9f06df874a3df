import { addressesOf } from './addresses.ts'
import type { Container, Row, Tick } from './containers.ts'

// Finds a conversation for replies whose headers lead nowhere. A mail without threading headers never joins another by
// its subject, and the user's own addresses never count as a shared participant. Nor does an address that both mails
// merely went to, such as that of a shop.

const HOUR_MS = 3_600_000
const DAY_MS = 24 * HOUR_MS
const SUBJECT_MATCH_TIME_WINDOW_MS = 7 * DAY_MS
const MIN_SCORE = 80

/** Whoever answers in a group that the user has written to goes on with that conversation. */
const askedByUser = (address: string) => `>${address}`

interface TreeFacts {
  /** The addresses of its mails, and by `askedByUser` those that the user began it with. */
  participants: Set<string>
  latest: Row
}

/** Who takes part in each tree and which mail is its latest: read once, and kept up as trees are joined. */
export class Trees {
  readonly #facts = new Map<Container, TreeFacts>()
  readonly #addresses = new Map<string | null, string[]>()
  readonly #own: Set<string>
  readonly #tick: Tick

  /** An address that sends more from the Sent folders than from elsewhere is the user's too. */
  constructor(containers: Container[], ownAddresses: string[], sentMailboxIds: string[], tick: Tick) {
    this.#tick = tick
    this.#own = new Set(ownAddresses.map(address => address.trim().toLowerCase()))
    if (sentMailboxIds.length === 0) return
    const votes = new Map<string, number>()
    for (const { first, mails } of containers) {
      tick(6)
      const vote = mails.some(row => sentMailboxIds.includes(row.mailboxId)) ? 1 : -1
      for (const address of this.#addressesOf(first.from))
        votes.set(address, (votes.get(address) ?? 0) + vote)
    }
    for (const [address, total] of votes) if (total > 0) this.#own.add(address)
  }

  #addressesOf(field: string | null): string[] {
    let addresses = this.#addresses.get(field)
    if (!addresses) {
      addresses = addressesOf(field)
      this.#addresses.set(field, addresses)
    }
    return addresses
  }

  foreignIn(...fields: (string | null)[]): string[] {
    return fields.flatMap(field => this.#addressesOf(field)).filter(address => !this.#own.has(address))
  }

  /** One of them takes part in any conversation that the mail goes on with. */
  partnersOf({ first }: Container): string[] {
    const authors = this.foreignIn(first.from)
    const recipients = this.foreignIn(first.to, first.cc)
    return authors.length > 0 ? [...authors, ...recipients.map(askedByUser)] : recipients
  }

  of(root: Container): TreeFacts {
    let facts = this.#facts.get(root)
    if (facts) return facts
    const { first } = root
    const isBegunByUser = !hasHeaders(first) && this.foreignIn(first.from).length === 0
    const asked = isBegunByUser ? this.foreignIn(first.to, first.cc).map(askedByUser) : []
    facts = { participants: new Set(asked), latest: first }
    for (const row of root.rowsOfTree()) {
      this.#tick(6)
      for (const address of this.foreignIn(row.from, row.to, row.cc)) facts.participants.add(address)
      if (row.date > facts.latest.date) facts.latest = row
    }
    this.#facts.set(root, facts)
    return facts
  }

  join(root: Container, target: Container): void {
    const joining = this.of(root)
    const facts = this.of(target)
    root.linkBelow(target)
    for (const address of joining.participants) facts.participants.add(address)
    if (joining.latest.date > facts.latest.date) facts.latest = joining.latest
  }
}

const hasHeaders = (row: Row) => row.inReplyTo.length > 0 || row.references.length > 0

/** Roots that say they are replies, and are no topic starts. */
export function orphanedReplies(containers: readonly Container[]): Set<Container> {
  return new Set(
    containers.filter(
      ({ parent, isTopicStart, mails }) => !parent && !isTopicStart && mails.some(hasHeaders),
    ),
  )
}

/** Joins each orphan to the last recent thread of the same subject with one of its partners. Returns how many. */
export function joinBySubject(
  containers: Container[],
  orphans: Set<Container>,
  trees: Trees,
  tick: Tick,
): number {
  const bySubject = Map.groupBy(containers, container => {
    tick(6)
    return container.normalizedSubject
  })
  bySubject.delete('')
  const topOf = createTopFinder()
  let joined = 0
  for (const root of containers.filter(container => !container.parent)) {
    tick(6)
    const alike = root.parent ? undefined : bySubject.get(root.normalizedSubject)
    if (!alike) continue
    bySubject.delete(root.normalizedSubject)
    if (alike.length < 2) continue
    const entryDates = new Map<Container, number>()
    for (const container of alike.sort((a, b) => a.first.date - b.first.date)) {
      const top = topOf(container)
      if (!entryDates.has(top)) entryDates.set(top, container.first.date)
    }
    if ([...entryDates.keys()].some((top, index) => index > 0 && orphans.has(top)))
      joined += joinTreesOfSubject(entryDates, orphans, trees, tick)
  }
  return joined
}

/** From here on only roots are linked, so a shortcut up a long chain stays true. */
function createTopFinder(): (container: Container) => Container {
  const shortcuts = new Map<Container, Container>()
  return container => {
    const passed: Container[] = []
    let top = container
    while (top.parent) {
      passed.push(top)
      top = shortcuts.get(top) ?? top.parent
    }
    if (passed.length > 1) for (const below of passed) shortcuts.set(below, top)
    return top
  }
}

/** `entryDates` has the trees of one subject, each with the date of its first mail of that subject, in that order. */
function joinTreesOfSubject(
  entryDates: Map<Container, number>,
  orphans: Set<Container>,
  trees: Trees,
  tick: Tick,
): number {
  const open: Container[] = []
  const positionsOf = new Map<string, number[]>()
  let joined = 0

  const lastRecentPosition = (address: string, date: number) => {
    const positions = positionsOf.get(address) ?? []
    const isOver = (position: number) =>
      date - trees.of(open[position]!).latest.date > SUBJECT_MATCH_TIME_WINDOW_MS
    while (positions.length > 0 && isOver(positions.at(-1)!)) positions.pop()
    return positions.at(-1) ?? -1
  }

  for (const [top, date] of entryDates) {
    tick(6)
    const { participants } = trees.of(top)
    let position = -1
    if (orphans.has(top))
      for (const address of trees.partnersOf(top))
        position = Math.max(position, lastRecentPosition(address, date))
    if (position >= 0) {
      trees.join(top, open[position]!)
      joined++
    } else {
      position = open.push(top) - 1
    }
    for (const address of participants) {
      const positions = positionsOf.get(address)
      if (!positions) positionsOf.set(address, [position])
      else if (positions.at(-1) !== position) positions.push(position)
    }
  }
  return joined
}

interface Candidate {
  root: Container
  latest: Row
  /** The earlier position wins when two have the same score. */
  position: number
  signature: bigint
}

/** Joins each lone orphan to the best thread of the last days whose subject contains its own, or the reverse. */
export function joinByScore(
  containers: Container[],
  orphans: Set<Container>,
  trees: Trees,
  tick: Tick,
): number {
  const lone = new Set([...orphans].filter(orphan => !orphan.parent && orphan.children.length === 0))
  if (lone.size === 0) return 0
  const orphanDays = new Set([...lone].flatMap(daysBefore))
  const filed = new Map<string, Candidate[]>()
  const file = (root: Container, position: number) => {
    const { latest, participants } = trees.of(root)
    if (!orphanDays.has(dayOf(latest.date))) return
    const candidate = { root, latest, position, signature: signatureOf(root.normalizedSubject) }
    for (const address of participants) {
      const key = `${dayOf(latest.date)} ${address}`
      if (!filed.get(key)?.push(candidate)) filed.set(key, [candidate])
    }
  }
  for (const [position, root] of containers.entries()) {
    tick(7)
    if (!root.parent && root.normalizedSubject) file(root, position)
  }

  let joined = 0
  for (const orphan of lone) {
    tick(7)
    if (!orphan.normalizedSubject) continue
    const best = bestCandidate(orphan, filed, trees)
    if (!best) continue
    trees.join(orphan, best.root)
    joined++
    if (trees.of(best.root).latest !== best.latest) file(best.root, best.position)
  }
  return joined
}

function bestCandidate(
  orphan: Container,
  filed: Map<string, Candidate[]>,
  trees: Trees,
): Candidate | undefined {
  const signature = signatureOf(orphan.normalizedSubject)
  let best: Candidate | undefined
  let bestScore = MIN_SCORE - 1
  for (const address of trees.partnersOf(orphan)) {
    for (const candidate of daysBefore(orphan).flatMap(day => filed.get(`${day} ${address}`) ?? [])) {
      const { root, latest } = candidate
      const shared = signature & candidate.signature
      if (shared !== signature && shared !== candidate.signature) continue
      // A tree that was joined or has grown since it was filed is no candidate in that form.
      if (root === orphan || root.parent || trees.of(root).latest !== latest) continue
      const score = scoreOf(orphan, candidate, trees)
      if (score > bestScore || (best && score === bestScore && candidate.position < best.position)) {
        best = candidate
        bestScore = score
      }
    }
  }
  return best
}

function scoreOf(
  { first: reply, normalizedSubject: subject }: Container,
  { root, latest }: Candidate,
  trees: Trees,
): number {
  const age = reply.date - latest.date
  const other = root.normalizedSubject
  if (age <= 0 || age > SUBJECT_MATCH_TIME_WINDOW_MS) return 0
  if (!subject.includes(other) && !other.includes(subject)) return 0
  const sentTo = (sender: Row, ...fields: (string | null)[]) =>
    trees.foreignIn(sender.from).some(address => trees.foreignIn(...fields).includes(address))
  return (
    (subject === other ? 100 : 50) +
    (sentTo(reply, latest.to, latest.cc) ? 30 : 0) +
    (sentTo(latest, reply.to, reply.cc) ? 30 : 0) +
    (sentTo(reply, latest.from) ? 10 : 0) +
    (age < 24 * HOUR_MS ? 20 : age < 72 * HOUR_MS ? 10 : 0)
  )
}

/** One of 64 bits for each pair of neighbouring characters: a text has all the bits of any text that it contains. */
function signatureOf(subject: string): bigint {
  const halves = new Uint32Array(2)
  for (let index = 1; index < subject.length; index++) {
    const bit = (subject.charCodeAt(index - 1) * 31 + subject.charCodeAt(index)) % 64
    halves[bit >> 5]! |= 1 << bit
  }
  return (BigInt(halves[1]!) << 32n) | BigInt(halves[0]!)
}

function dayOf(date: number): number {
  return Math.floor(date / DAY_MS)
}

/** The days of the window that ends with the orphan. */
function daysBefore({ first }: Container): number[] {
  return Array.from(
    { length: SUBJECT_MATCH_TIME_WINDOW_MS / DAY_MS + 1 },
    (_, back) => dayOf(first.date) - back,
  )
}
