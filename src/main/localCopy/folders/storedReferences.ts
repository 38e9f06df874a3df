// Where automation rules and smart folders name folders.

/** A condition or an action; `value` holds one mailbox id or a list of them where it names folders. */
interface Clause {
  field?: string
  type?: string
  value?: unknown
}

function namesFolders(clause: Clause | null): boolean {
  return (
    clause?.field === 'mailbox' || clause?.type === 'move_to_mailbox' || clause?.type === 'copy_to_mailbox'
  )
}

/** The mailbox ids that the conditions and actions name. */
export function foldersNamedBy(...lists: (readonly Clause[])[]): string[] {
  return lists
    .flat()
    .filter(namesFolders)
    .flatMap(({ value }) => [value].flat())
    .filter(id => typeof id === 'string')
}

export function withMovedFolders<Entry extends Clause>(
  clauses: readonly Entry[],
  idMap: ReadonlyMap<unknown, string>,
): Entry[] {
  const moved = (id: unknown) => idMap.get(id) ?? id
  return clauses.map(clause =>
    namesFolders(clause)
      ? { ...clause, value: Array.isArray(clause.value) ? clause.value.map(moved) : moved(clause.value) }
      : clause,
  )
}
