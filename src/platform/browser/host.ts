import { Emitter } from '../emitter.ts'
import { type BrowserConnection, GoneError } from './connection.ts'
import { type LaunchOptions, launch, NoWindowsError, type RunningBrowser } from './launch.ts'
import { loadPageScripts, type PageScripts } from './pageScripts.ts'
import { PageTarget } from './pageTarget.ts'
import { releaseProfile } from './profileLock.ts'
import type { BrowserEvents, PausedRequest, TargetInfo } from './protocol.ts'

type HostEvents = {
  /** A page asks for something and waits until the request is continued, fulfilled or failed. */
  request: [connection: BrowserConnection, request: PausedRequest, target: PageTarget | null]
}

interface Opening {
  url: string
  /** Takes over the window that the browser opened at its start, if nobody has yet. */
  takesFirstWindow: boolean
  /** Place and size as features of a new window, such as "left=10,width=500". */
  features: string
  /** Called before the page's document runs. */
  prepare(target: PageTarget): void
}

const OPEN_TIMEOUT_MS = 10_000

/**
 * One browser process and the pages in it. It is started when first needed, ends with
 * its last window, and is started again for the next one.
 */
export class BrowserHost extends Emitter<HostEvents> {
  readonly #describeLaunch: () => LaunchOptions
  readonly #sessions = new Map<string, PageTarget>()
  #running: Promise<RunningBrowser> | null = null
  #current: RunningBrowser | null = null
  /** Two browsers can't share the profile, so the next one waits for the end of the last. */
  #ending: Promise<unknown> | null = null
  #scripts: PageScripts | Promise<PageScripts> | null = null
  #firstWindow: PageTarget | null = null
  #awaited: { prepare(target: PageTarget): void; opened: PromiseWithResolvers<PageTarget> } | null = null
  #queue: Promise<unknown> = Promise.resolve()

  constructor(describeLaunch: () => LaunchOptions) {
    super()
    this.#describeLaunch = describeLaunch
  }

  /** The window that the browser opened at its start, until a page takes it over. */
  get firstWindow(): PageTarget | null {
    return this.#firstWindow
  }

  get isRunning(): boolean {
    return this.#running !== null
  }

