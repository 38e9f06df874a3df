import { spawn } from 'node:child_process'
import { connect, Socket } from 'node:net'
import { launchedBy, TAP_BROWSER, TAP_SOCKET, TAP_SWITCHES, TEST_CALLS_FROM } from './tapProtocol.ts'

/**
 * Stands in for the browser that the app starts: it starts the real one and passes on what
 * the two say to each other through their pipe. The test hears the browser's events too, and
 * its own commands go in between. Whoever of the three ends takes the others with it.
 */
const test = connect(process.env[TAP_SOCKET]!)
const app = { input: new Socket({ fd: 3 }), output: new Socket({ fd: 4 }) }
const switches = process.env[TAP_SWITCHES]?.split(' ') ?? []
const browser = spawn(process.env[TAP_BROWSER]!, [...switches, ...process.argv.slice(2)], {
  stdio: ['ignore', 'inherit', 'inherit', 'pipe', 'pipe'],
})
const [toBrowser, fromBrowser] = [browser.stdio[3] as Socket, browser.stdio[4] as Socket]

test.write(`${JSON.stringify(launchedBy(process.ppid, browser.pid!))}\0`)
eachMessage(app.input, message => toBrowser.write(message))
eachMessage(test, message => {
  const { id, ...call } = JSON.parse(message.subarray(0, -1).toString())
  toBrowser.write(`${JSON.stringify({ id: id + TEST_CALLS_FROM, ...call })}\0`)
})
eachMessage(fromBrowser, message => {
  const [answer, id] = /^\{"id":(\d+)/.exec(message.toString('latin1', 0, 30)) ?? []
  if (answer && Number(id) >= TEST_CALLS_FROM) {
    test.write(`{"id":${Number(id) - TEST_CALLS_FROM}`)
    test.write(message.subarray(answer.length))
  } else {
    app.output.write(message)
    if (!answer) test.write(message)
  }
})

for (const stream of [test, app.input, app.output, toBrowser, fromBrowser]) stream.on('error', () => {})
app.input.on('close', () => toBrowser.destroy())
test.on('close', () => browser.kill('SIGKILL'))
browser.on('exit', (code, signal) => {
  if (signal) process.kill(process.pid, signal)
  else process.exit(code ?? 1)
})

/** Each with the zero byte that ends it. */
function eachMessage(stream: Socket, take: (message: Buffer) => void): void {
  let partial: Buffer[] = []
  stream.on('data', (chunk: Buffer) => {
    let start = 0
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
      take(Buffer.concat([...partial, chunk.subarray(start, end + 1)]))
      partial = []
      start = end + 1
    }
    if (start < chunk.length) partial.push(chunk.subarray(start))
  })
}
