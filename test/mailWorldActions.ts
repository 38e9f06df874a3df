import assert from 'node:assert/strict'
import type { TestContext } from 'node:test'
import type { ActionRequests, PageHistory } from '#main/actions/channels.ts'
import { actionsSubsystem } from '#main/actions/subsystem.ts'
import { networkMonitor } from '#main/connections/NetworkMonitor.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import type { Row } from '#main/foundation/rowShaping.ts'
import { pidsOf, uidsOf } from '#main/localCopy/mails/mailPlaces.ts'
import type { AccountOptions, MailWorld, TestAccount } from '#test/syncedAccount.ts'
import { testMail } from '#test/syncedAccount.ts'

/** Asks as a page would that is not among the world's windows, so that those hear the announcements. */
export function ask<C extends keyof ActionRequests>(
  channel: C,
  ...args: Parameters<ActionRequests[C]>
): Promise<ReturnType<ActionRequests[C]>> {
  const handler = actionsSubsystem.requests[channel] as (event: unknown, ...args: unknown[]) => never
  return Promise.resolve(handler({ page: { id: 2 } }, ...args))
}

/** A synced account with mails of these subjects in its INBOX. */
export async function accountWithMails(
  world: MailWorld,
  subjects: string,
  options?: AccountOptions,
): Promise<TestAccount> {
  const account = await world.addAccount(options)
  for (const subject of subjects.split(' ').filter(Boolean))
    await account.append('INBOX', testMail({ subject }))
  await account.sync()
  return account
}

/** What the move channels take first: pids, uids and Message-IDs; with the account and the paths. */
export function selection(account: TestAccount, path: string, subjects?: string) {
  const rows = account.rows(path).filter(row => !subjects || subjects.split(' ').includes(row.subject))
  return [pidsOf(rows), uidsOf(rows), rows.map(row => row.message_id), account.id, rows.map(() => path)] as [
    number[],
    number[],
    string[],
    number,
    string[],
  ]
}

export function moveTo(
  [pids, uids, ids, accountId, paths]: ReturnType<typeof selection>,
  toAccountId: number,
  toPath: string,
  history?: PageHistory,
) {
  return ask(
    'move-messages-to-mailbox',
    pids,
    uids,
    ids,
    pids.map(() => accountId),
    paths,
    toAccountId,
    toPath,
    history,
  )
}

export function subjectsOf(mails: readonly { subject: string }[]): string {
  return mails
    .map(mail => mail.subject)
    .sort()
    .join(' ')
}

/** The folder holds these mails here and on the server, each under the same uid on both sides. */
export async function assertFolder(account: TestAccount, path: string, subjects: string): Promise<void> {
  const there = (await account.onServer(path)).filter(mail => !mail.flags.has('\\Deleted'))
  const named = (mails: { uid: number; subject: string }[]) =>
    mails.map(({ uid, subject }) => `${uid} ${subject}`)
  assert.equal(subjectsOf(there), subjects, `${path} on the server`)
  assert.deepEqual(named(account.rows(path)), named(there), `the rows of ${path}`)
}

export function queuedActions(account: TestAccount) {
  const actions = db.prepare<[number], { action_type: string; status: string; payload: Row }>(
    'SELECT action_type, status, payload FROM pending_actions WHERE mail_account_id = ? ORDER BY id',
  )
  return actions.all(account.id)
}

/** Until the returned function is called, or the test ends. */
export function goOffline(t: TestContext): () => void {
  const offline = t.mock.getter(networkMonitor, 'isOnline', () => false)
  return () => offline.mock.restore()
}
