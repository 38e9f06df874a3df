import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { build as bundleScript } from 'esbuild'
import type { EventName, Events, MessageName, RequestName, Requests } from '#bridge/channels.ts'
import { readPageFile } from '#main/app/pageServer.ts'
import { APP_ORIGIN } from '#main/runtime/rendererUrl.ts'
import type { BrowserConnection } from '#platform/browser/connection.ts'
import { findBrowser } from '#platform/browser/findBrowser.ts'
import { launch } from '#platform/browser/launch.ts'
import { decode, encode } from '#platform/browser/wire.ts'
import type { ServedFile } from '#platform/types.ts'
import { buildTestPages } from './buildTestPages.ts'
import { createHands } from './hands.ts'

/** What stands in for the main process: an answer for each request that the page makes. */
export type Answers = {
  [C in RequestName]?: (
    ...args: Parameters<Requests[C]>
  ) => ReturnType<Requests[C]> | Promise<ReturnType<Requests[C]>>
}

export interface PageOptions {
  /** "settings/accounts"; the main window's page when left out. */
  route?: string
  /** Another document than the app's. */
  file?: string
  answers?: Answers
  /** What the settings store holds below `appSettings`; the page's own writes go into it. */
  settings?: Record<string, unknown>
  /** What an earlier start left in the page's boot cache. */
  bootCache?: string
  width?: number
  height?: number
  dark?: boolean
  platform?: NodeJS.Platform
  /** Answers with the boot script's frame, before the app itself has shown anything. */
  firstFrame?: boolean
}

/** At the address of the others, so that a window begins in the process that they share. */
const EMPTY_PAGE = `${APP_ORIGIN}/empty`
const EMPTY_FILE = { body: '<link rel="icon" href="data:,">', type: 'text/html' }

const EVERY_REQUEST = { patterns: [{ urlPattern: '*' }] }

/** Somebody who has used the app before, in English, and it is not locked. */
const PASSED_ENTRANCE: Answers = {
  'eula:get-state': () => ({ needed: false, updated: false }),
  'setup:check-needed': () => false,
  'security:master-password-status': () => ({
    success: true,
    enabled: false,
    locked: false,
    retryAfterMs: 0,
    databaseEncrypted: true,
  }),
  'security:get-sandbox-state': () => ({ sandboxed: true, reason: null, noticeDue: false }),
  'security:get-new-key-notice': () => false,
  'app:get-locale': () => 'en-US',
  'backup:take-restore-report': () => null,
  'unfinished-file-import': () => null,
  'import-export:take-request': () => null,
  'migration:get-pending-fda-resume': () => null,
  'migration:get-unfinished': () => null,
  'imap-migrate:session': () => null,
  'app:get-build-offers': () => ({ google: true, microsoft: true, zoom: true, updates: true }),
  'security:is-secure-storage-available': () => ({ available: true }),
}

/**
 * The app's pages as they are shipped, in headless Chromium, without the main process.
 * One call serves a whole test file; `close` ends the browser.
 */
export async function openPages() {
  const program = findBrowser()
  if (!program) throw new Error('The tests of the pages need a Chromium-family browser')
  const folder = await mkdtemp(join(tmpdir(), 'pendravell-pages-'))
  const [bridge, files] = await Promise.all([bundleBridge(), buildTestPages()])
  const browser = launch({
    program,
    profile: join(folder, 'profile'),
    switches: [
      '--headless=new',
      '--hide-scrollbars',
      '--force-color-profile=srgb',
      // A stand-in for a graphics card costs a process and time for each page.
      '--disable-gpu',
      '--disable-software-rasterizer',
      // The next page finds its scripts compiled, which they are once they are whole, and needs no process that was
      // started ahead.
      '--process-per-site',
      '--disable-features=SpareRendererForSitePerProcess,ScriptStreaming',
    ],
    startPage: 'data:text/html,',
  })
  process.once('exit', () => browser.process.kill('SIGKILL'))
  await servePages(browser.connection, files)
  const openWindow = await windowOpener(browser.connection)
  await keepProcess(browser.connection, await openWindow())

  return {
    open: async (options: PageOptions = {}) =>
      openPage(browser.connection, await openWindow(), files, bridge, options),
    async close(): Promise<void> {
      browser.process.kill()
      await browser.ended
      await rm(folder, { recursive: true, force: true, maxRetries: 5 })
    },
  }
}