  /** Pages in the order of their windows. */
  get targets(): PageTarget[] {
    return [...new Set(this.#sessions.values())]
  }

  /** Settles once the browser answers and its first window exists; fails with what it said when it can't start. */
  start(): Promise<RunningBrowser> {
    this.#running ??= this.#launch().catch(() => this.#startAgain())
    return this.#running
  }

  /** What ended the browser as it started, such as a lack of memory, may be over at once. */
  #startAgain(): Promise<RunningBrowser> {
    this.#running = this.#launch().catch(error => {
      this.#running = null
      throw error
    })
    return this.#running
  }

  /** Opens a window, one after the other, since the browser doesn't tell whose request a new window answers. */
  open(opening: Opening): Promise<PageTarget> {
    const opened = this.#queue.then(() => this.#open(opening))
    this.#queue = opened.catch(() => {})
    return opened
  }

  /** A page without a window, for the shell's own use. Not for printing. */
  openHidden(url: string, prepare: (target: PageTarget) => void): Promise<PageTarget> {
    const opened = this.#queue.then(async () => {
      const { connection } = await this.start()
      return this.#await(prepare, () => connection.call('Target.createTarget', { url, hidden: true }))
    })
    this.#queue = opened.catch(() => {})
    return opened
  }

  /** Ends the browser with all its windows, without asking their pages. */
  async stop(): Promise<void> {
    this.#end()
    await this.#ending
  }

  #end(): void {
    if (!this.#current) return
    this.#ending = this.#current.ended
    this.#current.connection.tell('Browser.close')
    this.#current = null
    this.#running = null
  }

  async #launch(): Promise<RunningBrowser> {
    const options = this.#describeLaunch()
    this.#scripts ??= loadPageScripts()
    // Without a reason to wait all this happens at once: what the caller does next may take long.
    if (this.#ending) await this.#ending
    const release = releaseProfile(options.profile)
    if (release) await release
    const running = launch(options)
    this.#current = running
    const { connection } = running
    const firstWindow = Promise.withResolvers<PageTarget>()
    if (options.startPage) this.#awaited = { prepare: () => {}, opened: firstWindow }

    connection.on('Fetch.requestPaused', request => {
      this.emit('request', connection, request, this.#targetOfFrame(request.frameId))
    })
    // The gate stands before the first page can ask for anything.
    connection.tell('Fetch.enable', { patterns: [{ urlPattern: '*' }] })
    connection.tell('Browser.setDownloadBehavior', { behavior: 'deny' })
    void running.ended.then(() => this.#forget(running))

    const scripts = this.#scripts instanceof Promise ? await this.#scripts : this.#scripts
    this.#route(connection, scripts)
    const ready = connection.call('Target.setAutoAttach', AUTO_ATTACH)
    // What it then said about itself tells more than the broken pipe.
    ready.catch(() => {})
    await Promise.race([
      options.startPage ? firstWindow.promise : ready,
      running.ended.then(lastWords => {
        throw new NoWindowsError(
          `${options.program}, which draws the windows, ended while it started.\n\n${lastWords}`.trim(),
        )
      }),
    ])
    this.#awaited = null
    if (options.startPage) this.#firstWindow = await firstWindow.promise
    return running
  }

  async #open(opening: Opening): Promise<PageTarget> {
    const wasRunning = this.isRunning
    const { connection, ended } = await this.start()
    const first = this.#firstWindow
    if (first && (opening.takesFirstWindow || !wasRunning)) {
      this.#firstWindow = null
      opening.prepare(first)
      first.navigateAhead(opening.url).catch(() => {})
      return first
    }
    const windows = this.targets.filter(({ isWindow }) => isWindow)
    const opener = windows.find(({ isClosing }) => !isClosing)
    if (windows.length && !opener) {
      // The browser is about to end with its last window.
      this.#end()
      return this.#open(opening)
    }
    let isPrepared = false
    const prepare = (target: PageTarget) => {
      isPrepared = true
      opening.prepare(target)
    }
    try {
      return await this.#await(prepare, () => {
        if (!opener) return connection.call('Target.createTarget', { url: opening.url })
        const features = `popup,noopener,${opening.features}`
        const expression = `void window.open(${JSON.stringify(opening.url)}, '', ${JSON.stringify(features)})`
        return opener.evaluate(expression, { userGesture: true })
      })
    } catch (error) {
      if (!(error instanceof GoneError) || isPrepared) throw error
      // The window that should have opened this one was closed meanwhile, or its browser has ended.
      if (connection.isClosed) await ended
      return this.#open(opening)
    }
  }

  async #await(prepare: (target: PageTarget) => void, open: () => Promise<unknown>): Promise<PageTarget> {
    const opened = Promise.withResolvers<PageTarget>()
    this.#awaited = { prepare, opened }
    const timer = setTimeout(() => opened.reject(new Error('The browser opened no window')), OPEN_TIMEOUT_MS)
    open().catch(opened.reject)
    try {
      return await opened.promise
    } finally {
      clearTimeout(timer)
      this.#awaited = null
    }
  }

  #route(connection: BrowserConnection, scripts: PageScripts): void {
    connection.on('Target.attachedToTarget', ({ sessionId, targetInfo }, parent) => {
      const owner = parent === undefined ? undefined : this.#sessions.get(parent)
      if (owner && targetInfo.type === 'iframe') {
        this.#sessions.set(sessionId, owner)
        owner.addFrameSession(sessionId, targetInfo)
      } else if (!owner && this.#isAwaited(targetInfo)) {
        const target = new PageTarget(connection, sessionId, targetInfo, scripts)
        this.#sessions.set(sessionId, target)
        this.#awaited?.prepare(target)
        target.resume()
        this.#awaited?.opened.resolve(target)
      } else {
        connection.tell('Runtime.runIfWaitingForDebugger', {}, sessionId)
        // A window that the shell didn't open: pages may not.
        if (targetInfo.type === 'page')
          connection.tell('Target.closeTarget', { targetId: targetInfo.targetId })
      }
    })
    // Developer tools that some key opened all the same.
    connection.tell('Target.setDiscoverTargets', { discover: true })
    connection.on('Target.targetInfoChanged', ({ targetInfo: { url, targetId } }) => {
      const isUnwanted = url.startsWith('devtools:') && !this.targets.some(({ hasTools }) => hasTools)
      if (isUnwanted) connection.tell('Target.closeTarget', { targetId })
    })
    connection.on('Target.detachedFromTarget', ({ sessionId }) => {
      const target = this.#sessions.get(sessionId)
      this.#sessions.delete(sessionId)
      if (target?.sessionId === sessionId) this.#closed(target)
    })
    for (const method of PAGE_EVENTS) {
      connection.on(method, (params, sessionId) => {
        if (sessionId) this.#sessions.get(sessionId)?.take(method, params, sessionId)
      })
    }
  }

  #isAwaited({ type, url }: TargetInfo): boolean {
    return this.#awaited !== null && (type === 'page' || (type === 'other' && !url.startsWith('devtools:')))
  }

  #targetOfFrame(frameId: string): PageTarget | null {
    return this.targets.find(target => target.hasFrame(frameId)) ?? null
  }

  #closed(target: PageTarget): void {
    if (this.#firstWindow === target) this.#firstWindow = null
    if (!this.#awaited && !this.targets.some(({ isWindow }) => isWindow)) this.#end()
    target.leave('closed')
  }

  /** The process has ended: whatever still had a page in it lost it. */
  #forget(running: RunningBrowser): void {
    if (this.#current === running) {
      this.#current = null
      this.#running = null
      this.#firstWindow = null
    }
    const lost = this.targets.filter(({ connection }) => connection === running.connection)
    for (const [sessionId, target] of this.#sessions) {
      if (lost.includes(target)) this.#sessions.delete(sessionId)
    }
    for (const target of lost) target.leave('browser-ended')
  }
}

const AUTO_ATTACH = { autoAttach: true, waitForDebuggerOnStart: true, flatten: true }

const PAGE_EVENTS = [
  'Inspector.targetCrashed',
  'Page.frameAttached',
  'Page.frameNavigated',
  'Page.frameDetached',
  'Page.navigatedWithinDocument',
  'Page.frameStartedLoading',
  'Page.lifecycleEvent',
  'Page.javascriptDialogOpening',
  'Runtime.executionContextCreated',
  'Runtime.executionContextDestroyed',
  'Runtime.executionContextsCleared',
  'Runtime.bindingCalled',
  'Runtime.consoleAPICalled',
  'Runtime.exceptionThrown',
] as const satisfies readonly (keyof BrowserEvents)[]
