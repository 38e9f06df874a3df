/** How a queued action names its uids, their mails and the UIDVALIDITY of each, parallel by index. */
export interface PayloadShape {
  uids: string
  pids: string
  generations: string
  /** Lists, or single values. */
  list: boolean
}

const PAYLOAD_SHAPES: readonly PayloadShape[] = [
  { uids: 'mailUids', pids: 'mailPids', generations: 'mailUidValidities', list: true },
  { uids: 'mail_uids', pids: 'mailPids', generations: 'mail_uid_validities', list: true },
  { uids: 'mail_uid', pids: 'mail_pid', generations: 'mail_uid_validity', list: false },
]

export function shapeOf(payload: unknown): PayloadShape | null {
  if (typeof payload !== 'object' || payload === null) return null
  return PAYLOAD_SHAPES.find(shape => shape.uids in payload) ?? null
}

/** One value of a payload as a list, whatever its shape. */
export function listOf(value: unknown, list: boolean): unknown[] {
  if (!list) return [value]
  return Array.isArray(value) ? value : []
}

/** A UIDVALIDITY as it is stored; 0 means that none is known. */
export function uidValidityOf(value: unknown): number {
  try {
    const number = Number(value)
    return Number.isSafeInteger(number) && number > 0 ? number : 0
  } catch {
    return 0
  }
}
