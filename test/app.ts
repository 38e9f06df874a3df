import { once } from 'node:events'
import { chmodSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer, type Socket } from 'node:net'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { withTimeout } from '#main/foundation/withTimeout.ts'
import { EULA_VERSION } from '#main/security/EulaAcceptance.ts'
import { BrowserConnection } from '#platform/browser/connection.ts'
import { findBrowser } from '#platform/browser/findBrowser.ts'
import type { TargetInfo } from '#platform/browser/protocol.ts'
import { buildOnce } from './app/buildOnce.ts'
import { type Launch, TAP_BROWSER, TAP_SOCKET } from './app/tapProtocol.ts'
import { createHands, eventually, type Hands, PATIENCE_MS } from './pages/hands.ts'
import { startVirtualDisplay } from './servers/display.ts'
import { privateFolder, type ServerProcess, startProcess } from './servers/process.ts'
import { startSecretService } from './servers/secretService.ts'
import { startSessionBus } from './servers/sessionBus.ts'

export interface AppOptions {
  /** False for the sources as they stand, as a development build, which takes twice as long to start. */
  built?: boolean
  /** False for a desktop that has no secure storage. */
  secretService?: boolean
  /** The settings file at the first start. Left out: the agreement is accepted and the first run over. */
  settings?: Record<string, unknown>
  /** Puts files into the profile folder before the first start. */
  prepare?(profile: string): unknown
  env?: NodeJS.ProcessEnv
  args?: string[]
  /** Width and height of the display, such as "1280x720". */
  displaySize?: string
}

export interface AppWindow extends Hands {
  readonly url: string
  /** What an expression comes to in every frame inside the page, such as those that show a mail. */
  inFrames<T>(expression: string): Promise<T[]>
  frameTexts(): Promise<string[]>
  /** As if the user had closed it. */
  close(): Promise<void>
}

const ANSWER_MS = 120_000

export type TestApp = Awaited<ReturnType<typeof startApp>>

/**
 * Starts the app itself, on a desktop of its own: profile and home folder, virtual display,
 * session bus. The desktop stays until `close`, whatever becomes of the app on it, so `start`
 * brings the app back to what it left. Everything ends with the test's process.
 */
