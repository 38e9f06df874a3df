import assert from 'node:assert/strict'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { setTimeout as delay } from 'node:timers/promises'
import { showing, startDesktopApp } from '#test/desktopApp.ts'
import { mailFrom, textPart } from '#test/mail/cryptoMail.ts'
import { eventually } from '#test/pages/hands.ts'

const LURE = 'https://bank.example@evil.example/login'
const PIXEL =
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg=='
const BODY = `<p><a href="${LURE}" target="_blank">www.bank.com</a></p>
<p><a href="file:///etc/passwd">File</a> <a href="//bill.example/">Bill</a>
<a href="WWW.post.example">Parcel</a> <a href="https://shop.example/">Shop</a>
<a href="mailto:help@evil.example?body=It is safe">Write</a></p>
<img src="data:image/png;base64,${PIXEL}" width="60" height="60" usemap="#map">
<map name="map"><area shape="default" href="${LURE}"></map>`

// In place of the system's opener.
const programs = mkdtempSync(join(tmpdir(), 'pendravell-opener-'))
const log = join(programs, 'opened')
writeFileSync(log, '')
writeFileSync(join(programs, 'xdg-open'), `#!/bin/sh\necho "$1" >> '${log}'\n`, { mode: 0o755 })

const { main, click, choose, openMail, shows, xdotool, close } = await startDesktopApp({
  mails: [
    mailFrom('help@evil.example', textPart(BODY, 'text/html'), 'Locked'),
    mailFrom('help@shop.example', textPart('https://shop.example/confirm', 'text/plain'), 'Confirm'),
  ],
  env: { PATH: `${programs}:${process.env.PATH}` },
})
after(async () => {
  await close()
  rmSync(programs, { recursive: true })
})

const inMail = (selector: string) =>
  `document.querySelector('iframe')?.contentDocument?.querySelector('${selector}')`
const link = (text: string) => `[...${inMail('body')}.querySelectorAll('a')].find(a => a.text === '${text}')`

test('every way to open a link asks first, and only web addresses reach the system', async () => {
  await shows('Locked')
  await click(showing('[role=option]', 'Locked'))
  await shows('This email may be a fraud.')
  // The second click of a double click falls where the mouse still rests, and a button may have come there.
  await click(inMail('a'))
  await shows('Open this link to evil.example?')
  await main.evaluate(`document.querySelector('dialog .danger')
    .dispatchEvent(new MouseEvent('click', { detail: 1, bubbles: true, cancelable: true }))`)
  await main.click('button', 'Cancel')
  await shows('Open this link', false)
  assert.equal(readFileSync(log, 'utf8'), '')
  const ways = [
    () => click(inMail('a')),
    () => click(inMail('a'), { button: 2 }),
    () => click(inMail('img')),
    async () => {
      await main.evaluate(`${inMail('a')}.focus()`)
      xdotool('key', 'Return')
    },
    async () => {
      await click(inMail('a'), { button: 3 })
      await choose(['Open link'])
    },
  ]
  for (const way of ways) {
    await way()
    await shows('Open this link to evil.example?')
    await main.click('button', way === ways.at(-1) ? 'Open anyway' : 'Cancel')
    await shows('Open this link', false)
  }
  await click(link('Write'))
  await shows('Open this link to mailto:help@evil.example?')
  await main.click('button', 'Cancel')
  await shows('Open this link', false)
  await click(link('File'))
  for (const text of ['Bill', 'Parcel', 'Shop']) {
    await click(link(text))
    await main.click('button', 'Open anyway')
    await shows('Open this link', false)
  }
  await eventually(() => readFileSync(log, 'utf8').includes('shop'), 'the honest link opened')
  assert.equal(
    readFileSync(log, 'utf8'),
    `${LURE}\nhttps://bill.example/\nhttps://www.post.example/\nhttps://shop.example/\n`,
  )
})

test('a double click opens a link once', async () => {
  writeFileSync(log, '')
  await openMail('Confirm')
  await click(inMail('a'), { count: 2 })
  await eventually(() => readFileSync(log, 'utf8') !== '', 'the link opened')
  // A second page would come as soon.
  await delay(500)
  assert.equal(readFileSync(log, 'utf8'), 'https://shop.example/confirm\n')
})
