/*
 * Answers a request for statistics: the request is brought into a fixed form, one SQL statement is
 * built for its time range, and the single row it gives is turned into the parts. Bound flags tell
 * the statement what to compute, so the same text can run twice at once, with the period before on
 * the 'ui' lane. Nothing is read when no part is asked for or statistics are switched off.
 */
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { readSetting } from '#main/foundation/settings.ts'
import { ownAddressesJson } from '#main/localCopy/accounts/OwnAddresses.ts'
import { searchSettings } from '../settings.ts'
import { buildSeries, getCalendarWindow } from '../shared/statisticsRollup.ts'
import type {
  StatisticsOverview,
  StatisticsPart,
  StatisticsParts,
  StatisticsRequest,
  Summary,
} from './channels.ts'
import { isMailTrafficFilled } from './mailTrafficFill.ts'
import { buildOverviewSql } from './statisticsSql.ts'

const EMPTY_SUMMARY: Summary = {
  received: 0,
  sent: 0,
  unread_received: 0,
  with_attachments: 0,
  total_size: 0,
}

/**
 * Also the source of the known part names: PARTS takes its keys, and the type makes a missing one
 * an error.
 */
const EMPTY_PARTS: StatisticsParts = {
  summary: { current: EMPTY_SUMMARY, previous: null },
  volume: { granularity: 'day', buckets: [] },
  heatmap: { cells: [], max: 0 },
  senders: { senders: [], domains: [] },
  recipients: { recipients: [], ownAddresses: [] },
  accounts: [],
  replyRate: { received: 0, answered: 0, senders: [] },
  calendar: { days: [], max: 0 },
  firstContacts: { granularity: 'day', buckets: [] },
}
const PARTS = Object.keys(EMPTY_PARTS) as StatisticsPart[]

/**
 * The row once its JSON columns are parsed. `senders` serves both the top senders and the reply
 * rate, and `covered` decides whether `previous` is shown.
 */
type OverviewRow = StatisticsParts['recipients'] & {
  current: Summary
  previous: Summary
  covered: number
  volume: { day: string; received: number; sent: number }[]
  heatmap: StatisticsParts['heatmap']['cells']
  senders: StatisticsParts['replyRate']['senders']
  domains: StatisticsParts['senders']['domains']
  accounts: StatisticsParts['accounts']
  answered: number
  calendar: StatisticsParts['calendar']['days']
  firstContacts: StatisticsParts['calendar']['days']
}

type Params = ReturnType<typeof normalizeOverviewParams>

/** Its mails are counted so quickly that a list can wait for them. */
const SHORT_PERIOD_MS = 45 * 86_400_000
/**
 * Laid over the bound values to read the period before alone; `wantsPrevious` is not in it and
 * keeps its 1.
 */
const ONLY_PREVIOUS = {
  wantsCurrent: 0,
  wantsCalendar: 0,
  wantsAccounts: 0,
  wantsRecipients: 0,
  wantsFirstContacts: 0,
}

/** With statistics switched off, the parts that were asked for are empty. */
export async function getStatisticsOverview(raw: StatisticsRequest): Promise<StatisticsOverview> {
  const params = normalizeOverviewParams(raw)
  const isRead = params.parts.length > 0 && readSetting(searchSettings.statisticsEnabled) !== false
  const figures = isRead ? await readParts(params) : EMPTY_PARTS
  return Object.fromEntries(
    PARTS.map(part => [part, params.parts.includes(part) ? figures[part] : null]),
  ) as StatisticsOverview
}

/**
 * Takes what arrives: Object turns null into an empty object, a `parts` that is no array asks for
 * nothing, and unknown names fall out because the filter walks PARTS.
 */
