import { withoutStoredSuffixes } from '#main/foundation/mails/messageIds.ts'
import { stripDupUidSuffix } from '#main/identity/storedId.ts'
import { findParent, fitsBelow, MAX_NAMESAKES } from '../joinRules.ts'
import { Container, type Row, type Tick } from './containers.ts'

// Links messages by In-Reply-To and References, in the manner of the JWZ algorithm. No container is made for a
// mail that headers only name.

/** A mail that very many unrelated replies name must not compare them all with each other. */
const HEADS_ASKED = 64

interface Messages {
  /** In the order of their first rows. */
  containers: Container[]
  /** Each row with its container, in the order given. */
  rows: [Row, Container][]
  /**
   * What an id in a header may mean: the message under this Message-ID, and then those that only share it. A made-up id
   * names one only while a single row carries it.
   */
  named(id: string): readonly Container[]
}

export function gatherMessages(rows: readonly Row[], reportPids: ReadonlySet<number>, tick: Tick): Messages {
  const containers: Container[] = []
  const byId = new Map<string, Container>()
  const byMadeUpId = new Map<string, Container | undefined>()
  /** Those that only share their Message-ID with another mail, which may be gone. */
  const namesakes = new Map<string, Container[]>()

  const containerFor = (row: Row) => {
    const id = stripDupUidSuffix(row.messageId)
    const known = byId.get(id)
    if (known) {
      known.mails.push(row)
      return known
    }
    const isMadeUp = !id.includes('@')
    const container = new Container(isMadeUp ? `${id}#${row.pid}` : id, row)
    if (isMadeUp) byMadeUpId.set(id, byMadeUpId.has(id) ? undefined : container)
    else byId.set(id, container)
    const headerId = withoutStoredSuffixes(id)
    if (headerId !== id) {
      const others = namesakes.get(headerId) ?? []
      if (others.push(container) === 1) namesakes.set(headerId, others)
    }
    containers.push(container)
    return container
  }

  const rowsWithContainers = rows.map((row): [Row, Container] => {
    tick(3)
    const container = containerFor(row)
    if (reportPids.has(row.pid)) container.isReport = true
    return [row, container]
  })
  for (const others of namesakes.values()) others.sort((a, b) => (a.id < b.id ? -1 : 1))
  return {
    containers,
    rows: rowsWithContainers,
    named(id) {
      const named = id.includes('@') ? byId.get(id) : byMadeUpId.get(stripDupUidSuffix(id))
      const others = namesakes.get(id)?.slice(0, MAX_NAMESAKES) ?? []
      return named ? [named, ...others] : others
    },
  }
}

/** Hangs each message below the one that it answers. */
export function linkNamedParents({ rows, containers, named }: Messages, tick: Tick): void {
  for (const [row, container] of rows) {
    tick(4)
    const { parent, isNewTopic } = findParent(container, row, named)
    if (parent) container.linkBelow(parent)
    if (parent || isNewTopic) container.isTopicStart = isNewTopic
  }
  for (const container of containers) if (container.parent) container.isTopicStart = false
}

/** A References list also tells the parents of the mails in it, which their own headers may not. */
export function linkReferenceChains({ rows, named }: Messages, tick: Tick): void {
  for (const [row] of rows) {
    tick(5)
    let previous: Container | undefined
    for (const id of row.references) {
      const [message] = named(id)
      if (!message) continue
      if (previous && !message.parent && !message.isTopicStart && fitsBelow(message, previous))
        message.linkBelow(previous)
      previous = message
    }
  }
}

/** Hangs the replies to one missing mail below the earliest of them whose subject fits. Returns how many. */
export function joinRepliesToMissingMails(messages: Messages, tick: Tick): number {
  let joined = 0
  for (const group of groupByMissingMails(messages, tick)) {
    const heads: Container[] = []
    const headOfKey = new Map<string, Container>()
    group.sort((a, b) => a.first.date - b.first.date || (a.id < b.id ? -1 : 1))
    for (const root of group) {
      tick(5)
      const head =
        (root.isReport ? heads[0] : headOfKey.get(root.subjectKey)) ??
        heads.slice(-HEADS_ASKED).find(candidate => fitsBelow(root, candidate))
      if (!head) {
        heads.push(root)
        headOfKey.set(root.subjectKey, root)
      } else if (root.linkBelow(head)) {
        joined++
      }
    }
  }
  return joined
}

/** Roots that name the same missing mail, directly or through other roots; groups of one are left out. */
function groupByMissingMails({ rows, named }: Messages, tick: Tick): Container[][] {
  const leaders = new Map<Container, Container>()
  const firstToName = new Map<string, Container>()
  const leaderOf = (root: Container) => {
    let member = root
    while (leaders.get(member) !== member) {
      const next = leaders.get(leaders.get(member)!)!
      leaders.set(member, next)
      member = next
    }
    return member
  }

  for (const [row, root] of rows) {
    tick(5)
    if (root.parent) continue
    for (const id of [...row.inReplyTo, ...row.references]) {
      if (!id.includes('@') || named(id).length > 0) continue
      if (!leaders.has(root)) leaders.set(root, root)
      const first = firstToName.get(id)
      if (first) leaders.set(leaderOf(root), leaderOf(first))
      else firstToName.set(id, root)
    }
  }
  return [...Map.groupBy([...leaders.keys()], leaderOf).values()].filter(group => group.length > 1)
}
