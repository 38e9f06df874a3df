/*
 * Runs a sync in a child process against a Dovecot server behind a proxy, and kills it at a random
 * moment in each round. All rounds share one profile directory, so each process starts from what
 * the killed ones left on disk. A last run without interruption must then report exactly the mails
 * that were put on the server.
 */
import assert from 'node:assert/strict'
import { fork } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { fileURLToPath } from 'node:url'
import { startDovecot } from '#test/servers/dovecot.ts'
import { startLineProxy } from '#test/servers/lineProxy.ts'
import { connectOtherProgram } from '#test/servers/otherProgram.ts'
import { testMail, until } from '#test/syncedAccount.ts'

/**
 * Keyed by mailbox id, whose part after the first two characters is the folder's path. On an empty
 * profile, the 700 exceed the 200 mails that are fetched first, which leaves a backlog of 500.
 */
const FOLDERS = { '1-INBOX': 700, '1-Sent': 60 }
const INTERRUPTIONS = 8
const ATTACHED = 'Content-Type: application/pdf; name=a.pdf\r\nContent-Disposition: attachment\r\n\r\n%PDF'

const server = await startDovecot()
const proxy = await startLineProxy(server.port)
const profile = mkdtempSync(join(tmpdir(), 'pendravell-'))
after(async () => {
  await Promise.all([proxy.stop(), server.stop()])
  rmSync(profile, { recursive: true })
})

/** As the process reports them; every fifth has an attachment. */
async function fillServer(): Promise<unknown[][]> {
  const client = await connectOtherProgram(server.port, 'alice@example.test')
  const expected: unknown[][] = []
  for (const [mailboxId, count] of Object.entries(FOLDERS)) {
    // Appending one by one to a new folder gives the UIDs 1, 2, 3 and so on, so the expected rows
    // need no answer from the server.
    for (let uid = 1; uid <= count; uid++) {
      const subject = `${mailboxId} ${uid}`
      const files = uid % 5 ? 0 : 1
      const body = `--b\r\n\r\nThe text of ${subject}\r\n--b\r\n${ATTACHED}\r\n--b--`
      const headers = { 'Content-Type': 'multipart/mixed; boundary=b' }
      await client.append(mailboxId.slice(2), testMail(files ? { subject, body, headers } : { subject }))
      expected.push([mailboxId, uid, subject, 1, 1, files])
    }
  }
  await client.logout()
  return expected
}

function startProcess() {
  const script = fileURLToPath(import.meta.resolve('#test/processes/syncingProcess.ts'))
  // The process connects through the proxy, whereas fillServer goes to the server directly. Its
  // messages still arrive, as fork adds the IPC channel to the ignored streams.
  const child = fork(script, [profile, String(proxy.port)], { stdio: 'ignore' })
  const messages: { stored?: number; synced?: boolean; mails?: unknown[][] }[] = []
  child.on('message', message => messages.push(message as never))
  return { child, messages, exited: once(child, 'exit') }
}

test('a first sync that is cut off and killed again and again ends with every mail once', async t => {
  const expected = await fillServer()
  for (let round = 0; round < INTERRUPTIONS; round++) {
    // Counted in the server's answers, so that the moment is within the sync on any machine.
    const answers = Math.floor(Math.random() * 500)
    let wasHit = false
    const hit = (line: string) => {
      wasHit = true
      // Odd rounds lose the connection before the kill, even ones are only killed.
      if (round % 2) proxy.cut()
      return line
    }
    proxy.clear()
    proxy.onAnswer(/^\* \d+ FETCH/, { edit: line => line }, answers)
    proxy.onAnswer(/^\* \d+ FETCH/, { edit: hit }, 1)
    const { child, messages, exited } = startProcess()
    // A later round may have fewer answers left than were drawn, and the process then ends without
    // a hit.
    await until(() => wasHit || child.exitCode !== null, 60_000)
    const lateMs = Math.floor(Math.random() * 250)
    setTimeout(() => child.kill('SIGKILL'), lateMs)
    await exited
    t.diagnostic(`began with ${messages[0]?.stored} mails, killed ${lateMs} ms after answer ${answers}`)
  }

  proxy.clear()
  const { messages, exited } = startProcess()
  await exited
  // The first message tells the stored count, the second the result. A mail stored twice or
  // missing changes the list and fails the comparison.
  assert.deepEqual(messages[1], { synced: true, mails: expected })
})
