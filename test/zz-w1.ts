/*
 * Opens one window on a page served from memory and logs what happens to it, each line with the
 * milliseconds since the start. It then reads the page's text, saves a picture of it and quits.
 */
import { app } from '#platform/app.ts'
import { channels } from '#platform/channels.ts'
import { session } from '#platform/session.ts'
import { windows } from '#platform/windows.ts'
const t0 = performance.now(); const log = (...a: unknown[]) => console.log(Math.round(performance.now() - t0), ...a)
// PROFILE has to be set in the environment; the exclamation mark checks nothing at run time.
app.setPath('userData', process.env.PROFILE!)
session.serve('https://app.test', async url => {
  if (url.pathname === '/') return { type: 'text/html', body: `<!doctype html><title>Hallo</title><body><h1>Hello</h1><script type=module src=/m.js></script>` }
  // The appended text shows up in the innerText read below, and the console line comes back
  // through console-message.
  if (url.pathname === '/m.js') return { type: 'text/javascript', body: `document.body.append('module ran'); window.ran = true; console.log('page', Object.keys(window).filter(k => /API/.test(k)).join())` }
  return null
})
app.startBrowser({ background: '#123456' })
await app.whenReady(); log('ready')
const w = windows.create({ width: 700, height: 500, title: 'T', backgroundColor: '#171717', page: { bridge: 'app', bridgeArguments: ['--zv-app-base=https://app.test/'] } })
// Listeners are attached before loadURL, so events during loading are logged too.
w.on('ready-to-show', () => log('ready-to-show'))
for (const e of ['show', 'hide', 'focus', 'blur', 'resize', 'move', 'minimize', 'maximize', 'unmaximize', 'restore', 'closed'] as const) w.on(e, () => log(e, JSON.stringify(w.getBounds())))
w.page.on('console-message', t => log('console', t)); w.page.on('bridge-failed', t => log('bridge failed', t))
w.page.on('did-fail-load', t => log('failed', t)); w.page.on('did-navigate', t => log('navigated', t))
await w.loadURL('https://app.test/'); log('loaded')
channels.handle('x', () => 1)
log(await w.page.evaluate('document.body.innerText'))
const { writeFileSync } = await import('node:fs')
writeFileSync('/tmp/sa/1.png', await w.page.capture())
log(w.getBounds(), w.isFocused())
// Leaves half a second for late window events to be logged before quitting.
await new Promise(r => setTimeout(r, 500))
app.quit()
