/*
 * Compares the built threads with the stored ones and yields a write for each difference, first
 * for the threads that the build has, then for those it no longer has. `packChunks` cuts this
 * stream into texts, and `statementsOfChunk` turns such a text back into statements; both rely on
 * the same `STATEMENTS` list. `toSettle` fills up while the generator runs, so it is complete only
 * once all writes have been drawn.
 */
import type { Statement } from '#main/database/workers/tasks.ts'
import { EVENTS_FOLLOW_THEIR_MAILS, mostFrequent } from '../threadHandOver.ts'
import type { BuildResult, BuiltThread, ThreadNode } from './buildThreads.ts'

// The statements that turn the stored threads into the built ones. They run in many transactions, between which
// mails arrive, move and go; so each of them stays right when rows changed since the build read them.

export interface StoredThread {
  thread_id: string
  root_uid: number
  number_of_mails: number | null
  created_at: number
}

interface StoredThreads {
  threads: Map<string, StoredThread>
  nodesOfThread: Map<string, ThreadNode[]>
  /**
   * Null stands for a mail loaded without a thread; a missing pid means that the load did not have
   * the mail.
   */
  threadOfPid: Map<number, string | null>
}

interface ThreadWrite extends Statement {
  /** Must run before this statement when a transaction begins with it: the thread may have been retired since. */
  anchor?: Statement
}

const INSERT_THREAD = `
  INSERT INTO threads (thread_id, root_uid, number_of_mails, created_at, updated_at, mail_account_id)
  VALUES (?, ?, ?, ?, ?, ?) ON CONFLICT (thread_id) DO`
const ENSURE_THREAD = `${INSERT_THREAD} NOTHING`
const WRITE_THREAD = `${INSERT_THREAD} UPDATE SET root_uid = excluded.root_uid,
  number_of_mails = excluded.number_of_mails, created_at = excluded.created_at, updated_at = excluded.updated_at`

const FILL_MESSAGE_ID = `UPDATE mails SET message_id = ? WHERE pid = ? AND ifnull(message_id, '') = ''`
const SET_REFERENCES = 'UPDATE mails SET mail_references = ? WHERE pid = ?'
const MOVE_MAIL = 'UPDATE mails SET thread_id = ? WHERE pid = ? AND mail_account_id = ?'
const DELETE_NODE = 'DELETE FROM thread_messages WHERE thread_id = ? AND mail_pid = ?'
/**
 * Selecting from `mails` writes nothing when the mail is not in this thread at that moment, so its
 * `MOVE_MAIL` has to run first. A parent that is gone becomes null.
 */
const WRITE_NODE = `
  INSERT INTO thread_messages (thread_id, mail_pid, parent_mail_pid, depth, sort_order)
  SELECT thread_id, pid, (SELECT pid FROM mails WHERE pid = ?), ?, ? FROM mails WHERE pid = ? AND thread_id = ?
  ON CONFLICT (thread_id, mail_pid) DO UPDATE
  SET parent_mail_pid = excluded.parent_mail_pid, depth = excluded.depth, sort_order = excluded.sort_order`

/**
 * An event with a mail stays while that mail is in the thread. Without one, `ifnull` compares
 * `pid` with itself, so any mail left in the thread holds the event.
 */
const HAND_ON_OTHER_EVENTS = `
  UPDATE thread_events SET thread_id = @heir
  WHERE thread_id = @threadId AND EXISTS (SELECT 1 FROM threads WHERE thread_id = @heir) AND NOT EXISTS (
    SELECT 1 FROM mails WHERE thread_id = @threadId AND pid = ifnull(thread_events.mail_pid, pid)
  )`
const DELETE_LEFT_NODES = `
  DELETE FROM thread_messages WHERE thread_id = @threadId
    AND NOT EXISTS (SELECT 1 FROM mails WHERE pid = thread_messages.mail_pid AND thread_id = @threadId)`
/** One with history waits a while: its only mail may have been moved by another device, and turn up elsewhere. */
const DELETE_EMPTY_THREAD = `
  DELETE FROM threads WHERE thread_id = @threadId AND NOT EXISTS (SELECT 1 FROM mails WHERE thread_id = @threadId)
    AND (ifnull(updated_at, 0) < (unixepoch() - 3600) * 1000
      OR NOT EXISTS (SELECT 1 FROM thread_events WHERE thread_id = @threadId))`

/**
 * Chunks carry the index into this list instead of the SQL. A statement that `threadWrites` yields
 * must stand here, or `indexOf` packs it as -1 and no SQL is found for it on unpacking.
 */
const STATEMENTS = [
  ENSURE_THREAD,
  WRITE_THREAD,
  FILL_MESSAGE_ID,
  SET_REFERENCES,
  MOVE_MAIL,
  DELETE_NODE,
  WRITE_NODE,
  EVENTS_FOLLOW_THEIR_MAILS,
  HAND_ON_OTHER_EVENTS,
  DELETE_LEFT_NODES,
  DELETE_EMPTY_THREAD,
]

interface Diff {
  accountId: number
  /**
   * Ends up in `updated_at`, which `DELETE_EMPTY_THREAD` compares in milliseconds.
   */
  now: number
  stored: StoredThreads
  /** Collects the threads that need a new count afterwards, because the build does not know all their mails. */
  toSettle: Set<string>
}

