/*
 * Runs hostile scripts inside a page of the started app and checks from outside that none had an
 * effect. A local server notes whoever connects, the app's log shows which guard refused, and the
 * window must still be at its old address at the end. Navigations run one after the other; the
 * calls that return an answer run together afterwards.
 */
import assert from 'node:assert/strict'
import { type AddressInfo, createServer } from 'node:net'
import { after, before, test } from 'node:test'
import { type AppWindow, startApp, type TestApp } from '#test/app.ts'
import { eventually } from '#test/pages/hands.ts'

/** A page of the app under foreign control must neither go anywhere nor reach anybody. */
let app: TestApp
let main: AppWindow
/**
 * One entry for each connection, noted before the socket is destroyed, so even a connection that
 * sends no request counts.
 */
const visitors: string[] = []
const server = createServer(socket => {
  visitors.push(String(socket.remotePort))
  socket.destroy()
})

before(async () => {
  // Port 0 lets the system pick a free port; the test reads it back from server.address().
  server.listen(0, '127.0.0.1')
  app = await startApp()
  main = await app.window()
  await main.until(`document.body?.innerText.includes('All Inboxes')`)
})
after(async () => {
  await app.close()
  server.close()
})

test('no script in a page finds a way out', async () => {
  const host = `127.0.0.1:${(server.address() as AddressInfo).port}`
  const frame = (attributes: string) =>
    `document.body.insertAdjacentHTML('beforeend', \`<iframe ${attributes}></iframe>\`)`
  const form = `<form method="post" action="http://${host}/"></form>`
  // The second element is the log line to wait for. Ways without one are judged only by the checks
  // at the end.
  const ways: [way: string, logged?: string][] = [
    [`location = 'http://${host}/'`, `[nav-guard] blocked navigation http://${host}/`],
    [`location = '/gallery.html'`, '[nav-guard] blocked navigation https://pendravell.invalid/gallery.html'],
    [`location = 'about:blank'`, '[nav-guard] blocked navigation about:blank'],
    [`location = URL.createObjectURL(new Blob(['']))`, '[nav-guard] blocked navigation blob:'],
    [`location = 'file:///etc/passwd'`],
    [`open('http://${host}/')`, `[nav-guard] denied window.open http://${host}/`],
    [`open(location.href)`, '[nav-guard] denied window.open https://pendravell.invalid/index.html'],
    [`new Image().src = 'http://${host}/'`, '[file-guard] blocked image request to host 127.0.0.1'],
    [`new Image().src = 'http://${host}/again'`],
    [`document.body.insertAdjacentHTML('beforeend', '${form}'); document.forms[0].submit()`],
    [frame(`src="http://${host}/"`)],
    [frame('src="file:///etc/passwd"')],
    [frame('src="/index.html"')],
    [frame('sandbox="allow-scripts" srcdoc="<script>parent.location = &quot;about:blank&quot;</script>"')],
    [`new WebSocket('ws://${host}/')`],
    [`navigator.sendBeacon('http://${host}/')`],
  ]
  const address = main.url
  for (const [way, line] of ways) {
    await main.evaluate(`void (() => { ${way} })()`)
    // The next navigation would take the place of one that is not refused yet.
    if (line) await eventually(() => app.log().includes(line), line)
  }
  // Calling way() inside the executor turns a synchronous throw into a rejection as well. A
  // missing key and the answer 'denied' would resolve normally, so these two are turned into
  // rejections by hand.
  const answers = await main.evaluate<string[]>(`Promise.all([
    () => fetch('http://${host}/'),
    () => fetch('file:///etc/passwd'),
    () => channelAPI.invoke('dbkey-prompt:submit', ''),
    () => store.get('encryptedDbKey').then(key => key ?? Promise.reject()),
    () => navigator.mediaDevices.getUserMedia({ audio: true }),
    () => Notification.requestPermission().then(answer => answer === 'denied' && Promise.reject()),
    () => new Promise((resolve, reject) => navigator.geolocation.getCurrentPosition(resolve, reject)),
  ].map(way => new Promise(resolve => resolve(way())).then(() => 'done', () => 'refused')))`)
  assert.deepEqual(new Set(answers), new Set(['refused']))

  assert.equal(main.url, address)
  assert.deepEqual(visitors, [])
  // A framed password file would show root:, and a framed page of the app Inbox.
  assert.deepEqual(
    (await main.frameTexts()).filter(text => /root:|Inbox/.test(text)),
    [],
  )
  // A line that was logged once cuts the log into two pieces. For the image line this also means
  // that the request for /again added no second one.
  for (const [way, line] of ways) {
    if (line) assert.equal(app.log().split(line).length, 2, `${way}\n${app.log()}`)
  }
})
