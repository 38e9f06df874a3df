import assert from 'node:assert/strict'
import { mock } from 'node:test'
import { setTimeout as delay } from 'node:timers/promises'
import type { ImapFlow } from 'imapflow'
import type { EventName, Events } from '#bridge/channels.ts'
import { provideAccountsToConnections } from '#main/accounts/accountConnections.ts'
import { createOrUpdate as saveCredentials } from '#main/accounts/saveCredentials.ts'
import { provideSyncCycle, syncWhenFree } from '#main/connections/AccountSyncSoon.ts'
import { BackoffManager } from '#main/connections/BackoffManager.ts'
import { cleanupAllImapConnections, startImapPool } from '#main/connections/useImapflow.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { normalizeFlagList } from '#main/foundation/flags/flagLists.ts'
import { formatMailboxId } from '#main/foundation/mailboxIds.ts'
import { bodyStateOf } from '#main/foundation/mails/MailBodyPlaceholders.ts'
import {
  startImapLiveSyncForAccounts,
  stopAccountMonitor,
  stopAllImapLiveSync,
} from '#main/live/monitors/ImapLiveSync.ts'
import { liveInboxClient } from '#main/live/monitors/runningMonitors.ts'
import { createOrUpdate as saveAccount } from '#main/localCopy/accounts/MailAccountDAO.ts'
import { shutdownPool } from '#main/mime/parser/nativeParserPool.ts'
import { runSyncCycle } from '#main/sync/cycle/syncCycle.ts'
import type { SyncAsk } from '#main/sync/cycle/syncOptions.ts'
import { drainSyncAndHydrationForShutdown } from '#main/sync/shutdownDrain.ts'
import { shutdownThreadBuilder } from '#main/threads/build/threadBuilderPool.ts'
import { windows } from '#platform/windows.ts'
import { openTestDatabase, type TestDatabase } from './database.ts'
import { type Dovecot, startDovecot } from './servers/dovecot.ts'
import { startGmail } from './servers/gmail.ts'
import { type LineProxy, startLineProxy } from './servers/lineProxy.ts'
import { connectOtherProgram } from './servers/otherProgram.ts'

/**
 * Real accounts in the real database, synced with a real server by the app's own code:
 *
 *     const world = await startMailWorld()
 *     after(world.close)
 *     const account = await world.addAccount()
 *     await account.append('INBOX', testMail({ subject: 'Hello' }))
 *     await account.sync()
 *     account.rows('INBOX')
 *
 * One world for a test file, and an account of its own for each test.
 */

const PASSWORD = 'secret'
const USERS = Array.from({ length: 80 }, (_, index) => `user${index + 1}@example.test`)

export interface StoredMail {
  pid: number
  uid: number
  uid_validity: number
  message_id: string
  subject: string
  flags: Set<string>
  mail_body: string
  thread_id: string | null
}

export interface AccountOptions {
  /** On a server without MOVE, UIDPLUS and CONDSTORE. */
  withoutExtensions?: boolean
  /** On a server of the test's own, such as the stand-in for Gmail. */
  own?: { port: number; user: string; password: string; provider?: string }
}

export type TestAccount = Awaited<ReturnType<typeof createAccount>>

export interface MailWorld {
  database: TestDatabase
  /** The Dovecot that the accounts with these options are on. */
  server(options?: AccountOptions): Promise<Dovecot>
  /** With INBOX, Sent, Drafts, Trash, Junk and Archive on the server; not synced yet. */
  addAccount(options?: AccountOptions): Promise<TestAccount>
  /** The payloads that the windows have been sent on a channel. */
  sent<C extends EventName>(channel: C): Parameters<Events[C]>[0][]
  close(): Promise<void>
}

/** An account on the stand-in for Gmail. Its first sync leaves the archived mail to a second one. */
export async function addGmailAccount(
  world: MailWorld,
  gmail: Awaited<ReturnType<typeof startGmail>>,
): Promise<TestAccount> {
  const account = await world.addAccount({ own: gmail.login })
  await account.sync()
  await account.sync()
  return account
}

/** With an account on the stand-in for Gmail, where a mail lies in the folder of each of its labels. */
export async function startGmailWorld() {
  const world = await startMailWorld()
  const gmail = await startGmail({ labelFolders: true })
  const close = async () => {
    await world.close()
    await gmail.stop()
  }
  return { world, gmail, account: await addGmailAccount(world, gmail), close }
}

export async function startMailWorld({ encrypted = false } = {}): Promise<MailWorld> {
  const database = openTestDatabase({ encrypted })
  provideAccountsToConnections()
  provideSyncCycle(runSyncCycle)
  startImapPool()
  const events: [string, unknown][] = []
  const page = { id: 1, isDestroyed: () => false, send: (...event: [string, unknown]) => events.push(event) }
  mock.method(windows, 'all', () => [{ isDestroyed: () => false, page }])

  const servers = new Map<boolean, Promise<Dovecot>>()
  const accounts: TestAccount[] = []
  const users = [...USERS]
  const server = ({ withoutExtensions = false }: AccountOptions = {}) => {
    const passwords = Object.fromEntries(USERS.map(user => [user, PASSWORD]))
    if (!servers.has(withoutExtensions)) {
      servers.set(withoutExtensions, startDovecot({ users: passwords, quota: '10G', withoutExtensions }))
    }
    return servers.get(withoutExtensions)!
  }
  return {
    database,
    server,
    async addAccount(options = {}) {
      const login = options.own ?? {
        port: (await server(options)).port,
        user: users.shift()!,
        password: PASSWORD,
      }
      const account = await createAccount(login, await startLineProxy(login.port))
      accounts.push(account)
      return account
    },
    sent: channel => events.filter(([name]) => name === channel).map(([, payload]) => payload as never),
    async close() {
      await stopMailWork()
      await Promise.all(accounts.map(account => account.close()))
      await Promise.all([...servers.values()].map(async started => (await started).stop()))
      await database.close()
    },
  }
}

