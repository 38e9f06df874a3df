/*
 * Checks the address rules against the address the app really builds: routes differ only in the
 * fragment, a table pairs near-miss addresses with a base, and a last test covers navigation of
 * windows and frames.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { classifyNavigation, isAppRendererUrl, parseAppBase } from './AppOrigin.ts'
import { buildRendererUrl } from './rendererUrl.ts'

const app = buildRendererUrl()

test('every route has its address in the one document', () => {
  for (const route of ['settings', '/settings', '#/settings']) {
    assert.equal(buildRendererUrl(route), `${app}#/settings`)
    assert.ok(isAppRendererUrl(buildRendererUrl(route), parseAppBase(app)))
  }
})

/**
 * The rows derived from `app` rely on it containing `index.html`, `https:` and `.invalid/`. If one
 * were missing, replace would return the address unchanged, it would count as the same document,
 * and the row would fail.
 */
const sameDocument: [name: string, url: string, base: string, isSame: boolean][] = [
  ['query and fragment', `${app}?qxw=1500#/settings`, app, true],
  ['another file of the origin', app.replace('index.html', 'other.html'), app, false],
  ['another scheme', app.replace('https:', 'http:'), app, false],
  ['another port', app.replace('.invalid/', '.invalid:8443/'), app, false],
  ['a host that begins like the app', app.replace('.invalid/', '.invalid.example/'), app, false],
  ['the app as user name', 'https://pendravell.invalid@evil.example/index.html', app, false],
  ['escapes of the path', 'file:///opt/my%20app/main%5Fwindow/', 'file:///opt/my app/main_window/', true],
  ['a cut escape', 'file:///opt/%C3/a', 'file:///opt/%C3%A4/a', false],
  ['the case of a Windows drive path', 'file:///C:/App/Index.html', 'file:///c:/app/index.html', true],
  ['the case of any other path', 'file:///opt/App/index.html', 'file:///opt/app/index.html', false],
  ['no address at all', 'not an address', app, false],
  ['a base that no app has', 'data:text/html,x', 'data:text/html,x', false],
]

for (const [name, url, base, isSame] of sameDocument) {
  test(`the app's document: ${name}`, () => assert.equal(isAppRendererUrl(url, parseAppBase(base)), isSame))
}

// Frames are matched as whole strings, so even a fragment on about:blank is refused. Without a
// base a window may not even open the app's own address.
test('a window stays on the app, a frame on what the page put into it', () => {
  const base = parseAppBase(app)
  const verdicts = [
    classifyNavigation(`${app}#/settings`, true, base),
    classifyNavigation('https://example.com/', true, base),
    classifyNavigation('about:blank', true, base),
    classifyNavigation(app, true, null),
    classifyNavigation('about:srcdoc', false, base),
    classifyNavigation('about:blank', false, base),
    classifyNavigation('about:blank#x', false, base),
    classifyNavigation(app, false, base),
  ]
  // The verdicts stand in the order of the calls above: four for a window, then four for a frame.
  assert.deepEqual(verdicts, ['allow', 'deny', 'deny', 'deny', 'allow', 'allow', 'deny', 'deny'])
})
