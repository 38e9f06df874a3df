import type { Payload } from './actionTypes.ts'

// Payloads are stored text, some of it from earlier versions: nothing that reads them trusts their shape.

/** The distinct whole numbers above 0, in their order. */
export function usablePids(pids: Iterable<unknown> | null | undefined): number[] {
  const usable = Array.from(pids ?? [], idOf).filter(pid => pid > 0)
  // Most changes name one mail, and thousands of them may wait.
  return usable.length > 1 ? [...new Set(usable)] : usable
}

/** A pid, uid or account id; 0 for anything else. */
export function idOf(value: unknown): number {
  const number = Number(value)
  return Number.isSafeInteger(number) && number > 0 ? number : 0
}

export function listIn(value: unknown): unknown[] {
  return Array.isArray(value) ? value : []
}

/** The non-empty texts of a list. */
export function textsIn(value: unknown): string[] {
  return listIn(value).filter((text): text is string => typeof text === 'string' && text !== '')
}

/** The folder that the uid at this index belongs to. */
export function sourcePathAt(payload: Payload, index: number): string {
  if (typeof payload.mailbox_path === 'string') return payload.mailbox_path
  const paths = listIn(payload.current_mailbox_paths)
  return String(paths[index] || paths[0] || '')
}

export function payloadUidPaths(payload: Payload): string[] {
  return textsIn(
    typeof payload.mailbox_path === 'string' ? [payload.mailbox_path] : payload.current_mailbox_paths,
  )
}

/** The account that a move sends its mails to, when that is not the owner of the action. */
export function crossAccountTargetOf(payload: Payload, ownerAccountId: number): number | null {
  const target = idOf(payload.to_mail_account_id)
  return target > 0 && target !== ownerAccountId ? target : null
}

const INDEX_PARALLEL_KEYS = [
  'mailUids',
  'mail_uids',
  'mailPids',
  'message_ids',
  'current_mailbox_paths',
  'mailUidValidities',
  'mail_uid_validities',
  'gmail_copies',
  'to_trash',
]

/** The payload with only the mails at these indexes. */
export function narrowedTo(payload: Payload, indexes: readonly number[]): Payload {
  const narrowed = { ...payload }
  for (const key of INDEX_PARALLEL_KEYS) {
    const values = payload[key]
    if (!Array.isArray(values)) continue
    narrowed[key] = indexes.map(index =>
      key === 'current_mailbox_paths' ? sourcePathAt(payload, index) : values[index],
    )
  }
  return narrowed
}
