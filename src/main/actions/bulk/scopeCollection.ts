/*
 * Turns a bulk scope (a folder, virtual mailbox, sender, smart folder, past job or search) into
 * SQL conditions on `mails m`, and runs them to collect, narrow or count its mails. Functions that
 * take a scope go through `viewOf`, directly or through another of them, add the tab's conditions
 * and build their statement with `fromWhere`. Conditions and named parameters travel together in a
 * `View`, so a condition added without its parameter breaks the statement. A null view stands for
 * no mails and ends in an empty list or 0. Grouped collection also marks one mail per row as its
 * representative, which `leaveStayingMails` needs.
 */
import { isGmailAccount } from '#main/connections/providerProfile.ts'
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { inPortions } from '#main/foundation/inPortions.ts'
import { SENDER_GROUP_KEY_PREFIX } from '#main/foundation/mails/groupKeys.ts'
import { positiveIds } from '#main/foundation/positiveIds.ts'
import {
  GROUP_KEY_THREADS_JOIN,
  groupKeySql,
  groupKeySqlParams,
} from '#main/localCopy/columns/groupKeySql.ts'
import { folderRoleOf } from '#main/localCopy/folders/MailboxDAO.ts'
import { folderIsWhole } from '#main/localCopy/folders/renamedFolders.ts'
import { pidsOf } from '#main/localCopy/mails/mailPlaces.ts'
import {
  buildVirtualMailboxWhere,
  tabCondition,
  virtualAccountJoin,
} from '#main/search/lists/virtualMailboxes.ts'
import { searchMailPids } from '#main/search/query/mailSearch.ts'
import { smartFolderCondition } from '#main/search/smartFolders/smartFolderMails.ts'
import type { AccountCount, BulkAction, BulkScope, BulkScopeGrouping } from '#main/triage/channels.ts'
import { rowsInInbox } from '../move/wholeMessages.ts'
import { STAYING_ROLES } from '../shared/stayingRoles.ts'
import {
  enrichScopeMailRefs,
  REF_COLUMNS_SQL,
  readScopeRefsByPids,
  type ScopeMailRef,
  type ScopeMailRow,
} from './scopeRefs.ts'

/**
 * From what a list shows to its mails and their number. The counts, which a window waits for, read on the UI lane;
 * the collections read on the background lane, so that the pages behind them still load.
 */

const IN_TRASH = `m.mailbox_id IN (SELECT id FROM mailboxes WHERE special_use = 'trash')`

/** The mails of a scope whatever the tab, as conditions on `m`. */
interface View {
  conditions: string[]
  params: Record<string, unknown>
}

/**
 * With a grouping, every conversation that has a mail in the tab is taken with all its mails in the view, but of a
 * sender, who may have written for years, only those in the tab. Rows above `newestPid` are left out.
 */
export async function collectScopeMailRefs(
  scope: BulkScope,
  filterTab = 'all',
  action?: BulkAction,
  grouping?: BulkScopeGrouping | null,
  newestPid = Number.MAX_SAFE_INTEGER,
): Promise<ScopeMailRef[]> {
  const whole = await viewOf(scope)
  if (!whole) return []
  // The unary plus leaves the value as it is but keeps SQLite from using an index for this bound.
  // As part of the view, the bound applies before grouping, so a newer mail can neither make a row
  // shown nor become its representative.
  const view = {
    conditions: [...whole.conditions, '+m.pid <= @newestPid'],
    params: { ...whole.params, newestPid },
  }
  // Marking as seen or unseen takes only mails that are in the opposite state.
  const toChange = tabCondition(action === 'seen' ? 'unread' : action === 'unseen' ? 'read' : 'all')
  if (!grouping || scope.kind === 'sender') {
    const sql = `SELECT ${REF_COLUMNS_SQL} ${fromWhere(view, [...tabCondition(filterTab), ...toChange])}`
    return enrichScopeMailRefs(await dbAsync.all<ScopeMailRow>(sql, [view.params]))
  }
  const goesWithRow = `m.is_in_tab OR m.group_key NOT GLOB '${SENDER_GROUP_KEY_PREFIX}*'`
  // `is_shown` sorts first, so `first_value` tells whether the group has any shown mail, and row 1
  // is the newest shown one. With pid 10 read and pid 11 unread in one conversation on the unread
  // tab, 11 is the representative and both are taken; for `seen` only 11 remains. `toChange` stays
  // in the outer query because filtering earlier could change the representative. It can read only
  // the columns that `in_view` passes on.
  const sql = `
    WITH in_view AS (
      SELECT ${REF_COLUMNS_SQL}, m.date, m.is_seen, ${groupKeySql(grouping.mode)} AS group_key,
        ${allOf(tabCondition(filterTab))} AS is_in_tab,
        ifnull(${allOf(shownConditions(filterTab, grouping))}, 0) AS is_shown
      ${fromWhere(view, [], GROUP_KEY_THREADS_JOIN)}
    ), ranked AS (
      SELECT *, first_value(is_shown) OVER conversation AS has_shown, row_number() OVER conversation = 1 AS is_rep
      FROM in_view WINDOW conversation AS (PARTITION BY group_key ORDER BY is_shown DESC, date DESC, pid DESC)
    )
    SELECT ${REF_COLUMNS_SQL}, m.group_key, m.is_rep FROM ranked m
    WHERE ${allOf(['m.has_shown', goesWithRow, ...toChange])}`
  return enrichScopeMailRefs(await dbAsync.all<ScopeMailRow>(sql, [groupedParams(view, grouping)]))
}

