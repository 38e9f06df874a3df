import { setTimeout as delay } from 'node:timers/promises'
import { Emitter } from '../emitter.ts'
import type { ShellFunctions, ShellReport } from '../page/reports.ts'
import type { Page, PagePreferences, Preventable } from '../types.ts'
import { type BrowserConnection, GoneError } from './connection.ts'
import { ContextPosts } from './contextPosts.ts'
import type { FileField } from './fileField.ts'
import type { PageScripts } from './pageScripts.ts'
import type { BrowserEvents, ExceptionDetails, FrameInfo, TargetInfo } from './protocol.ts'

/** The script world of the shell's own code, in every frame of every window. */
const SHELL_WORLD = 'pendravell-shell'
/** The script world of the bridge, in the main document only. */
const BRIDGE_WORLD = 'pendravell-bridge'

const PREPARED_WITHIN_MS = 5_000

export interface CallingFrame {
  url: string
  hasParent: boolean
}

type TargetEvents = {
  report: [report: ShellReport, frame: CallingFrame]
  /** From the bridge in the given script world. */
  post: [post: unknown, frame: CallingFrame, context: Context]
  /** A page or frame wants to go elsewhere. */
  'will-navigate': [event: Preventable, url: string, isMainFrame: boolean]
  /** The main document at this address may not be loaded; the old one stays. */
  refused: [url: string]
  /** A policy keeps the browser from showing the app's pages. */
  forbidden: []
  /** A new document has taken the place of the old one. */
  navigated: [url: string, frameId: string]
  'address-changed': []
  'started-loading': []
  loaded: []
  painted: []
  /** A page that was out of sight has got its window. */
  shown: []
  /** The document refused to be closed or left. */
  'refused-to-leave': []
  'file-field': [field: FileField]
  console: [text: string]
  'bridge-failed': [reason: string]
  crashed: []
  /** The window is closed, or its browser has ended. */
  gone: [reason: 'closed' | 'browser-ended']
}

const FORBIDDEN = 'net::ERR_BLOCKED_BY_ADMINISTRATOR'

interface Frame {
  url: string
  parentId: string | null
}

/** One script world of one document. */
export interface Context {
  uniqueId: string
  frameId: string
  world: string
  sessionId: string
  posts: ContextPosts
}

/** Empty as long as the browser knows it by itself. */
let timeZone = ''

/** Pages that come later ask for it; those that are there must be told. */
export function setTimeZoneOf(targets: readonly PageTarget[], name: string): void {
  timeZone = name
  for (const target of targets) target.takeTimeZone()
}

/** One page inside the browser, with the sessions of its frames. */
export class PageTarget extends Emitter<TargetEvents> {
  readonly connection: BrowserConnection
  readonly targetId: string
  readonly sessionId: string
  /** False for the shell's own hidden pages, and for one that waits out of sight for its window. */
  isWindow: boolean
  /** The window that a page out of sight opens from. */
  readonly opener: PageTarget | null
  /** The object that the app knows this page by; none for the shell's own pages. */
  page: Page | null = null
  /** The address that the main process is loading itself. */
  ownNavigation: string | null = null
  /** What the request gate waits for before it lets anything into the page, or into the document of one out of sight. */
  mayReceive: Promise<unknown> = Promise.resolve()
  /** Documents that the main process wrote, by their made-up addresses. */
  readonly writtenDocuments = new Map<string, string>()
  /** Set before a page is closed for good, so that it can't ask to stay. */
  isClosing = false
  /** Set once the app itself has opened the developer tools for it. */
  hasTools = false
  /** While the print dialog is open. */
  isPrinting = false
  readonly #frames = new Map<string, Frame>()
  /** Of those that have a process of their own. */
  readonly #frameSessions = new Set<string>()
  readonly #contexts = new Map<string, Context>()
  readonly #scripts: PageScripts
  #shellContext: Context | null = null
  #prepared: Promise<unknown> = Promise.resolve()
  #shellReady = Promise.withResolvers<void>()
  #bridgeContext: Context | null = null
  #isGone = false

