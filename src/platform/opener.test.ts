/*
 * Checks the opener against a real `xdg-open` lookup on a session bus and display of its own. A
 * small shell script is registered as the default program for https addresses and plain text, and
 * writes the argument it gets into a file. The test reads that file to see what arrived, then
 * tries a missing file and a text that is no address.
 */
import assert from 'node:assert/strict'
import { chmodSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { eventually } from '#test/pages/hands.ts'
import { startVirtualDisplay } from '#test/servers/display.ts'
import { startSessionBus } from '#test/servers/sessionBus.ts'
import { opener } from './opener.ts'

test('addresses and files go to the programs of the user', async t => {
  const bus = await startSessionBus()
  const display = await startVirtualDisplay()
  t.after(() => display.stop().then(() => bus.stop()))
  const opened = join(bus.folder, 'opened')
  const program = join(bus.folder, 'program')
  // `printf %s` writes the argument without a line end, so the file can be compared exactly.
  writeFileSync(program, `#!/bin/sh\nprintf %s "$1" >${opened}\n`)
  chmodSync(program, 0o755)
  const applications = join(process.env.XDG_DATA_HOME!, 'applications')
  mkdirSync(applications, { recursive: true })
  mkdirSync(process.env.XDG_CONFIG_HOME!, { recursive: true })
  writeFileSync(
    join(applications, 'program.desktop'),
    `[Desktop Entry]\nType=Application\nName=Program\nExec=${program} %u\nMimeType=x-scheme-handler/https;text/plain;\n`,
  )
  writeFileSync(
    join(process.env.XDG_CONFIG_HOME!, 'mimeapps.list'),
    '[Default Applications]\nx-scheme-handler/https=program.desktop\ntext/plain=program.desktop\n',
  )

  // On a busy machine, a program starts after it counts as opened.
  const hasOpened = (target: string) =>
    eventually(
      () => existsSync(opened) && decodeURI(readFileSync(opened, 'utf8')).endsWith(target),
      `${target} in the program`,
    )
  await opener.openExternal('https://example.test/a?b=$(touch x)&c=%20"')
  await hasOpened('https://example.test/a?b=$(touch x)&c= "')
  // The space and the quote are encoded, while the `%20` already there is not encoded twice.
  assert.equal(readFileSync(opened, 'utf8'), 'https://example.test/a?b=$(touch%20x)&c=%20%22')
  const file = join(bus.folder, 'a text.txt')
  writeFileSync(file, 'text')
  assert.equal(await opener.openPath(file), '')
  await hasOpened('/a text.txt')
  const missing = () => opener.openPath(join(bus.folder, 'missing'))
  await eventually(async () => (await missing()) === 'The file does not exist', 'the reason')
  await assert.rejects(opener.openExternal('no address'))
  // A file `x` would mean that a shell had run the `$(touch x)` in the address.
  assert.equal(existsSync('x'), false)
})