/**
 * Needs refs from a grouped collection: those without a group key pass through untouched.
 */
export function leaveStayingMails(refs: ScopeMailRef[], action: BulkAction): ScopeMailRef[] {
  const roleOf = (ref: ScopeMailRef) => (ref.is_of_others ? 'others' : folderRoleOf(ref.special_use))
  const shownRoles = new Map(refs.filter(ref => ref.is_rep).map(ref => [ref.group_key, roleOf(ref)]))
  return refs.filter(ref => {
    const role = roleOf(ref)
    // The mails of a sender come without rows. What a deletion does to the trash, the user was asked about.
    if (!ref.group_key || !STAYING_ROLES.has(role) || role === action) return true
    // A mail in a staying role goes along only if its row shows a mail of the same role. If the
    // row's representative is not among `refs`, the lookup gives undefined and the mail is left
    // out.
    return role === shownRoles.get(ref.group_key)
  })
}

/** As for selected rows, what leaves another folder of Gmail's leaves the inbox, too. */
export async function withRowsInInbox(refs: ScopeMailRef[]): Promise<ScopeMailRef[]> {
  // A row in Trash may be left of a message that another device has brought back to the inbox.
  const elsewhere = refs.filter(
    ref => isGmailAccount(ref.mail_account_id) && ref.mailbox_path !== 'INBOX' && !isInTrash(ref),
  )
  const inInbox = await inPortions(pidsOf(elsewhere), pids => [...rowsInInbox(pids).values()])
  // Rows that the job already holds are subtracted, so that none is handled twice.
  const missing = new Set(inInbox.flat()).difference(new Set(pidsOf(refs)))
  // These refs are read by pid and carry no group key or `is_rep`. A row that has gone in the
  // meantime is simply absent.
  const added = await inPortions([...missing], pids => [...readScopeRefsByPids(db, pids).values()])
  return [...added.flat(), ...refs]
}

export function countScopeMails(scope: BulkScope, filterTab = 'all'): Promise<number> {
  return countWhere(scope, tabCondition(filterTab))
}

/**
 * An account without a matching mail gets no entry, not a count of 0.
 */
export async function countScopeAccounts(scope: BulkScope, filterTab = 'all'): Promise<AccountCount[]> {
  const view = await viewOf(scope)
  if (!view) return []
  const sql = `
    SELECT m.mail_account_id AS accountId, count(*) AS count ${fromWhere(view, tabCondition(filterTab))}
    GROUP BY m.mail_account_id`
  return dbAsync.all<AccountCount>(sql, [view.params], { lane: 'ui' })
}

export function isInTrash(ref: ScopeMailRef): boolean {
  return folderRoleOf(ref.special_use) === 'trash'
}

/** With a grouping, of the mails that a job over the rows would take. */
export async function scopePidsInTrash(
  scope: BulkScope,
  filterTab = 'all',
  grouping?: BulkScopeGrouping | null,
): Promise<number[]> {
  const tab = tabCondition(filterTab)
  const view = await viewOf(scope)
  if (!view) return []
  // With a grouping, the tab is left out here, because a conversation in the tab also brings its
  // mails from outside it.
  const conditions = grouping ? [IN_TRASH] : [...tab, IN_TRASH]
  // The aggregate returns one row with a JSON array, which is `[]` when nothing matches.
  const sql = `SELECT json_group_array(m.pid) AS pids ${fromWhere(view, conditions)}`
  const found = await dbAsync.get<{ pids: string }>(sql, [view.params], { lane: 'ui' })
  const inTrash: number[] = JSON.parse(found?.pids ?? '[]')
  // The wide result is enough when no tab narrows it or the trash holds nothing. Otherwise the
  // real collection decides: a read mail in the trash counts on the unread tab only if its
  // conversation is shown there.
  if (!grouping || tab.length === 0 || inTrash.length === 0) return inTrash
  const refs = await collectScopeMailRefs(scope, filterTab, 'trash', grouping)
  return pidsOf(refs.filter(isInTrash))
}