/** After the page that asks has let the request pass; a frame in a process of its own asks here alone. */
async function servePages(browser: BrowserConnection, files: string): Promise<void> {
  browser.on('Fetch.requestPaused', async ({ requestId, request }, session) => {
    if (session) return
    const file = await findFile(files, request.url)
    if (!file) return browser.tell('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
    const headers = { 'Content-Type': file.type, ...file.headers }
    browser.tell('Fetch.fulfillRequest', {
      requestId,
      responseCode: 200,
      responseHeaders: Object.entries(headers).map(([name, value]) => ({ name, value })),
      body: Buffer.from(file.body).toString('base64'),
    })
  })
  await browser.call('Fetch.enable', EVERY_REQUEST)
}

interface PageWindow {
  targetId: string
  sessionId: string
}

/**
 * Opens windows as the app does, from the one that the browser began with. They have no tabs and no address field,
 * which take longer to draw than a page.
 */
async function windowOpener(browser: BrowserConnection): Promise<() => Promise<PageWindow>> {
  let next = Promise.withResolvers<PageWindow>()
  browser.on('Target.attachedToTarget', ({ sessionId, targetInfo: { type, targetId } }) => {
    if (type === 'page') next.resolve({ targetId, sessionId })
  })
  await browser.call('Target.setAutoAttach', {
    autoAttach: true,
    waitForDebuggerOnStart: false,
    flatten: true,
    filter: [{ type: 'page' }],
  })
  const { sessionId } = await next.promise
  let last: Promise<unknown> = Promise.resolve()
  // One after the other, since the browser doesn't tell whose window opened.
  return () => {
    const opened = last.then(async () => {
      next = Promise.withResolvers()
      const expression = `void open('${EMPTY_PAGE}', '', 'popup,noopener')`
      await browser.call('Runtime.evaluate', { expression, userGesture: true }, sessionId)
      return next.promise
    })
    last = opened
    return opened
  }
}

/** The process that the pages share would end with each that is closed; this one stays, and does nothing. */
async function keepProcess(browser: BrowserConnection, { sessionId }: PageWindow): Promise<void> {
  await browser.call('Emulation.setScriptExecutionDisabled', { value: true }, sessionId)
  await browser.call('Page.navigate', { url: `${APP_ORIGIN}/index.html` }, sessionId)
}

async function findFile(files: string, address: string): Promise<ServedFile | null> {
  if (address === EMPTY_PAGE) return EMPTY_FILE
  const url = new URL(address)
  return url.origin === APP_ORIGIN ? readPageFile(files, url) : null
}

/** A page that the test has closed takes no more answers. */
function ignoreClosed(): void {}

async function bundleBridge(): Promise<string> {
  const { outputFiles } = await bundleScript({
    entryPoints: [join(import.meta.dirname, 'bridge.ts')],
    bundle: true,
    format: 'iife',
    write: false,
  })
  return outputFiles[0]!.text
}

export type TestPage = Awaited<ReturnType<typeof openPage>>

async function openPage(
  browser: BrowserConnection,
  { targetId, sessionId }: PageWindow,
  files: string,
  bridge: string,
  options: PageOptions,
) {
  const { width = 1100, height = 760, dark = false, route, file = 'index.html' } = options
  const store: Record<string, unknown> = { appSettings: options.settings ?? {} }
  const answers: Answers = { ...storeAnswers(), ...PASSED_ENTRANCE, ...options.answers }
  /** Every request and message of the page, in order. */
  const calls: [channel: RequestName | MessageName, ...args: unknown[]][] = []
  /** What went wrong in the page: exceptions, errors on its console, requests without an answer. */
  const errors: string[] = []

  const call = <T>(method: string, params: object = {}) => browser.call<T>(method, params, sessionId)
  const hands = createHands(call, errors)
  const own =
    <P>(listener: (params: P) => void) =>
    (params: P, session?: string) => {
      if (session === sessionId) listener(params)
    }
  /** The sessions of the frames that have processes of their own. */
  const frames = new Set<string>()

  browser.on(
    'Fetch.requestPaused',
    own(async ({ requestId, request }) => {
      if (await findFile(files, request.url))
        return browser.tell('Fetch.continueRequest', { requestId }, sessionId)
      errors.push(`Not served: ${request.url}`)
      browser.tell('Fetch.failRequest', { requestId, errorReason: 'Aborted' }, sessionId)
    }),
  )
  browser.on(
    'Target.attachedToTarget',
    own(({ sessionId }) => {
      frames.add(sessionId)
      browser.tell('Runtime.enable', {}, sessionId)
    }),
  )
  browser.on('Target.detachedFromTarget', ({ sessionId }) => frames.delete(sessionId))
  browser.on('Runtime.exceptionThrown', ({ exceptionDetails: { exception, text } }, session = '') => {
    if (session === sessionId || frames.has(session)) errors.push(exception?.description ?? text)
  })
  browser.on(
    'Runtime.consoleAPICalled',
    own(({ type, args }) => {
      if (type === 'error' || type === 'warning')
        errors.push(args.map(a => a.value ?? a.description).join(' '))
    }),
  )
  browser.on(
    'Runtime.bindingCalled',
    own(({ payload }) => {
      answer(...(decode(payload) as [number, RequestName, unknown[]])).catch(ignoreClosed)
    }),
  )

  await Promise.all([
    call('Page.enable'),
    call('Runtime.enable'),
    call('Fetch.enable', EVERY_REQUEST),
    call('Runtime.addBinding', { name: 'testPost' }),
    call('Page.addScriptToEvaluateOnNewDocument', {
      source: `testPlatform = '${options.platform ?? 'linux'}';${bridge}`,
    }),
    options.bootCache !== undefined &&
      call('Page.addScriptToEvaluateOnNewDocument', {
        source: `localStorage.setItem('qx.boot', ${JSON.stringify(options.bootCache)})`,
      }),
    call('Emulation.setFocusEmulationEnabled', { enabled: true }),
    call('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: false,
      flatten: true,
      filter: [{ type: 'iframe' }],
    }),
    resize(width, height),
    look({ dark }),
  ])
  await call('Page.navigate', { url: `${APP_ORIGIN}/${file}${route ? `#/${route}` : ''}` })
  const skeleton = `document.querySelector('#app > #qx-boot-skeleton')`
  await hands.until(
    options.firstFrame
      ? `document.readyState === 'complete' && ${skeleton}`
      : `!${skeleton} && document.getElementById('app')?.childElementCount > 0`,
  )

  function storeAnswers(): Answers {
    return {
      'store-get': key => key.split('.').reduce<unknown>((node, name) => (node as never)?.[name], store),
      'store-set'(key, value) {
        const names = key.split('.')
        const last = names.pop()!
        let parent = store
        for (const name of names) {
          parent[name] ??= {}
          parent = parent[name] as Record<string, unknown>
        }
        parent[last] = value
        push('app-settings-updated', store.appSettings as Record<string, unknown>).catch(ignoreClosed)
        return true
      },
    }
  }

  async function answer(id: number, channel: RequestName, args: unknown[]): Promise<void> {
    calls.push([channel, ...args])
    if (id === 0) return
    let reply: unknown[]
    try {
      const handler = answers[channel] as ((...args: unknown[]) => unknown) | undefined
      if (!handler) errors.push(`No answer for ${channel}`)
      reply = ['answer', id, await handler?.(...args)]
    } catch (error) {
      reply = ['failure', id, (error as Error).message]
    }
    await receive(reply)
  }

  async function receive(message: unknown[]): Promise<void> {
    // In `replMode` as in the app, so that the page does not keep the text.
    await hands.evaluate(`testReceive(${JSON.stringify(encode(message))})`, { replMode: true })
  }

  async function push<C extends EventName>(channel: C, ...payload: Parameters<Events[C]>): Promise<void> {
    await receive(['event', channel, payload])
  }

  async function resize(width: number, height: number): Promise<void> {
    await call('Emulation.setDeviceMetricsOverride', { width, height, deviceScaleFactor: 1, mobile: false })
  }

  async function look({ dark }: { dark: boolean }): Promise<void> {
    await call('Emulation.setEmulatedMedia', {
      features: [
        { name: 'prefers-color-scheme', value: dark ? 'dark' : 'light' },
        { name: 'prefers-reduced-motion', value: 'reduce' },
      ],
    })
  }

  return {
    calls,
    answers,
    ...hands,
    push,
    resize,
    look,

    /** As when the computer is opened there. */
    async travelTo(timezoneId: string): Promise<void> {
      await call('Emulation.setTimezoneOverride', { timezoneId })
    },

    /** What an expression comes to in each frame that has a process of its own. */
    async inFrames<T>(expression: string): Promise<T[]> {
      const params = { expression, returnByValue: true, awaitPromise: true }
      const values = [...frames].map(frame =>
        browser
          .call<{ result: { value: T } }>('Runtime.evaluate', params, frame)
          .then(({ result }) => [result.value])
          // It may be gone by now.
          .catch(() => []),
      )
      return (await Promise.all(values)).flat()
    },

    /** The page may have done so itself. */
    async close(): Promise<void> {
      await browser.call('Target.closeTarget', { targetId }).catch(ignoreClosed)
    },
  }
}