function normalizeOverviewParams(raw: unknown) {
  const given = Object(raw) as StatisticsRequest
  // Numeric text is converted. Zero, negative and non-numeric values become null, and for the two
  // bounds the default follows.
  const positive = (value: unknown) =>
    Number.isFinite(Number(value)) && Number(value) > 0 ? Number(value) : null
  const endMs = positive(given.endMs) ?? Date.now()
  // The -1 fails the test below, so a calendar without both bounds gets the default window. A
  // start of 0 is allowed.
  const { startMs: from = -1, endMs: to = -1 } = given.calendar ?? {}
  return {
    startMs: positive(given.startMs) ?? 0,
    endMs,
    accountId: Number.isInteger(Number(given.accountId)) ? positive(given.accountId) : null,
    parts: PARTS.filter(part => Array.isArray(given.parts) && given.parts.includes(part)),
    calendar:
      from >= 0 && to > from && Number.isFinite(to) ? { startMs: from, endMs: to } : getCalendarWindow(endMs),
  }
}

async function readParts(params: Params): Promise<StatisticsParts> {
  const { startMs, endMs, calendar, parts } = params
  // A year's calendar takes one index alone. Asked for by itself, it is read beside the rest.
  const isCalendar = parts.every(part => part === 'calendar')
  // The range must cover both the period and the calendar, which may reach beyond it on either
  // side.
  const sql = buildOverviewSql(Math.min(startMs, calendar.startMs), Math.max(endMs, calendar.endMs), {
    isTrafficFilled: isCalendar || isMailTrafficFilled(),
  })
  const values = boundValues(params)
  const read = async (wanted: object, lane: 'ui' | 'search') =>
    (await dbAsync.get<object>(sql, [{ ...values, ...wanted }], { lane })) as Record<string, unknown>
  // So is the period before.
  const isApart = values.wantsPrevious > 0 && endMs - startMs <= SHORT_PERIOD_MS
  // When the period before is read apart, the main read skips it, so that it is not counted twice.
  const [before, stored] = await Promise.all([
    isApart ? read(ONLY_PREVIOUS, 'ui') : null,
    read(isApart ? { wantsPrevious: 0 } : {}, isCalendar ? 'ui' : 'search'),
  ])
  const { previous, covered } = before ?? stored
  // `previous` and `covered` must follow the spread, to replace those of a main read that skipped
  // them. Text columns hold JSON; numbers such as `answered` pass through.
  const row = Object.fromEntries(
    Object.entries({ ...stored, previous, covered }).map(([part, value]) => [
      part,
      typeof value === 'string' ? JSON.parse(value) : value,
    ]),
  ) as OverviewRow
  const max = (rows: { count: number }[]) => rows.reduce((most, { count }) => Math.max(most, count), 0)
  return {
    summary: { current: row.current, previous: row.covered ? row.previous : null },
    volume: buildSeries(['received', 'sent'], row.volume, params),
    heatmap: { cells: row.heatmap, max: max(row.heatmap) },
    senders: {
      senders: row.senders.map(({ sender_email, received }) => ({ sender_email, count: received })),
      domains: row.domains,
    },
    recipients: { recipients: row.recipients, ownAddresses: row.ownAddresses },
    accounts: row.accounts,
    replyRate: { received: row.current.received, answered: row.answered, senders: row.senders },
    calendar: { days: row.calendar, max: max(row.calendar) },
    firstContacts: buildSeries(['count'], row.firstContacts, params),
  }
}

function boundValues({ startMs, endMs, accountId, parts, calendar }: Params) {
  const wants = (part: StatisticsPart) => Number(parts.includes(part))
  // Calendar and first contacts do with their own flags. The other parts need the figures of the
  // period, and accounts and recipients set a further flag on top.
  const wantsCurrent = Number(parts.some(part => part !== 'calendar' && part !== 'firstContacts'))
  // A start of 0 means the whole history, which has no period before it.
  const wantsPrevious = startMs > 0 ? wants('summary') : 0
  // `previousStart` lies one length of the period before its start: for 10 to 15 it is 5.
  return {
    startMs,
    endMs,
    previousStart: startMs - (endMs - startMs),
    calendarStart: calendar.startMs,
    calendarEnd: calendar.endMs,
    accountId,
    own: ownAddressesJson(),
    wantsCurrent,
    wantsPrevious,
    wantsCalendar: wants('calendar'),
    wantsAccounts: wants('accounts'),
    wantsRecipients: wants('recipients'),
    wantsFirstContacts: wants('firstContacts'),
  }
}
