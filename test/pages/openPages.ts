import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { createRequire } from 'node:module'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import type { AxeResults } from 'axe-core'
import { build as bundleScript } from 'esbuild'
import { build } from 'vite'
import type { EventName, Events, MessageName, RequestName, Requests } from '#bridge/channels.ts'
import { readPageFile } from '#main/app/pageServer.ts'
import { APP_ORIGIN } from '#main/app/rendererUrl.ts'
import type { BrowserConnection } from '#platform/browser/connection.ts'
import { findBrowser } from '#platform/browser/findBrowser.ts'
import { launch } from '#platform/browser/launch.ts'
import { decode, encode } from '#platform/browser/wire.ts'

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
  width?: number
  height?: number
  dark?: boolean
}

const root = join(import.meta.dirname, '../..')
const WAIT_MS = 5_000

/**
 * The app's pages as they are shipped, in headless Chromium, without the main process.
 * One call serves a whole test file; `close` ends the browser.
 */
export async function openPages() {
  const program = findBrowser()
  if (!program) throw new Error('The tests of the pages need a Chromium-family browser')
  const folder = await mkdtemp(join(tmpdir(), 'pendravell-pages-'))
  const [bridge] = await Promise.all([bundleBridge(), buildPages(join(folder, 'pages'))])
  const browser = launch({
    program,
    profile: join(folder, 'profile'),
    switches: ['--headless=new', '--hide-scrollbars', '--force-color-profile=srgb'],
    startPage: 'data:text/html,',
  })
  process.once('exit', () => browser.process.kill('SIGKILL'))

  return {
    open: (options: PageOptions = {}) => openPage(browser.connection, join(folder, 'pages'), bridge, options),
    async close(): Promise<void> {
      browser.process.kill()
      await browser.ended
      await rm(folder, { recursive: true, force: true, maxRetries: 5 })
    },
  }
}

async function buildPages(outDir: string): Promise<void> {
  await build({
    configFile: join(root, 'src/pages/vite.config.ts'),
    mode: 'test',
    logLevel: 'warn',
    build: { outDir, minify: false },
  })
}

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