/** Ends for good what keeps the process alive and what still writes. */
export async function stopMailWork(): Promise<void> {
  await drainSyncAndHydrationForShutdown()
  await stopAllImapLiveSync()
  await Promise.all([cleanupAllImapConnections(), shutdownPool(), shutdownThreadBuilder()])
}

/** Saves an account with its credentials, as the set-up does; returns its id. */
export function saveImapAccount({
  port,
  user,
  password,
  provider = 'imap',
}: NonNullable<AccountOptions['own']>): number {
  const { id } = saveAccount({ name: user, email_address: user })
  saveCredentials({
    mail_account_id: id,
    email_address: user,
    provider,
    incoming_server: '127.0.0.1',
    incoming_port: port,
    incoming_secure: false,
    incoming_starttls: false,
    incoming_username: user,
    incoming_password: password,
  })
  return id
}

async function createAccount(login: NonNullable<AccountOptions['own']>, proxy: LineProxy) {
  const id = saveImapAccount({ ...login, port: proxy.port })
  // Once one account is live, a saved one would follow by itself.
  await stopAccountMonitor(id)
  let client: ImapFlow | undefined
  const mailboxId = (path: string) => formatMailboxId(path, id)

  /** Another mail program, past the proxy; with `path`, that folder is freshly selected. */
  async function other(path?: string): Promise<ImapFlow> {
    if (!client?.usable) client = await connectOtherProgram(login.port, login.user, login.password)
    if (path) await client.mailboxOpen(path)
    return client
  }

  return {
    id,
    user: login.user,
    /** All that the app says to this account's server passes it. */
    proxy,
    mailboxId,
    other,
    /** Puts a mail on the server; returns its UID. */
    async append(
      path: string,
      message: string | Buffer,
      flags: string[] = [],
      receivedAt?: Date,
    ): Promise<number> {
      const appended = await (await other()).append(path, message, flags, receivedAt)
      return appended ? Number(appended.uid) : 0
    },
    /** With a fresh folder list, and whatever failed before; true when it synced. */
    sync(ask: SyncAsk = { forceFreshList: true }): Promise<boolean> {
      BackoffManager.clearBackoff(id)
      return syncWhenFree([id], ask, { immediate: true })
    },
    /** Starts the live sync and waits until it idles. */
    async goLive(): Promise<void> {
      startImapLiveSyncForAccounts([id])
      await until(() => liveInboxClient(id)?.idling)
    },
    /** The stored mails of a folder, by UID. */
    rows(path: string): StoredMail[] {
      return db
        .prepare<[string], StoredMail>(`
          SELECT pid, uid, uid_validity, message_id, subject, flags, mail_body, thread_id
          FROM mails WHERE mailbox_id = ? ORDER BY uid, pid`)
        .all(mailboxId(path))
    },
    /** The server's mails of a folder, by UID; the flags as the server spells them. */
    async onServer(path: string): Promise<{ uid: number; subject: string; flags: Set<string> }[]> {
      const imap = await other(path)
      if (!imap.mailbox || imap.mailbox.exists === 0) return []
      const messages = await imap.fetchAll('1:*', { uid: true, envelope: true, flags: true })
      return messages.map(({ uid, envelope, flags }) => ({
        uid,
        subject: envelope?.subject ?? '',
        flags: flags!,
      }))
    },
    async close(): Promise<void> {
      client?.close()
      await proxy.stop()
    },
  }
}

let mailNumber = 0

/** A plain mail with a Message-ID of its own. A header set to null is left out. */
export function testMail({
  subject = `Mail ${mailNumber + 1}`,
  body = `The text of ${subject}.`,
  headers = {},
}: {
  subject?: string
  body?: string
  headers?: Record<string, string | null>
} = {}): string {
  mailNumber++
  const all = {
    From: 'Bob <bob@example.org>',
    To: 'alice@example.test',
    Subject: subject,
    Date: new Date(Date.UTC(2026, 0, 1) + mailNumber * 60_000).toUTCString(),
    'Message-ID': `<mail${mailNumber}@example.org>`,
    ...headers,
  }
  const lines = Object.entries(all).flatMap(([name, value]) => (value === null ? [] : `${name}: ${value}`))
  return `${lines.join('\r\n')}\r\n\r\n${body}\r\n`
}

/** What a server sends back for a mail that it could not deliver. */
export function failureReport(subject: string): string {
  return testMail({
    subject,
    headers: { 'Content-Type': 'multipart/report; report-type=delivery-status; boundary=b' },
    body: '--b\r\n\r\nUser unknown\r\n--b--',
  })
}

/** Returns the first truthy result; throws when there is none in time. */
export async function until<T>(look: () => T | Promise<T>, limitMs = 90_000): Promise<NonNullable<T>> {
  const deadline = performance.now() + limitMs
  for (;;) {
    const result = await look()
    if (result) return result
    if (performance.now() > deadline) throw new Error(`Waited in vain for ${look}`)
    await delay(10)
  }
}

/** Waits for the bodies, then compares UIDs, subjects and flags with the server's. */
export async function assertSameAsServer(account: TestAccount, path: string): Promise<void> {
  await until(() => account.rows(path).every(row => bodyStateOf(row.mail_body) !== 'pending'))
  const shape = ({ uid, subject, flags }: { uid: number; subject: string; flags: Set<string> }) =>
    [uid, subject, ...normalizeFlagList(flags).sort()].join(' ')
  assert.deepEqual(account.rows(path).map(shape), (await account.onServer(path)).map(shape))
}
