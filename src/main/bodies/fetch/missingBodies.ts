import { isOnServer } from '#main/attachments/reading/readRows.ts'
import { guarded } from '#main/foundation/failures.ts'
import { bodyNeedsFetch, TOO_LARGE_BODY_BYTES } from '#main/foundation/mails/MailBodyPlaceholders.ts'
import type { Mail } from '#main/foundation/records/Mail.ts'
import { getMailsForPidsFull } from '#main/localCopy/mails/mailsByPid.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { fetchBodyFromSource, SELECTIVE_FIRST_BYTES } from './sourceFetch.ts'
import { type BodyRow, hydrateLocalBody, markBodyTooLarge, readBodyRows } from './storedBody.ts'
import { fetchBodiesFromTextParts } from './textPartsFetch.ts'

// Bodies for mails that were stored without one, at the moment somebody needs them.

const TAG = '[fetchMailBodyOnDemand]'

interface FetchOptions {
  /** Download the whole message, however large. */
  fullSource?: boolean
  /** The text parts gave no body a moment ago. */
  selectiveTried?: boolean
}

const fetchesInFlight = new Map<string, Promise<Mail | null>>()

/**
 * The mail with its body in place; null when that cannot be had now, and the row is unchanged then. A mail
 * that is too large comes back marked as such. Callers who ask for the same mail share one fetch.
 */
export function fetchMailBodyOnDemand(pid: number, options: FetchOptions = {}): Promise<Mail | null> {
  const key = `${pid}${options.fullSource ? ':whole' : ''}`
  const running =
    fetchesInFlight.get(key) ?? fetchBody(pid, options).finally(() => fetchesInFlight.delete(key))
  fetchesInFlight.set(key, running)
  return running
}

async function fetchBody(pid: number, options: FetchOptions): Promise<Mail | null> {
  const [row] = readBodyRows([pid])
  if (!row) {
    console.error(`${TAG} Mail not found: pid=${pid}`)
    return null
  }
  if (bodyNeedsFetch(row.state)) {
    if (!(await settleBody(row, options))) return null
    broadcast('refresh-all-mail-data-from-db')
  }
  return (await getMailsForPidsFull([pid]))[0] ?? null
}

/** True when the row now holds a body, or says why it holds none. */
async function settleBody(
  row: BodyRow,
  { fullSource = false, selectiveTried }: FetchOptions,
): Promise<boolean> {
  const { pid, state } = row
  if (row.account_type === 'local') return (await hydrateLocalBody(pid)) !== 'failed'
  if (!isOnServer(row)) {
    console.error(`${TAG} Invalid UID for pid=${pid}`)
    return false
  }
  if (fullSource) return fetchBodyFromSource(row)

  const size = row.size ?? 0
  let hasNoTextParts = selectiveTried
  if (
    !selectiveTried &&
    (state === 'too-large' || state === 'parse-failed' || size > SELECTIVE_FIRST_BYTES)
  ) {
    hasNoTextParts = (await fetchBodiesFromTextParts([row])).length > 0
    if (readBodyRows([pid])[0]?.state === 'present') return true
  }
  if (size <= TOO_LARGE_BODY_BYTES) return fetchBodyFromSource(row)

  // Only the server's answer makes a mail too large. Offline, its text may well come later.
  if (!hasNoTextParts) return state === 'too-large'
  console.log(
    `${TAG} pid=${pid} has no separate text and is ${(size / 2 ** 20).toFixed(1)} MB: left for the user to load in full`,
  )
  await markBodyTooLarge(pid)
  return true
}

/** Fetches the missing bodies of a list's rows. Returns the records of the mails that exist, in any order. */
export async function fetchMailBodiesBatch(
  pids: readonly number[],
  priorityPid?: number | null,
): Promise<Mail[]> {
  const missing = readBodyRows(pids).filter(row => bodyNeedsFetch(row.state))
  for (const row of missing) {
    if (row.account_type === 'local') await hydrateLocalBody(row.pid)
  }
  for (const { pid, lacksText } of await fetchBodiesFromTextParts(missing.filter(isOnServer), priorityPid)) {
    const fallback = guarded(`[fetchMailBodiesBatch] On-demand fallback failed for pid=${pid}:`, () =>
      fetchMailBodyOnDemand(pid, { selectiveTried: true }),
    )
    // The list does not wait for a whole message that probably has nothing to show in it.
    if (!lacksText) await fallback
  }
  return getMailsForPidsFull(pids)
}
