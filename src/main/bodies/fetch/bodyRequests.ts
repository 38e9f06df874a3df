/*
 * Answers the window's requests about mail bodies. Fetching is left to `missingBodies.ts`, while
 * states and texts are read from the database here. Arguments are normalized before they reach SQL
 * or the fetch code in most handlers.
 */
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { guarded } from '#main/foundation/failures.ts'
import { bodyNeedsFetch, bodyStateSql, contentBodyOf } from '#main/foundation/mails/MailBodyPlaceholders.ts'
import { wholeBodySql } from '#main/foundation/mails/picturesApart.ts'
import type { Handlers } from '#main/runtime/requests.ts'
import type { ListBodyState, MailText } from '../channels.ts'
import { beginningOf } from '../shared/textBeginning.ts'
import { fetchMailBodiesBatch, fetchMailBodyOnDemand } from './missingBodies.ts'
import { readBodyRows } from './storedBody.ts'

/** Of characters. */
const TEXT_PORTION = 250_000

/** Never reads a body, so a list can ask for all its rows while bodies arrive. */
function getListBodyStatesForPids(pids: readonly number[]): Promise<ListBodyState[]> {
  const sql = `SELECT pid, ${bodyStateSql('mail_body')} AS body_state, mail_preview FROM mails
    WHERE pid IN (SELECT value FROM json_each(@pids))`
  // The pids travel as one JSON parameter, so the statement stays the same for a list of any
  // length, and an empty list simply matches no rows.
  return dbAsync.all<ListBodyState>(sql, [{ pids: JSON.stringify(pids) }])
}

async function getMailText(pid: number, inFull: boolean, from: number): Promise<MailText | null> {
  const row = await dbAsync.get<{ mail_body: string | null }>(
    `SELECT ${wholeBodySql('mails')} AS mail_body FROM mails WHERE pid = ?`,
    [pid],
    { lane: 'ui' },
  )
  // A row that is missing and a row without real content both end as null here.
  const body = contentBodyOf(row?.mail_body)
  if (!body) return null
  const html = inFull ? body : beginningOf(body)
  // A text of 600,000 characters goes out from 0, 250,000 and 500,000; the third portion would end
  // at 750,000, past the text, so its `next` is null. `from` counts within the text that `inFull`
  // selects, so a caller must keep `inFull` the same from portion to portion.
  const end = from + TEXT_PORTION
  // `isWhole` compares the chosen text with the stored body, not the portion: the first portion of
  // a full text still says true.
  return { html: html.slice(from, end), isWhole: html === body, next: end < html.length ? end : null }
}

/**
 * `['7', 0, -1, 2.5, 'x']` gives `[7]`, and anything but an array gives an empty list.
 */
function pidsIn(list: unknown): number[] {
  return Array.isArray(list) ? list.map(Number).filter(pid => Number.isInteger(pid) && pid > 0) : []
}

export const bodyRequests = {
  'fetch-mail-body-on-demand': (_event, pid, options) =>
    fetchMailBodyOnDemand(pid, { fullSource: options?.fullSource === true }),
  'fetch-mail-bodies-batch': (_event, pids, priorityPid) => fetchMailBodiesBatch(pidsIn(pids), priorityPid),
  'get-list-body-states-for-pids': (_event, pids) =>
    guarded('getListBodyStatesForPids failed:', () => getListBodyStatesForPids(pidsIn(pids)), []),
  'mail-needs-body-fetch': (_event, pid) => readBodyRows([pid]).some(row => bodyNeedsFetch(row.state)),
  'get-mail-text': (_event, pid, inFull, from) =>
    getMailText(Number(pid), inFull === true, Math.max(0, Number(from) || 0)),
  'mail-body-state': (_event, pid) => readBodyRows([pid])[0]?.state ?? null,
} satisfies Handlers
