import assert from 'node:assert/strict'
import type { ChildProcess } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, describe, test } from 'node:test'
import { setTimeout as delay } from 'node:timers/promises'
import type { ImapFlow } from 'imapflow'
import { askProcess } from '#test/processes/commands.ts'
import type { DraftCommands } from '#test/processes/draftWorldProcess.ts'
import { log, randomOf, seedsToRun, starterOf } from '#test/randomRun.ts'
import { type Dovecot, startDovecot } from '#test/servers/dovecot.ts'
import { type LineProxy, startLineProxy } from '#test/servers/lineProxy.ts'
import { connectOtherProgram } from '#test/servers/otherProgram.ts'
import { startSmtpServer } from '#test/servers/smtp.ts'

// Two computers and another mail program write, continue, discard and send the drafts of one account, while lines
// are cut and the app is quit and killed.

const SEEDS = seedsToRun('3,14,107,6233')
const STEPS = 25
/** From this seed on drafts are also filed in other folders, as any mail. */
const FIRST_WITH_FILING = 2_000
/** From this seed on the other program has the habits of several: another Message-ID, the old copy first, or only marked. */
const FIRST_WITH_HABITS = 3_000
/** From this seed on the user has two accounts, changes the sender, and takes back what waits in the outbox. */
const FIRST_WITH_SECOND_THOUGHTS = 4_000
const FILED_IN = { trash: 'Trash', archive: 'Archive' } as const
const IMAP_COMMANDS = [/ APPEND /, / UID STORE /, /EXPUNGE/, / UID FETCH /, / UID SEARCH /, / SELECT /]
const SMTP_COMMANDS = [/^MAIL/, /^RCPT/, /^DATA/]
const END_OF_MAIL = /^\.\s*$/
/** The server takes the mail for Bob alone. */
const REFUSE_CAROL = [/^RCPT TO:<carol/, { edit: () => 'NONE' }, 1] as const
const startComputer = await starterOf('draftWorldProcess')

const usersOf = (seed: number) =>
  (seed < FIRST_WITH_SECOND_THOUGHTS ? ['user'] : ['user', 'other']).map(
    name => `${name}${seed}@example.test`,
  )
const users = Object.fromEntries(SEEDS.flatMap(usersOf).map(user => [user, 'secret']))
const servers = await Promise.all(
  [false, true].map(withoutExtensions => startDovecot({ users, withoutExtensions })),
)
const smtp = await startSmtpServer({ users, withoutTls: true })
after(() => Promise.all([...servers, smtp].map(server => server.stop())))

type Answer<Name extends keyof DraftCommands> = Awaited<ReturnType<DraftCommands[Name]>>

/** One of the user's computers. It starts with its first command, and again with the first after its end. */
class Computer {
  readonly #name: string
  readonly #folder = mkdtempSync(join(tmpdir(), 'pendravell-'))
  readonly imap: LineProxy
  readonly smtp: LineProxy
  readonly #users: string[]
  #process: ChildProcess | undefined
  /** In the order of the users. */
  accountIds: number[] = []
  /** The drafts that are open in compose windows, with what these show. */
  windows = new Map<number, string>()

  constructor(name: string, users: string[], imap: LineProxy, smtpLine: LineProxy) {
    this.#name = name
    this.#users = users
    this.imap = imap
    this.smtp = smtpLine
  }

  async setUp(): Promise<void> {
    for (const user of this.#users) {
      const id = (await this.run('addAccount', this.imap.port, this.smtp.port, user))!
      this.accountIds.push(id)
      await this.run('sync', id)
    }
  }

