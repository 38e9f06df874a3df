export type TagState = 'on' | 'mixed' | 'off'

interface TaggedMail {
  pid: number
  tags?: readonly { id: number | string }[] | null
}

/** Counts list rows, not mails: a conversation shown as one row carries a tag when any of its mails does. */
export function tagStateOf<M extends TaggedMail>(
  mails: readonly M[],
  tagId: number,
  rowKeyOf: (mail: M) => unknown,
): TagState {
  const carriers = mails.filter(mail => mail.tags?.some(tag => Number(tag.id) === tagId))
  if (carriers.length === 0) return 'off'
  return new Set(carriers.map(rowKeyOf)).size === new Set(mails.map(rowKeyOf)).size ? 'on' : 'mixed'
}

/**
 * The state of every tag that the selection carries. `unitPids` comes from a page and lists the pids of each
 * selected row; a pid that no row names is a row of its own.
 */
export function tagStatesByRows(
  pids: readonly number[],
  tagIdsOf: (pid: number) => Iterable<number>,
  unitPids: unknown,
): Map<number, TagState> {
  const rowOfPid = new Map<number, number>()
  for (const [row, rowPids] of (Array.isArray(unitPids) ? unitPids : []).entries()) {
    for (const pid of Array.isArray(rowPids) ? rowPids.map(Number) : []) {
      if (!rowOfPid.has(pid)) rowOfPid.set(pid, row)
    }
  }
  const mails = pids.map(pid => ({ pid, tags: Array.from(tagIdsOf(pid), id => ({ id })) }))
  const tagIds = new Set(mails.flatMap(mail => mail.tags.map(tag => tag.id)))
  const rowKeyOf = ({ pid }: TaggedMail) => rowOfPid.get(pid) ?? `pid:${pid}`
  return new Map(Array.from(tagIds, tagId => [tagId, tagStateOf(mails, tagId, rowKeyOf)]))
}