  constructor(
    connection: BrowserConnection,
    sessionId: string,
    info: TargetInfo,
    scripts: PageScripts,
    opener: PageTarget | null = null,
  ) {
    super()
    this.connection = connection
    this.sessionId = sessionId
    this.targetId = info.targetId
    this.isWindow = info.type === 'page' && !opener
    this.opener = opener
    this.#scripts = scripts
    this.#frames.set(info.targetId, { url: info.url, parentId: null })
    const followLoading = () => this.tell('Page.setLifecycleEventsEnabled', { enabled: true })
    if (this.#beginsLate) {
      // Nobody has heard how it got its document, and before its address is known nobody could tell what has loaded.
      const tree = this.call<{ frameTree: { frame: FrameInfo } }>('Page.getFrameTree')
      tree.then(({ frameTree }) => this.#noteNavigation(frameTree.frame)).then(followLoading, () => {})
    } else followLoading()
    this.#watchSession(sessionId)
    this.takeTimeZone()
  }

  takeTimeZone(): void {
    if (timeZone) this.tell('Emulation.setTimezoneOverride', { timezoneId: timeZone })
  }

  get url(): string {
    return this.#frames.get(this.targetId)?.url ?? ''
  }

  hasFrame(frameId: string): boolean {
    return this.#frames.has(frameId)
  }

  call<T>(method: string, params: object = {}): Promise<T> {
    return this.connection.call(method, params, this.sessionId)
  }

  tell(method: string, params: object = {}): void {
    this.connection.tell(method, params, this.sessionId)
  }

  /** What must hold before the page's own document runs its first script. */
  prepare(preferences: PagePreferences, backgroundColor?: string): void {
    if (backgroundColor) this.setBackgroundColor(backgroundColor)
    if (preferences.javascript === false) {
      this.tell('Emulation.setScriptExecutionDisabled', { value: true })
    }
    if (preferences.bridge) this.#addBridge(preferences.bridge, preferences.bridgeArguments)
    this.#prepared = this.call('Page.enable')
    this.tell('Page.setInterceptFileChooserDialog', { enabled: true })
    this.#prepared.catch(() => {})
    if (this.#beginsLate) this.mayReceive = this.#prepared
  }

  setBackgroundColor(text: string): void {
    const color = parseColor(text)
    if (color) this.tell('Emulation.setDefaultBackgroundColorOverride', { color })
  }

  /** Goes to the address once all that was prepared holds: a navigation overtakes the commands before it. */
  async navigate(url: string): Promise<{ errorText?: string; loaderId?: string }> {
    await this.#prepared
    return this.call('Page.navigate', { url })
  }

  /**
   * For a page whose process is still starting: sets out at once, so that the process of the new
   * document starts meanwhile. The request gate holds that document back until the page is prepared.
   */
  async navigateAhead(url: string): Promise<void> {
    if (url.startsWith('https:')) {
      this.mayReceive = this.#prepared
      const setOut = this.call<{ errorText?: string }>('Page.navigate', { url })
      setOut.then(
        ({ errorText }) => errorText === FORBIDDEN && this.emit('forbidden'),
        () => {},
      )
      const isLate = delay(PREPARED_WITHIN_MS, true, { ref: false })
      if (!(await Promise.race([this.#prepared.then(() => false), isLate]))) return
      // A browser may keep commands from a page that is being left, and each would wait for the other.
      this.tell('Page.stopLoading')
      await this.#prepared
      this.ownNavigation = url
    }
    await this.navigate(url)
  }

  /** A page out of sight takes no commands before it has its document, whose own scripts therefore wait for them. */
  get #beginsLate(): boolean {
    return this.opener !== null
  }

  #addBridge(name: keyof PageScripts, processArguments: string[] = []): void {
    const start = { processArguments, platform: process.platform }
    this.tell('Runtime.addBinding', { name: 'shellPost', executionContextName: BRIDGE_WORLD })
    this.tell('Page.addScriptToEvaluateOnNewDocument', {
      worldName: BRIDGE_WORLD,
      source:
        `if (window === window.top) { globalThis.shellStart = ${JSON.stringify(start)}\n` +
        `${this.#scripts[name]}\n}`,
      runImmediately: this.#beginsLate,
    })
  }

  /** Lets a page run that has been waiting for its preparation. */
  resume(): void {
    this.tell('Runtime.runIfWaitingForDebugger')
  }

  /** Runs code beside the document, out of the reach of its scripts. */
  async evaluate<T>(expression: string, options: { userGesture?: boolean } = {}): Promise<T> {
    while (!this.#shellContext) await this.#shellReady.promise
    const context = this.#shellContext
    try {
      const { result, exceptionDetails } = await this.call<{
        result: { value: T }
        exceptionDetails?: ExceptionDetails
      }>('Runtime.evaluate', {
        expression,
        uniqueContextId: context.uniqueId,
        awaitPromise: true,
        returnByValue: true,
        ...options,
      })
      if (exceptionDetails) throw new Error(reasonOf(exceptionDetails))
      return result.value
    } catch (error) {
      if (!isMissingContext(error)) throw error
      // The document was replaced before the code could finish.
      this.#forget(context)
      return this.evaluate(expression, options)
    }
  }

  callShell<K extends keyof ShellFunctions>(
    name: K,
    ...args: Parameters<ShellFunctions[K]>
  ): Promise<Awaited<ReturnType<ShellFunctions[K]>>> {
    return this.evaluate(`shell.${name}(${args.map(arg => JSON.stringify(arg)).join()})`, {
      userGesture: true,
    })
  }

  /** Tells the bridge of the main document. */
  postEvent(channel: string, payload: unknown): void {
    this.#bridgeContext?.posts.send('event', channel, payload)
  }

  /** Lives in another process than the page, such as the sandboxed frame of a mail. */
  addFrameSession(sessionId: string, info: TargetInfo): void {
    if (!this.#frames.has(info.targetId)) this.#frames.set(info.targetId, { url: info.url, parentId: '' })
    this.#frameSessions.add(sessionId)
    this.#watchSession(sessionId)
    this.connection.tell('Runtime.runIfWaitingForDebugger', {}, sessionId)
  }

  /** Also when they answer no more. They share a process, but one that has not begun in it does not hear this. */
  endFrames(): void {
    for (const session of this.#frameSessions) this.connection.tell('Page.crash', {}, session)
  }

  removeFrameSession(sessionId: string): void {
    this.#frameSessions.delete(sessionId)
  }

  #watchSession(sessionId: string): void {
    const tell = (method: string, params: object = {}) => this.connection.tell(method, params, sessionId)
    tell('Page.enable')
    tell('Runtime.enable')
    tell('Runtime.addBinding', { name: 'shellReport', executionContextName: SHELL_WORLD })
    tell('Page.addScriptToEvaluateOnNewDocument', {
      source: this.#scripts.pageWorld,
      runImmediately: this.#beginsLate,
    })
    tell('Page.addScriptToEvaluateOnNewDocument', {
      worldName: SHELL_WORLD,
      source: this.#scripts.shell,
      runImmediately: true,
    })
    tell('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true })
  }

  /** The window is closed, or its browser has ended. */
  leave(reason: 'closed' | 'browser-ended'): void {
    this.#isGone = true
    this.#shellContext = null
    const waiting = this.#shellReady
    this.#shellReady = Promise.withResolvers()
    // Whoever waits for the page has to hear of it, and so has whoever asks it later.
    for (const { promise, reject } of [waiting, this.#shellReady]) {
      promise.catch(() => {})
      reject(new GoneError('The page is gone'))
    }
    this.emit('gone', reason)
  }

  /** Takes every event of this page's sessions. */
  take<M extends keyof BrowserEvents>(method: M, params: BrowserEvents[M][0], sessionId: string): void {
    const handler = this.#handlers[method] as
      | ((params: BrowserEvents[M][0], sessionId: string) => void)
      | undefined
    handler?.(params, sessionId)
  }

  readonly #handlers: {
    [M in keyof BrowserEvents]?: (params: BrowserEvents[M][0], sessionId: string) => void
  } = {
    'Inspector.targetCrashed': (_, sessionId) => {
      if (sessionId === this.sessionId) {
        if (this.#shellContext) this.#forget(this.#shellContext)
        return void this.emit('crashed')
      }
      // A frame that has a process of its own leaves the page standing, and the browser does not tell it.
      this.evaluate(`dispatchEvent(new Event('frame-ended'))`).catch(() => {})
    },
    'Page.frameAttached': ({ frameId, parentFrameId }) => {
      this.#frames.set(frameId, { url: 'about:blank', parentId: parentFrameId })
    },
    'Page.frameDetached': ({ frameId, reason }) => {
      if (reason === 'remove') this.#frames.delete(frameId)
    },
    'Page.frameNavigated': ({ frame }) => this.#noteNavigation(frame),
    'Page.navigatedWithinDocument': ({ frameId, url }) => {
      const frame = this.#frames.get(frameId)
      if (frame) frame.url = url
      if (frameId === this.targetId) this.emit('address-changed')
    },
    'Page.frameStartedLoading': ({ frameId }) => {
      if (frameId === this.targetId) this.emit('started-loading')
    },
    'Page.lifecycleEvent': ({ frameId, name }) => {
      if (frameId !== this.targetId) return
      if (name === 'load') {
        // Nothing can go back to the document that the window began with.
        this.tell('Page.resetNavigationHistory')
        this.emit('loaded')
      }
      if (name === 'firstPaint') this.emit('painted')
    },
    'Page.javascriptDialogOpening': ({ type }) => {
      const accept = type !== 'beforeunload' || this.isClosing || this.ownNavigation !== null
      this.tell('Page.handleJavaScriptDialog', { accept })
      if (!accept) this.emit('refused-to-leave')
    },
    'Page.fileChooserOpened': field => void this.emit('file-field', field),
    'Runtime.executionContextCreated': ({ context: info }, sessionId) => {
      const { frameId, isDefault } = info.auxData
      const world = isDefault ? '' : info.name
      const context: Context = {
        uniqueId: info.uniqueId,
        frameId,
        world,
        sessionId,
        posts: new ContextPosts(code =>
          this.call('Runtime.evaluate', { ...code, uniqueContextId: info.uniqueId }),
        ),
      }
      this.#contexts.set(`${sessionId} ${info.id}`, context)
      if (frameId !== this.targetId) return
      if (context.world === SHELL_WORLD) {
        this.#shellContext = context
        this.#shellReady.resolve()
      }
      if (context.world === BRIDGE_WORLD) this.#bridgeContext = context
    },
    'Runtime.executionContextDestroyed': ({ executionContextId }, sessionId) => {
      const key = `${sessionId} ${executionContextId}`
      const context = this.#contexts.get(key)
      this.#contexts.delete(key)
      if (context) this.#forget(context)
    },
    'Runtime.executionContextsCleared': (_, sessionId) => {
      for (const [key, context] of this.#contexts) {
        if (context.sessionId !== sessionId) continue
        this.#contexts.delete(key)
        this.#forget(context)
      }
    },
    'Runtime.bindingCalled': ({ name, payload, executionContextId }, sessionId) => {
      // A frame that has a process of its own is there for what may not reach the app.
      if (sessionId !== this.sessionId) return
      const context = this.#contexts.get(`${sessionId} ${executionContextId}`)
      const frame = context && this.#frames.get(context.frameId)
      if (!frame) return
      const caller = { url: frame.url, hasParent: frame.parentId !== null }
      if (name === 'shellReport') this.emit('report', JSON.parse(payload) as ShellReport, caller)
      if (name !== 'shellPost') return
      const post = context.posts.take(payload)
      if (post !== undefined) this.emit('post', post, caller, context)
    },
    'Runtime.consoleAPICalled': ({ args }) => {
      this.emit('console', args.map(arg => String(arg.value ?? arg.description ?? '')).join(' '))
    },
    'Runtime.exceptionThrown': ({ exceptionDetails }, sessionId) => {
      const context = this.#contexts.get(`${sessionId} ${exceptionDetails.executionContextId}`)
      const reason = reasonOf(exceptionDetails)
      if (context?.world === BRIDGE_WORLD) this.emit('bridge-failed', reason)
      else this.emit('console', reason)
    },
  }

  #noteNavigation(info: FrameInfo): void {
    const url = info.url + (info.urlFragment ?? '')
    this.#frames.set(info.id, { url, parentId: info.parentId ?? (info.id === this.targetId ? null : '') })
    this.emit('navigated', url, info.id)
    // The document that was there before may tell of itself only now.
    if (info.id === this.targetId && url === this.ownNavigation) this.ownNavigation = null
  }

  #forget(context: Context): void {
    if (this.#bridgeContext === context) this.#bridgeContext = null
    if (this.#shellContext !== context) return
    this.#shellContext = null
    if (!this.#isGone) this.#shellReady = Promise.withResolvers()
  }
}

function reasonOf({ exception, text }: ExceptionDetails): string {
  return exception?.description ?? text
}

function isMissingContext(error: unknown): boolean {
  return /uniqueContextId not found|Cannot find context|context was destroyed|Inspected target navigated/.test(
    String(error),
  )
}

/** The browser takes a colour as numbers; only "#rrggbb" is understood. */
function parseColor(text: string): { r: number; g: number; b: number; a: number } | null {
  const hex = /^#([0-9a-f]{2})([0-9a-f]{2})([0-9a-f]{2})$/i.exec(text)
  if (!hex) return null
  const [r, g, b] = hex.slice(1).map(part => Number.parseInt(part, 16)) as [number, number, number]
  return { r, g, b, a: 1 }
}