  /** Undefined when the app ended meanwhile. */
  async run<Name extends keyof DraftCommands>(
    name: Name,
    ...args: Parameters<DraftCommands[Name]>
  ): Promise<Answer<Name> | undefined> {
    this.#process ??= startComputer(this.#folder)
    const child = this.#process
    const message = await askProcess(child, name, args)
    if (name !== 'drafts') log(this.#name, name, JSON.stringify(args), '→', JSON.stringify(message?.answer))
    if (!message) {
      assert.ok(
        child.killed || name === 'quit' || this.#process !== child,
        `The app ended by itself in ${name}`,
      )
      if (this.#process === child) this.#process = undefined
      this.windows.clear()
    }
    return message?.answer as Answer<Name> | undefined
  }

  async insist<Name extends 'drafts' | 'waiting'>(name: Name): Promise<Answer<Name>> {
    return ((await this.run<'drafts' | 'waiting'>(name)) as Answer<Name>) ?? (await this.insist(name))
  }

  kill(): void {
    log(this.#name, 'is killed')
    this.#process?.kill('SIGKILL')
    this.#process = undefined
    this.windows.clear()
  }

  quit(): Promise<unknown> {
    const ended = this.run('quit')
    this.#process = undefined
    return ended
  }

  async remove(): Promise<void> {
    this.#process?.kill('SIGKILL')
    rmSync(this.#folder, { recursive: true, force: true, maxRetries: 5 })
    await Promise.all([this.imap.stop(), this.smtp.stop()])
  }
}

/** Another mail program, which continues a draft under the Message-ID that it has. */
async function asOther<T>(
  server: Dovecot,
  user: string,
  path: string,
  work: (client: ImapFlow) => Promise<T>,
) {
  const client = await connectOtherProgram(server.port, user)
  await client.mailboxOpen(path)
  return work(client).finally(() => client.close())
}

const mailsOf = (server: Dovecot, user: string, path: string) =>
  asOther(server, user, path, async client => {
    const mails = await client.fetchAll({ deleted: false }, { envelope: true, source: true }, { uid: true })
    // One that is deleted in this moment comes without.
    return mails.flatMap(({ uid, envelope, source }) =>
      envelope && source
        ? { user, uid, subject: envelope.subject!, messageId: envelope.messageId!, file: fileIn(source) }
        : [],
    )
  })

/** What the attached file says. */
function fileIn(source: Buffer): string | undefined {
  const [, encoded] = /file\.txt[\s\S]*?\r\n\r\n(\S+)/.exec(source.toString()) ?? []
  return encoded && Buffer.from(encoded, 'base64').toString()
}

async function runSeed(seed: number, computers: Computer[], server: Dovecot): Promise<void> {
  const { below, pick } = randomOf(seed)
  const own = usersOf(seed)
  const hasSecondThoughts = seed >= FIRST_WITH_SECOND_THOUGHTS
  const mailsIn = async (path: string) =>
    (await Promise.all(own.map(user => mailsOf(server, user, path)))).flat()
  const senderAt = (computer: Computer) =>
    own.length > 1 ? pick(computer.accountIds) : computer.accountIds[0]!
  /** What the user has written and neither replaced, discarded nor sent since. */
  const live = new Set<string>()
  /** What was filed while it was the newest text: it lies there, unless another computer still had it in Drafts and went on. */
  const filed = new Set<string>()
  /** By text, how often the user sent it, and how often it may arrive. */
  const sent = new Map<string, { least: number; most: number }>()
  /**
   * A cut upload may have landed, and its copy be continued elsewhere before the writer's computer knows. That
   * computer cannot tell whether its text ever got there, and keeps it. Nor does one that continues a copy know that
   * the writer has put another one in its place since.
   */
  const mayStay = new Set<string>()
  /** By text, the file that it came with. Another program sends none along. */
  const fileOf = new Map<string, string | undefined>()
  /** What no server may get. */
  const kept = new Set<string>()
  let texts = 0

  /** After a command without an answer: what the device holds decides whether it was carried out. */
  const isThere = async (computer: Computer, text: string) =>
    (await computer.insist('drafts')).some(draft => draft.subject === text)

  /** Before a computer replaces the text that one of its drafts shows. */
  async function noteOtherCopies(by: Computer, text: string): Promise<void> {
    const here = (await by.insist('drafts')).filter(draft => draft.subject === text)
    const copies = (await mailsIn('Drafts')).filter(mail => mail.subject === text)
    if (here.some(({ uid, isOwed }) => !isOwed && copies.some(copy => copy.uid !== uid))) mayStay.add(text)
  }

  async function settle(text: string, by?: Computer): Promise<void> {
    live.delete(text)
    filed.delete(text)
    for (const computer of computers) {
      const drafts = computer === by ? [] : await computer.insist('drafts')
      if (drafts.some(draft => draft.subject === text && draft.isOwed)) mayStay.add(text)
    }
  }

  async function save(computer: Computer, pid: number | null, shown: string | null, isOpen: boolean) {
    const text = `t${++texts}`
    if (shown) await noteOtherCopies(computer, shown)
    const sender = senderAt(computer)
    const isUrgent = below(3) > 0
    const staysOpen = below(2) === 0
    const isProtected = hasSecondThoughts && below(8) === 0
    const saved = await computer.run('save', sender, pid, text, isOpen, isUrgent, staysOpen, isProtected)
    fileOf.set(text, shown ? fileOf.get(shown) : text)
    if (saved === null || (saved === undefined && !(await isThere(computer, text)))) return
    if (shown) await settle(shown, computer)
    live.add(text)
    if ((await computer.insist('drafts')).some(draft => draft.subject === text && draft.isKept))
      kept.add(text)
    if (pid) computer.windows.delete(pid)
    if (saved && staysOpen) computer.windows.set(saved, text)
  }

  const steps: Record<string, (computer: Computer) => unknown> = {
    write: computer => save(computer, null, null, false),
    /** In a window that is open since an earlier save. */
    async typeOn(computer) {
      const [window] = computer.windows
      if (window) await save(computer, ...window, true)
    },
    async continue(computer) {
      const drafts = (await computer.insist('drafts')).filter(({ pid }) => !computer.windows.has(pid))
      if (drafts.length > 0) {
        const { pid, subject } = pick(drafts)
        await save(computer, pid, subject, false)
      }
    },
    async discard(computer) {
      const drafts = (await computer.insist('drafts')).filter(({ pid }) => !computer.windows.has(pid))
      if (drafts.length === 0) return
      const { pid, subject } = pick(drafts)
      await noteOtherCopies(computer, subject)
      const isGone = await computer.run('discard', pid)
      if (isGone !== undefined || !(await isThere(computer, subject))) await settle(subject, computer)
    },
    async send(computer) {
      const drafts = (await computer.insist('drafts')).filter(({ pid }) => !computer.windows.has(pid))
      const waiting = (await computer.insist('waiting')).outbox.map(mail => mail.subject)
      const draft = pick(drafts.filter(({ subject }) => !waiting.includes(subject)))
      if (!draft) return
      const { pid, subject } = draft
      await noteOtherCopies(computer, subject)
      const sender = senderAt(computer)
      const from = own[computer.accountIds.indexOf(sender)]!
      const sending = computer.run('send', sender, from, pid, subject, below(2) * 2, hasSecondThoughts)
      const end = below(4)
      if (end < 2) await delay(below(60))
      if (end === 0) await computer.quit()
      if (end === 1) computer.kill()
      const outcome = await sending
      const count = sent.get(subject) ?? { least: 0, most: 0 }
      sent.set(subject, count)
      if (outcome && !outcome.ok) return
      count.most++
      if (outcome) {
        count.least++
        await settle(subject, computer)
      } else if (
        !(await isThere(computer, subject)) ||
        (await computer.insist('waiting')).outbox.some(mail => mail.subject === subject)
      ) {
        count.least++
        await settle(subject, computer)
      }
      // Written again right before, it may be a text that another device had replaced.
      else if (hasSecondThoughts && !live.has(subject)) mayStay.add(subject)
    },
    /** Another mail program replaces a draft. */
    async other() {
      const draft = pick(await mailsIn('Drafts'))
      if (!draft) return
      const text = `o${++texts}`
      const [hasOwnId, deletesFirst, onlyMarks] =
        seed < FIRST_WITH_HABITS ? [] : [below(2) === 0, below(2) === 0, below(3) === 0]
      log('another program continues', draft.subject, 'as', text, { hasOwnId, deletesFirst, onlyMarks })
      const messageId = hasOwnId ? `<${text}@phone.example>` : draft.messageId
      const message = `Message-ID: ${messageId}\r\nSubject: ${text}\r\nFrom: ${draft.user}\r\nTo: bob@example.org\r\n\r\n${text}\r\n`
      await asOther(server, draft.user, 'Drafts', async client => {
        const remove = () =>
          onlyMarks
            ? client.messageFlagsAdd(String(draft.uid), ['\\Deleted'], { uid: true })
            : client.messageDelete(String(draft.uid), { uid: true })
        if (deletesFirst) await remove()
        await client.append('Drafts', message, ['\\Draft', '\\Seen'])
        if (!deletesFirst) await remove()
      })
      await settle(draft.subject)
      live.add(text)
    },
    /** After a cut line it goes on beside the next steps. */
    sync: computer => Promise.race([computer.run('sync', senderAt(computer)), delay(500)]),
    network: computer => computer.run('setOnline', below(2) === 0),
    catchUp: computer => computer.run('catchUp', computer.accountIds),
    quit: computer => computer.quit(),
    wait: () => delay(below(200)),
  }
  if (seed >= FIRST_WITH_FILING)
    steps.file = async computer => {
      const drafts = (await computer.insist('drafts')).filter(({ isKept }) => !isKept)
      const draft = pick(drafts.filter(({ pid }) => !computer.windows.has(pid)))
      if (!draft) return
      const { pid, subject } = draft
      const role = pick(['trash', 'archive'] as const)
      await computer.run('file', pid, role)
      // After a kill the server may have moved it, or the queue have the move, while the row still stands in its folder.
      const { queue } = await computer.insist('waiting')
      const isQueued = JSON.stringify(queue).includes(`"mailPids":[${pid}]`)
      const isMoved = (await mailsIn(FILED_IN[role])).some(mail => mail.subject === subject)
      if (!isQueued && !isMoved && (await isThere(computer, subject))) return
      const wasLive = live.has(subject)
      await settle(subject, computer)
      if (wasLive) filed.add(subject)
    }
  if (hasSecondThoughts)
    steps.takeBack = async computer => {
      const mail = pick((await computer.insist('waiting')).outbox.filter(one => !one.hasPartlyLeft))
      if (!mail) return
      const { id, subject } = mail
      const pid = await computer.run('takeBack', id)
      const isWaiting = (await computer.insist('waiting')).outbox.some(one => one.id === id)
      if (pid === null || isWaiting || !(await isThere(computer, subject))) return
      const count = sent.get(subject)!
      count.least--
      count.most--
      live.add(subject)
      if (pid) await save(computer, pid, subject, true)
    }
  const names = [
    ...Object.keys(steps),
    'write',
    'write',
    'typeOn',
    'typeOn',
    'continue',
    'continue',
    'continue',
    'sync',
    'sync',
  ]

  for (const computer of computers) {
    await computer.setUp()
    await steps.write!(computer)
  }
  for (let step = 0; step < STEPS; step++) {
    const computer = pick(computers)
    const [name, fault] = [pick(names), below(8)]
    const isForSmtp = name === 'send' && below(2) === 0
    const line = isForSmtp ? computer.smtp : computer.imap
    const smtpCommands = hasSecondThoughts ? [...SMTP_COMMANDS, END_OF_MAIL] : SMTP_COMMANDS
    const command = pick(isForSmtp ? smtpCommands : IMAP_COMMANDS)
    const kill = (text: string) => {
      computer.kill()
      // Spoils the end, so that the server never has the mail: had it taken it, the app could not know, and would send it twice.
      return END_OF_MAIL.test(text) ? 'cut off' : text
    }
    const action = ([{ cut: 'before' }, { cut: isForSmtp ? 'before' : 'after' }, { edit: kill }] as const)[
      fault
    ]
    if (action) line.onCommand(command, action, 1)
    if (hasSecondThoughts && below(5) === 0) computer.smtp.onCommand(...REFUSE_CAROL)
    log(`step ${step}:`, name, 'live:', [...live].join(), action ? [command, action] : '')
    await steps[name]!(computer)
    if (below(2) === 0)
      for (const { imap, smtp: smtpLine } of computers) {
        imap.clear()
        smtpLine.clear()
      }
  }

  for (const { imap, smtp: smtpLine } of computers) {
    imap.clear()
    smtpLine.clear()
  }
  const isSettled = async () => {
    const waiting = await Promise.all(computers.map(computer => computer.insist('waiting')))
    return waiting.every(
      ({ queue, outbox, sentCopies, owed }) => queue.length + outbox.length + sentCopies.length + owed === 0,
    )
  }
  // What one computer does in a round, the other learns in the next.
  for (let round = 0, calm = 0; calm < 3; round++, calm = (await isSettled()) ? calm + 1 : 0) {
    assert.ok(
      round < 10,
      `Something waits for ever: ${JSON.stringify(await Promise.all(computers.map(one => one.insist('waiting'))))}`,
    )
    for (const computer of computers) await computer.run('catchUp', computer.accountIds)
  }

  const arrivedAt = (name: string) =>
    smtp.received
      .filter(mail => own.includes(mail.user) && mail.to.includes(`${name}@example.org`))
      .map(mail => /^Subject: (.*)/m.exec(String(mail.raw))![1]!)
      .sort()
  const arrived = arrivedAt('bob')
  assert.deepEqual(arrivedAt('carol'), arrived, 'What two recipients got')
  for (const [text, { least, most }] of sent) {
    const count = arrived.filter(subject => subject === text).length
    assert.ok(count >= least, `${text} was never sent`)
    assert.ok(count <= most, `${text} was sent ${count} times`)
  }
  const withFiles = [...(await mailsIn('Sent')), ...(await mailsIn('Drafts'))]
  assert.deepEqual(
    withFiles.map(({ subject, file }) => [subject, file]),
    withFiles.map(({ subject }) => [subject, fileOf.get(subject)]),
    'Files',
  )
  const inSent = (await mailsIn('Sent')).map(mail => mail.subject)
  assert.deepEqual(inSent.sort(), arrived, 'Sent')
  const inFolders = (await Promise.all(Object.values(FILED_IN).map(path => mailsIn(path)))).flat()
  for (const text of filed)
    assert.equal(
      inFolders.filter(mail => mail.subject === text).length,
      1,
      `Copies of ${text}, which was filed`,
    )
  const certain = (subjects: Iterable<string>) => [...subjects].filter(text => !mayStay.has(text)).sort()
  const onServer = (await mailsIn('Drafts')).map(mail => mail.subject)
  assert.deepEqual(certain(onServer), certain(live.difference(kept)), 'Drafts on the server')
  const keptAt = (await Promise.all(computers.map(computer => computer.insist('drafts'))))
    .flat()
    .flatMap(({ isKept, subject }) => (isKept ? subject : []))
  assert.deepEqual(certain(keptAt), certain(live.intersection(kept)), 'Drafts that no server has')
  for (const computer of computers) {
    const rows = await computer.insist('drafts')
    const uploaded = rows.filter(({ isKept }) => !isKept).map(({ subject }) => subject)
    assert.deepEqual(uploaded.sort(), onServer.sort(), 'Drafts on a computer')
    assert.deepEqual(
      rows.filter(row => row.text !== row.subject),
      [],
      'Texts on a computer',
    )
    for (const { pid, subject } of rows)
      for (const file of (await computer.run('filesOf', pid))!)
        assert.equal(file, fileOf.get(subject), 'Files on a computer')
  }
}

describe('a random run loses, doubles and sends no draft twice', { concurrency: 2 }, () => {
  for (const seed of SEEDS) {
    test(`seed ${seed}`, async t => {
      const server = servers[seed % 2]!
      const computers: Computer[] = []
      t.after(() => Promise.all(computers.map(computer => computer.remove())))
      for (const name of ['A', 'B'])
        computers.push(
          new Computer(
            name,
            usersOf(seed),
            await startLineProxy(server.port),
            await startLineProxy(smtp.port),
          ),
        )
      await runSeed(seed, computers, server)
    })
  }
})