async function openPage(browser: BrowserConnection, files: string, bridge: string, options: PageOptions) {
  const { width = 1100, height = 760, dark = false, route, file = 'index.html' } = options
  const store: Record<string, unknown> = { appSettings: options.settings ?? {} }
  const answers: Answers = { ...storeAnswers(), ...options.answers }
  /** Every request and message of the page, in order. */
  const calls: [channel: RequestName | MessageName, ...args: unknown[]][] = []
  /** What went wrong in the page: exceptions, errors on its console, requests without an answer. */
  const errors: string[] = []

  const { targetId } = await browser.call<{ targetId: string }>('Target.createTarget', { url: 'about:blank' })
  const { sessionId } = await browser.call<{ sessionId: string }>('Target.attachToTarget', {
    targetId,
    flatten: true,
  })
  const call = <T>(method: string, params: object = {}) => browser.call<T>(method, params, sessionId)
  const own =
    <P>(listener: (params: P) => void) =>
    (params: P, session?: string) => {
      if (session === sessionId) listener(params)
    }

  browser.on(
    'Fetch.requestPaused',
    own(async ({ requestId, request }) => {
      const url = new URL(request.url)
      const file = url.origin === APP_ORIGIN ? await readPageFile(files, url) : null
      if (!file) errors.push(`Not served: ${request.url}`)
      browser.tell(
        file ? 'Fetch.fulfillRequest' : 'Fetch.failRequest',
        file
          ? {
              requestId,
              responseCode: 200,
              responseHeaders: Object.entries({ 'Content-Type': file.type, ...file.headers }).map(
                ([name, value]) => ({
                  name,
                  value,
                }),
              ),
              body: Buffer.from(file.body).toString('base64'),
            }
          : { requestId, errorReason: 'Aborted' },
        sessionId,
      )
    }),
  )
  browser.on(
    'Runtime.exceptionThrown',
    own(({ exceptionDetails: { exception, text } }) => errors.push(exception?.description ?? text)),
  )
  browser.on(
    'Runtime.consoleAPICalled',
    own(({ type, args }) => {
      if (type === 'error' || type === 'warning')
        errors.push(args.map(a => a.value ?? a.description).join(' '))
    }),
  )
  browser.on(
    'Runtime.bindingCalled',
    own(({ payload }) => void answer(...(decode(payload) as [number, RequestName, unknown[]]))),
  )

  await Promise.all([
    call('Page.enable'),
    call('Runtime.enable'),
    call('Fetch.enable', { patterns: [{ urlPattern: '*' }] }),
    call('Runtime.addBinding', { name: 'testPost' }),
    call('Page.addScriptToEvaluateOnNewDocument', { source: bridge }),
    call('Emulation.setFocusEmulationEnabled', { enabled: true }),
    resize(width, height),
    look({ dark }),
  ])
  await call('Page.navigate', { url: `${APP_ORIGIN}/${file}${route ? `#/${route}` : ''}` })
  await until(`document.getElementById('app')?.firstElementChild?.id !== 'qx-boot-skeleton' &&
    document.getElementById('app')?.childElementCount > 0`)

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
        void push('app-settings-updated', store.appSettings as Record<string, unknown>)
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
    await evaluate(`testReceive(${JSON.stringify(encode(message))})`)
  }

  async function push<C extends EventName>(channel: C, ...payload: Parameters<Events[C]>): Promise<void> {
    await receive(['event', channel, payload])
  }

  async function evaluate<T>(expression: string): Promise<T> {
    const { result, exceptionDetails } = await call<{
      result: { value: T }
      exceptionDetails?: { exception?: { description?: string }; text: string }
    }>('Runtime.evaluate', { expression, returnByValue: true, awaitPromise: true, userGesture: true })
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
    return result.value
  }

  /** Waits until the expression is true in the page. */
  async function until(expression: string): Promise<void> {
    const end = Date.now() + WAIT_MS
    while (!(await evaluate<boolean>(`Boolean(${expression})`))) {
      if (Date.now() > end) throw new Error(`Not true in the page: ${expression}\n${errors.join('\n')}`)
      await delay(20)
    }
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

  /** The element with this role and accessible name, as somebody with a screen reader finds it. */
  async function find(role: string, name: string): Promise<{ x: number; y: number }> {
    const end = Date.now() + WAIT_MS
    for (;;) {
      const { root } = await call<{ root: { backendNodeId: number } }>('DOM.getDocument', { depth: 0 })
      const { nodes } = await call<{ nodes: { backendDOMNodeId: number; ignored: boolean }[] }>(
        'Accessibility.queryAXTree',
        { backendNodeId: root.backendNodeId, role, accessibleName: name },
      )
      const found = nodes.find(node => !node.ignored)
      if (found) {
        const backendNodeId = found.backendDOMNodeId
        await call('DOM.scrollIntoViewIfNeeded', { backendNodeId })
        const { model } = await call<{ model: { border: number[] } }>('DOM.getBoxModel', { backendNodeId })
        const [left = 0, top = 0, , , right = 0, bottom = 0] = model.border
        return { x: (left + right) / 2, y: (top + bottom) / 2 }
      }
      if (Date.now() > end) throw new Error(`No ${role} named "${name}" in the page\n${errors.join('\n')}`)
      await delay(20)
    }
  }

  return {
    calls,
    errors,
    answers,
    evaluate,
    until,
    push,
    resize,
    look,

    async click(role: string, name: string): Promise<void> {
      const at = { ...(await find(role, name)), button: 'left', clickCount: 1 }
      await call('Input.dispatchMouseEvent', { ...at, type: 'mousePressed' })
      await call('Input.dispatchMouseEvent', { ...at, type: 'mouseReleased' })
    },

    /** True once an element with this role and name is there; fails when none comes. */
    async sees(role: string, name: string): Promise<boolean> {
      return Boolean(await find(role, name))
    },

    /** Types into whatever has the focus. */
    async type(text: string): Promise<void> {
      await call('Input.insertText', { text })
    },

    /** A key by the name that `KeyboardEvent.key` gives it, such as "Tab" or "Shift+Tab". */
    async press(keys: string): Promise<void> {
      const [key = '', ...modifiers] = keys.split('+').reverse()
      const params = {
        key: key === 'Space' ? ' ' : key,
        code: key,
        windowsVirtualKeyCode: VIRTUAL_KEYS[key] ?? key.toUpperCase().charCodeAt(0),
        modifiers: modifiers.reduce(
          (sum, name) => sum + ({ Alt: 1, Control: 2, Meta: 4, Shift: 8 }[name] ?? 0),
          0,
        ),
        text:
          { Enter: '\r', Space: ' ' }[key] ?? (key.length === 1 && modifiers.length === 0 ? key : undefined),
      }
      await call('Input.dispatchKeyEvent', { ...params, type: params.text ? 'keyDown' : 'rawKeyDown' })
      await call('Input.dispatchKeyEvent', { ...params, type: 'keyUp' })
    },

    async screenshot(file: string): Promise<void> {
      const { data } = await call<{ data: string }>('Page.captureScreenshot', { format: 'png' })
      await writeFile(file, data, 'base64')
    },

    /** What the accessibility checker finds wrong, a line each. */
    async accessibilityFaults(): Promise<string[]> {
      await evaluate(await axeSource())
      const { violations } = await evaluate<AxeResults>(
        `axe.run({ resultTypes: ['violations'] }).then(({ violations }) => ({ violations }))`,
      )
      return violations.flatMap(({ id, nodes }) =>
        nodes.map(({ target, failureSummary }) => `${id}: ${target.join(' ')}\n  ${failureSummary}`),
      )
    },

    async close(): Promise<void> {
      await browser.call('Target.closeTarget', { targetId })
    },
  }
}

const VIRTUAL_KEYS: Record<string, number> = {
  Enter: 13,
  Escape: 27,
  Space: 32,
  Tab: 9,
  Backspace: 8,
  Delete: 46,
  End: 35,
  Home: 36,
  ArrowLeft: 37,
  ArrowUp: 38,
  ArrowRight: 39,
  ArrowDown: 40,
  F6: 117,
}

async function axeSource(): Promise<string> {
  return readFile(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8')
}