export async function countScopeGroups(
  scope: BulkScope,
  filterTab: string,
  grouping: BulkScopeGrouping,
): Promise<number> {
  // `collectScopeMailRefs` does not group a sender's mails either, so here each mail counts for
  // itself.
  if (scope.kind === 'sender') return countScopeMails(scope, filterTab)
  const view = await viewOf(scope)
  if (!view) return 0
  // A group counts as soon as one of its mails is shown, the same test as `has_shown` in the
  // collection.
  const from = fromWhere(view, shownConditions(filterTab, grouping), GROUP_KEY_THREADS_JOIN)
  return readCount(
    `SELECT count(DISTINCT ${groupKeySql(grouping.mode)}) AS count ${from}`,
    groupedParams(view, grouping),
  )
}

async function countWhere(scope: BulkScope, conditions: string[]): Promise<number> {
  const view = await viewOf(scope)
  return view ? readCount(`SELECT count(*) AS count ${fromWhere(view, conditions)}`, view.params) : 0
}

async function readCount(sql: string, params: object): Promise<number> {
  return (await dbAsync.get<{ count: number }>(sql, [params], { lane: 'ui' }))?.count ?? 0
}

/** Null for a scope that holds no mails, such as a role that no account has. */
async function viewOf(scope: BulkScope): Promise<View | null> {
  const whole = await wholeViewOf(scope)
  const excludePids = positiveIds(scope.excludePids)
  if (!whole || excludePids.length === 0) return whole
  // The pids travel as one JSON parameter, so the statement has the same text however many are
  // excluded.
  return {
    conditions: [...whole.conditions, 'm.pid NOT IN (SELECT value FROM json_each(@excludePids))'],
    params: { ...whole.params, excludePids: JSON.stringify(excludePids) },
  }
}

async function wholeViewOf(scope: BulkScope): Promise<View | null> {
  switch (scope.kind) {
    case 'mailbox':
      // Awaited before the conditions are returned, so no query of this view runs until it has
      // settled.
      await folderIsWhole(scope.mailboxId)
      return { conditions: ['m.mailbox_id = @mailboxId'], params: { mailboxId: scope.mailboxId } }
    case 'virtual': {
      // Asked for with `all`, since a view must hold whatever the tab; callers add the tab's
      // conditions themselves.
      const { whereParts, params, empty } = await buildVirtualMailboxWhere(scope.specialUse, 'all', {
        lane: 'ui',
      })
      return empty ? null : { conditions: whereParts, params }
    }
    case 'sender': {
      const within = await viewOf(scope.within)
      const sender = scope.email.trim().toLowerCase()
      return (
        within && {
          conditions: [...within.conditions, 'm.sender_email = @sender'],
          params: { ...within.params, sender },
        }
      )
    }
    case 'smartFolder': {
      const folder = await smartFolderCondition(scope.folderId)
      return folder && { conditions: [folder.condition], params: folder.params }
    }
    case 'moved': {
      const ofJob = `FROM thread_events WHERE action_id = @jobId AND event_type = 'moved'`
      // Builds a folder id from the event: account 3 and path `Archive` give `3-Archive`. Mails
      // that have since left the folder the job moved them to no longer match.
      const places = `SELECT mail_pid, (data ->> 'to_account') || '-' || (data ->> 'to') ${ofJob}`
      return {
        // The first condition is for the index.
        conditions: [`m.pid IN (SELECT mail_pid ${ofJob})`, `(m.pid, m.mailbox_id) IN (${places})`],
        params: { jobId: scope.jobId },
      }
    }
    case 'search': {
      // The search runs anew for each view. Finding nothing gives `[]`, a view that matches no
      // row, rather than null.
      const found = await searchMailPids(scope.criteria)
      return {
        conditions: ['m.pid IN (SELECT value FROM json_each(@found))'],
        params: { found: JSON.stringify(found) },
      }
    }
    default:
      return null
  }
}

function shownConditions(filterTab: string, { excludeReactions }: BulkScopeGrouping): string[] {
  // A reaction alone does not make a row appear, but it is still collected with a conversation
  // that does. A null `is_reaction` counts as no reaction.
  return [...tabCondition(filterTab), ...(excludeReactions ? ['ifnull(m.is_reaction, 0) = 0'] : [])]
}

function groupedParams(view: View, { mode, senderEmails }: BulkScopeGrouping): object {
  // Any statement that contains `groupKeySql` needs these parameters besides those of the view.
  return { ...view.params, ...groupKeySqlParams(mode, senderEmails) }
}

function fromWhere({ conditions }: View, more: string[], join = ''): string {
  // The account join is chosen from the view's own conditions; those in `more` have no say in it.
  return `FROM mails m ${join} ${virtualAccountJoin(conditions)} WHERE ${allOf([...conditions, ...more])}`
}

function allOf(conditions: string[]): string {
  // The parentheses keep an OR inside its condition: `a OR b` and `c` become `(a OR b) AND (c)`.
  // An empty list gives `1`, which is true both after WHERE and as a selected column such as
  // `is_in_tab`.
  return conditions.map(condition => `(${condition})`).join(' AND ') || '1'
}
