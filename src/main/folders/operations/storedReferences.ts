/*
 * Reads automation rules and smart folders with their JSON parsed into clauses, and finds or
 * replaces the mailbox ids in such clauses. Nothing here writes to the database: a caller gets new
 * clauses back and has to store them.
 */
import { db } from '#main/database/sqliteDatabase.ts'
import type { Row } from '#main/foundation/rowShaping.ts'
import { parseRowJsonArray, parseRowJsonObject } from '#main/foundation/rowShaping.ts'

// Where automation rules and smart folders name folders.

/** A condition or an action; `value` holds one mailbox id or a list of them where it names folders. */
type Clause = Record<string, unknown>

interface StoredRule {
  id: string | number
  name: string
  enabled: number
  conditions: Clause[]
  actions: Clause[]
}

interface StoredSmartFolder {
  id: string | number
  name: string
  /** Holds other things besides the conditions. */
  criteria: Record<string, unknown>
  conditions: Clause[]
}

export function readRules(): StoredRule[] {
  return db
    .prepare<[], Omit<StoredRule, 'conditions' | 'actions'> & Row>(
      'SELECT id, name, enabled, conditions_json, actions_json FROM automation_rules ORDER BY created_at',
    )
    .all()
    .map(row => ({
      ...row,
      conditions: parseRowJsonArray(row.conditions_json),
      actions: parseRowJsonArray(row.actions_json),
    }))
}

export function readSmartFolders(): StoredSmartFolder[] {
  return db
    .prepare<[], Pick<StoredSmartFolder, 'id' | 'name'> & Row>(`
      SELECT id, name, criteria_json FROM saved_searches WHERE folder_type = 'smart_folder' ORDER BY order_number, created_at
    `)
    .all()
    .map(({ id, name, criteria_json }) => {
      // The conditions sit inside the criteria, which are returned whole as well.
      const criteria = parseRowJsonObject(criteria_json)
      return { id, name, criteria, conditions: parseRowJsonArray(criteria.conditions) }
    })
}

/**
 * The value of other clauses may be any text, so it must not be taken for a mailbox id.
 */
function namesFolders(clause: Clause | null): boolean {
  return (
    clause?.field === 'mailbox' || clause?.type === 'move_to_mailbox' || clause?.type === 'copy_to_mailbox'
  )
}

/** The mailbox ids that the conditions and actions name. */
export function foldersNamedBy(...lists: Clause[][]): string[] {
  // Values "a" and ["b", "c"] give a, b, c. Duplicates stay, and anything but a string is dropped.
  return lists
    .flat()
    .filter(namesFolders)
    .flatMap(({ value }) => [value].flat())
    .filter(id => typeof id === 'string')
}

/**
 * The given clauses stay unchanged. A single id stays single, a list stays a list, and an id that
 * the map lacks is kept.
 */
export function withMovedFolders(clauses: Clause[], idMap: ReadonlyMap<unknown, string>): Clause[] {
  const moved = (id: unknown) => idMap.get(id) ?? id
  return clauses.map(clause =>
    namesFolders(clause)
      ? { ...clause, value: Array.isArray(clause.value) ? clause.value.map(moved) : moved(clause.value) }
      : clause,
  )
}