export async function startApp(options: AppOptions = {}) {
  const {
    built = true,
    secretService = true,
    settings = USED_BEFORE,
    prepare,
    args = [],
    displaySize,
  } = options
  const program = findBrowser()
  if (!program) throw new Error('The tests of the app need a Chromium-family browser')
  const [folder, bus, display] = await Promise.all([
    buildOnce(),
    secretService ? startSecretService() : startSessionBus(),
    startVirtualDisplay({ windowManager: true, size: displaySize }),
  ])
  const profile = join(bus.env.XDG_CONFIG_HOME!, 'Pendravell')
  mkdirSync(profile, { recursive: true, mode: 0o700 })
  writeFileSync(join(profile, 'config.json'), JSON.stringify(settings))
  await prepare?.(profile)

  const browsers: TappedBrowser[] = []
  const taps = createServer(socket => browsers.push(tapBrowser(socket))).listen(join(bus.folder, 'taps'))
  const tap = join(bus.folder, 'browser')
  writeFileSync(
    tap,
    `#!/bin/sh\nexec '${process.execPath}' '${import.meta.dirname}/app/browserTap.ts' "$@"\n`,
  )
  chmodSync(tap, 0o755)
  const env: NodeJS.ProcessEnv = {
    ...bus.env,
    DISPLAY: display.name,
    PENDRAVELL_BROWSER: tap,
    [TAP_SOCKET]: join(bus.folder, 'taps'),
    [TAP_BROWSER]: program,
    TEST_APP_FOLDER: folder,
    WAYLAND_DISPLAY: undefined,
    ...options.env,
  }
  const command = built
    ? // As `script/start` does.
      ['--max-semi-space-size=16', join(folder, 'dist/main.js')]
    : [
        '--import',
        join(import.meta.dirname, 'app/fromSource.ts'),
        join(import.meta.dirname, '../src/main/app/main.ts'),
      ]

  const started: ServerProcess[] = []
  const run = (more: string[]) => {
    const process_ = startProcess(process.execPath, [...command, ...more], {
      folder: privateFolder(),
      env,
      asTester: true,
    })
    started.push(process_)
    return process_
  }
  let current = run(args)

  /** Returns how the process ended: its exit code, or the signal that ended it. */
  async function ended({ child, output }: ServerProcess = current): Promise<number | NodeJS.Signals> {
    const signal = AbortSignal.timeout(PATIENCE_MS)
    if (child.exitCode === null && child.signalCode === null) {
      await once(child, 'exit', { signal }).catch(() => {
        throw new Error(`The app does not end:\n${output()}\n${log()}`)
      })
    }
    return child.signalCode ?? child.exitCode!
  }

  function log(): string {
    const file = join(profile, 'logs/main.log')
    return existsSync(file) ? readFileSync(file, 'utf8') : ''
  }

  const windows = () => browsers.flatMap(browser => browser.windows())
  const preparedWindows = () => browsers.flatMap(browser => browser.windows(true))

  /**
   * Waits for the window whose address or title contains the text, such as "#/settings";
   * without one for the main window.
   */
  async function window(part?: string): Promise<AppWindow> {
    const deadline = Date.now() + PATIENCE_MS
    for (;;) {
      for (const one of windows()) {
        const isMain = /\/index\.html(\?[^#]*)?(#\/?)?$/.test(one.url)
        if (part === undefined ? isMain : one.url.includes(part)) return one
        const title = part && (await one.evaluate<string>('document.title').catch(() => ''))
        if (title?.includes(part!)) return one
      }
      const { exitCode, signalCode } = current.child
      // An app that ended well may be restarting itself.
      if (Date.now() > deadline || exitCode || signalCode !== null) {
        const open = windows().map(({ url }) => url)
        throw new Error(
          `No window ${part ?? 'with the main page'} among ${open.join(', ') || 'none'}\n${current.output()}\n${log()}`,
        )
      }
      await delay(20)
    }
  }

  return {
    /** The app's user-data folder. */
    profile,
    /** For programs that shall live on the same desktop. */
    env,
    bus,
    window,
    /** Every window that is open now. */
    windows,
    preparedWindows,
    /** Waits for the window that is ready out of sight for its mail. */
    async preparedWindow(): Promise<AppWindow> {
      await eventually(() => preparedWindows().length > 0, 'a prepared window')
      const [window] = preparedWindows()
      await window!.until(`document.querySelector('main')`)
      return window!
    },
    log,
    pid: () => current.child.pid!,
    /** What the app has printed since its last start. */
    output: () => current.output(),
    ended: () => ended(),

    /** Starts the app again in its profile, once it has ended. */
    start(more = args): void {
      // The windows of the last run may take a moment longer to go.
      browsers.length = 0
      current = run(more)
    },

    /** Starts it a second time beside the running one, and returns how that ended. */
    startSecond: (more: string[] = []) => ended(run(more)),

    /** Sends the signal to the app alone, and returns how it ended. */
    async kill(signal: NodeJS.Signals = 'SIGTERM'): Promise<number | NodeJS.Signals> {
      current.child.kill(signal)
      return ended()
    },

    /** Ends the browser under the running app. */
    killBrowser(): void {
      for (const { launch } of browsers) if (launch) kill(launch.browser)
    },

    /** Ends everything at once, without asking, and removes the profile. */
    async close(): Promise<void> {
      taps.close()
      // The app may have restarted itself.
      for (const { launch } of browsers) if (launch) kill(launch.app)
      await Promise.all(started.map(one => one.stop()))
      await display.stop()
      await bus.stop()
    },
  }
}

const USED_BEFORE = {
  eulaAcceptance: { version: EULA_VERSION, acceptedAt: '2026-01-01T00:00:00.000Z' },
  appSettings: { hasCompletedFirstRun: true },
}

type TappedBrowser = ReturnType<typeof tapBrowser>

/** What the test sees of one browser of the app, from its start on. */
function tapBrowser(socket: Socket) {
  const connection = new BrowserConnection(socket, socket)
  const pages = new Map<string, { info: TargetInfo; window: AppWindow; hasDocument: boolean }>()
  /** The script worlds of the documents, by session and their number in it. */
  const worlds = new Map<string, { frameId: string; uniqueId: string; sessionId: string }>()
  /** Frames in processes of their own, and the pages that they belong to. */
  const owners = new Map<string, string>()
  let launch: Launch | null = null

  connection.on('Tap.launched' as never, (params: Launch) => {
    launch = params
  })
  /** Tabs whose page is known. The first one tells of prepared pages, too. */
  const tabs = new Map<string, boolean>()
  connection.on('Target.attachedToTarget', ({ sessionId, targetInfo }, parent) => {
    if (targetInfo.type === 'tab') tabs.set(sessionId, false)
    else if (parent && !tabs.has(parent)) owners.set(sessionId, owners.get(parent) ?? parent)
    else if (targetInfo.type === 'page' && !tabs.get(parent ?? '')) {
      if (parent) tabs.set(parent, true)
      pages.set(sessionId, { info: targetInfo, window: createWindow(sessionId), hasDocument: false })
    }
  })
  connection.on('Target.targetInfoChanged', ({ targetInfo }) => {
    for (const { info } of pages.values()) {
      if (info.targetId !== targetInfo.targetId || !info.subtype) continue
      info.url = targetInfo.url
      info.subtype = targetInfo.subtype
    }
  })
  connection.on('Target.detachedFromTarget', ({ sessionId }) => {
    pages.delete(sessionId)
    owners.delete(sessionId)
  })
  connection.on('Page.frameNavigated', ({ frame }, sessionId = '') => {
    const page = pages.get(sessionId)
    if (page?.info.targetId === frame.id) page.info.url = frame.url + (frame.urlFragment ?? '')
  })
  connection.on('Page.navigatedWithinDocument', ({ frameId, url }, sessionId = '') => {
    const page = pages.get(sessionId)
    if (page?.info.targetId === frameId) page.info.url = url
  })
  connection.on('Runtime.executionContextCreated', ({ context }, sessionId = '') => {
    const { frameId, isDefault } = context.auxData
    const page = pages.get(sessionId)
    if (page?.info.targetId === frameId) page.hasDocument = true
    if (isDefault)
      worlds.set(`${sessionId} ${context.id}`, { frameId, uniqueId: context.uniqueId, sessionId })
  })
  connection.on('Runtime.executionContextDestroyed', ({ executionContextId }, sessionId) => {
    worlds.delete(`${sessionId} ${executionContextId}`)
  })
  connection.on('Runtime.executionContextsCleared', (_, sessionId = '') => {
    for (const [key, world] of worlds) if (world.sessionId === sessionId) worlds.delete(key)
  })
  socket.on('close', () => {
    pages.clear()
    launch = null
  })

  function createWindow(pageSession: string): AppWindow {
    const errors: string[] = []
    const call = <T>(method: string, params?: object) =>
      withTimeout(connection.call<T>(method, params, pageSession), ANSWER_MS, () => {
        throw new Error(`No answer to ${method} ${JSON.stringify(params)?.slice(0, 200)}`)
      })
    connection.on('Runtime.exceptionThrown', ({ exceptionDetails: { exception, text } }, sessionId) => {
      if (sessionId === pageSession) errors.push(exception?.description ?? text)
    })
    async function inFrames<T>(expression: string): Promise<T[]> {
      const inside = [...worlds.values()].filter(
        ({ frameId, sessionId }) =>
          (sessionId === pageSession || owners.get(sessionId) === pageSession) &&
          frameId !== pages.get(pageSession)?.info.targetId,
      )
      const values = inside.map(({ uniqueId, sessionId }) =>
        connection
          .call<{ result: { value: T } }>(
            'Runtime.evaluate',
            { expression, uniqueContextId: uniqueId, returnByValue: true },
            sessionId,
          )
          .then(({ result }) => [result.value])
          .catch(() => []),
      )
      return (await Promise.all(values)).flat()
    }

    return {
      ...createHands(call, errors),
      get url() {
        return pages.get(pageSession)?.info.url ?? ''
      },
      inFrames,
      frameTexts: () => inFrames<string>(`document.body?.innerText ?? ''`),
      async close() {
        await call('Page.close')
      },
    }
  }

  return {
    get launch() {
      return launch
    },
    /** What is asked of a page before it has a document may never be answered. */
    windows: (isPrepared = false) =>
      [...pages.values()]
        .filter(({ hasDocument, info }) => hasDocument && (info.subtype === 'prerender') === isPrepared)
        .map(({ window }) => window),
  }
}

function kill(pid: number): void {
  try {
    process.kill(pid, 'SIGKILL')
  } catch {
    // It has ended.
  }
}