/** Unchanged threads cost nothing. */
export function* threadWrites(built: BuildResult, diff: Diff): Generator<ThreadWrite> {
  for (const { pid, generated_message_id } of built.generatedMessageIds)
    yield { sql: FILL_MESSAGE_ID, params: [generated_message_id, pid] }
  // A null list stays null and does not become the text "null".
  for (const { pid, cleaned_refs } of built.cleanedReferences)
    yield { sql: SET_REFERENCES, params: [cleaned_refs && JSON.stringify(cleaned_refs), pid] }

  const builtThreadOf = new Map<number, string>()
  for (const { thread_id, mail_pids } of built.threads)
    for (const pid of mail_pids) builtThreadOf.set(pid, thread_id)

  // Starts with every stored thread and loses those that were built again; what remains is to be
  // retired, each with the list of threads its mails went to.
  const replaced = new Map([...diff.stored.threads.keys()].map(id => [id, [] as string[]]))
  for (const thread of built.threads) {
    replaced.delete(thread.thread_id)
    yield* writesOfThread(thread, builtThreadOf, diff)
  }

  // Each mail adds one entry for its new thread: if two mails of a retired thread went to A and
  // one to B, its heirs are A, A and B, and A gets the other events. A mail unknown to the build
  // leaves its stored thread to be counted again.
  for (const [pid, storedThreadId] of diff.stored.threadOfPid) {
    if (!storedThreadId) continue
    const builtThreadId = builtThreadOf.get(pid)
    if (builtThreadId) replaced.get(storedThreadId)?.push(builtThreadId)
    else diff.toSettle.add(storedThreadId)
  }
  // Comes after the writes of the built threads, because these statements look at where the mails
  // are by then and whether the heir exists. Events move before the empty thread is deleted.
  for (const [threadId, heirs] of replaced) {
    // Behind a build that was cut off only the nodes still tell where the mails went.
    const nodes = diff.stored.nodesOfThread.get(threadId) ?? []
    const heir =
      mostFrequent(heirs) ?? mostFrequent(nodes.flatMap(node => builtThreadOf.get(node.mail_pid) ?? []))
    const params = [{ threadId }]
    yield { sql: EVENTS_FOLLOW_THEIR_MAILS, params }
    if (heir) yield { sql: HAND_ON_OTHER_EVENTS, params: [{ threadId, heir }] }
    yield { sql: DELETE_LEFT_NODES, params }
    yield { sql: DELETE_EMPTY_THREAD, params }
  }
}

function* writesOfThread(
  thread: BuiltThread,
  builtThreadOf: ReadonlyMap<number, string>,
  { accountId, now, stored, toSettle }: Diff,
): Generator<ThreadWrite> {
  const { thread_id: id, root_uid, number_of_mails } = thread
  const row = stored.threads.get(id)
  // A thread that keeps its id keeps its stored creation date too.
  const values = [id, root_uid, number_of_mails, row?.created_at ?? thread.created_at, now, accountId]
  const anchor = { sql: ENSURE_THREAD, params: values }
  const storedNodes = new Map(stored.nodesOfThread.get(id)?.map(node => [node.mail_pid, node]))
  const movingIn = thread.mail_pids.filter(pid => stored.threadOfPid.get(pid) !== id)
  const changedNodes = thread.thread_messages.filter(
    node => !isSameNode(node, storedNodes.get(node.mail_pid)),
  )

  // A thread without a row also gets here, as undefined differs from any uid. If only mails or
  // nodes changed, the anchor alone makes sure that the row is there.
  if (row?.root_uid !== root_uid || row.number_of_mails !== number_of_mails)
    yield { sql: WRITE_THREAD, params: values }
  else if (movingIn.length > 0 || changedNodes.length > 0) yield anchor

  for (const pid of movingIn) {
    yield { sql: MOVE_MAIL, params: [id, pid, accountId], anchor }
    // Nodes left in a loaded thread are removed by that thread's own writes or when it is retired.
    // An id without a loaded thread gets neither, so its node goes here.
    const left = stored.threadOfPid.get(pid)
    if (left === undefined) toSettle.add(id)
    if (!left || stored.threads.has(left)) continue
    yield { sql: DELETE_NODE, params: [left, pid], anchor }
    toSettle.add(left)
  }
  for (const { mail_pid, parent_mail_pid, depth, sort_order } of changedNodes)
    yield { sql: WRITE_NODE, params: [parent_mail_pid, depth, sort_order, mail_pid, id], anchor }

  // What remains are stored nodes that the built thread no longer has.
  for (const node of thread.thread_messages) storedNodes.delete(node.mail_pid)
  // The node of a mail that was stored after the load stays.
  for (const pid of storedNodes.keys())
    if (builtThreadOf.has(pid)) yield { sql: DELETE_NODE, params: [id, pid] }
}

/**
 * Without a stored node the first comparison fails, since null is not undefined, and the node
 * counts as changed.
 */
function isSameNode(built: ThreadNode, stored: ThreadNode | undefined): boolean {
  return (
    built.parent_mail_pid === stored?.parent_mail_pid &&
    built.depth === stored.depth &&
    built.sort_order === stored.sort_order
  )
}

/** One transaction each, packed as text for `statementsOfChunk`. */
export function packChunks(writes: Iterable<ThreadWrite>, size: number): string[] {
  const pack = ({ sql, params }: Statement) => [STATEMENTS.indexOf(sql), params]
  const chunks: string[] = []
  const chunk: unknown[] = []
  for (const write of writes) {
    // The anchor counts towards `size`: with 3, four moves into one thread become two chunks of
    // anchor, move, move. `splice(0)` empties the chunk, so the next write brings its anchor
    // again.
    if (chunk.length === 0 && write.anchor) chunk.push(pack(write.anchor))
    if (chunk.push(pack(write)) >= size) chunks.push(JSON.stringify(chunk.splice(0)))
  }
  if (chunk.length > 0) chunks.push(JSON.stringify(chunk))
  return chunks
}

export function statementsOfChunk(chunk: string): Statement[] {
  const packed: [number, unknown[]][] = JSON.parse(chunk)
  return packed.map(([index, params]) => ({ sql: STATEMENTS[index]!, params }))
}
