import { setTimeout as delay } from 'node:timers/promises'
import { Emitter } from '../emitter.ts'
import { type BrowserConnection, GoneError } from './connection.ts'
import { findBrowser, passOver } from './findBrowser.ts'
import { ForbiddenError, type LaunchOptions, launch, NoWindowsError, type RunningBrowser } from './launch.ts'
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
  /** The page that was loaded for this window out of sight. If the browser has given it up, the window gets a new one. */
  prepared?: PageTarget
  /** Takes over the window that the browser opened at its start, if nobody has yet. */
  takesFirstWindow: boolean
  /** Place and size as features of a new window, such as "left=10,width=500". */
  features: string
  /** Called before the page's document runs. */
  prepare(target: PageTarget): void
}

/** A page that comes next. */
interface NextPage {
  prepare(target: PageTarget): void
  opened: PromiseWithResolvers<PageTarget>
  /** The window that a page out of sight will open from. */
  opener?: PageTarget
  /** The browser opens it by itself, at its start. */
  isFirst?: boolean
}

const LIGHT_SYSTEM = { features: [{ name: 'prefers-color-scheme', value: 'light' }] }
const OPEN_TIMEOUT_MS = 10_000
/** Longer than any browser takes to start. */
const ANSWERS_WITHIN_MS = 90_000
/** Once it answers, its first window is there; on a slow computer it takes longer. */
const SHOWS_WINDOW_WITHIN_MS = 1_000
const GIVES_WINDOW_WITHIN_MS = 30_000
const LISTEN_STEP_MS = 1_000
/** A page that is only busy answers within it, and another window opens the next all the same. */
const ANSWER_TIMEOUT_MS = 1_000
/** Somebody may be waiting for this very window, which can open without that. */
const PREPARE_TIMEOUT_MS = 5_000
/** A page that hangs must not keep the next window closed. */
const RELEASE_TIMEOUT_MS = 15_000

/** While the keyring asks, this process stands still and hears nothing of the browser: that time must not count. */
export async function listenFor(ms: number): Promise<void> {
  for (let listened = 0; listened < ms; listened += LISTEN_STEP_MS)
    await delay(LISTEN_STEP_MS, null, { ref: false })
}

/** A policy may let the app see the windows, but not enter them. */
async function hasClosedTab(connection: BrowserConnection): Promise<boolean> {
  const filter = [{ type: 'tab' }]
  const { targetInfos } = await connection.call<{ targetInfos: TargetInfo[] }>('Target.getTargets', {
    filter,
  })
  return targetInfos.some(({ attached }) => !attached)
}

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
  #untakenWindow: PageTarget | null = null
  #next: NextPage | null = null
  /** The page that comes next out of sight. */
  #preparing: NextPage | null = null
  /** Settles when the last page out of sight has its window or is lost, and is no longer wanted there. */
  #aheadReleased: Promise<void> = Promise.resolve()
  /** The page that the browser opened with. Only from here it opens others that were loaded out of sight. */
  #starter: PageTarget | null = null
  /** Sessions of tabs, with the page in each that is known from there. */
  readonly #tabs = new Map<string, PageTarget | null>()
  #queue: Promise<unknown> = Promise.resolve()

  constructor(describeLaunch: () => LaunchOptions) {
    super()
    this.#describeLaunch = describeLaunch
  }

  /** The window that the browser opened at its start, until a page takes it over. */
  get untakenWindow(): PageTarget | null {
    return this.#untakenWindow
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
    this.#running ??= this.#launch().catch(error => this.#startAgain(error))
    return this.#running
  }

  /** What ended the browser as it started, such as a lack of memory, may be over at once. */
  #startAgain(reason: unknown): Promise<RunningBrowser> {
    const isLast = reason instanceof ForbiddenError && !findBrowser()
    this.#running = (isLast ? Promise.reject(reason) : this.#launch()).catch(error => {
      if (error instanceof ForbiddenError && !isLast) return this.#startAgain(error)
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
      return this.#openNext(prepare, () => connection.call('Target.createTarget', { url, hidden: true }))
    })
    this.#queue = opened.catch(() => {})
    return opened
  }

  /**
   * Loads a page out of sight, for a window that opens later with the same address; no other window may have that.
   * Fails when the browser refuses. The page ends with the window that it would open from.
   */
  async prepare(url: string, prepare: (target: PageTarget) => void): Promise<PageTarget> {
    // For the next page the browser gives up one that has no window yet, which would then open without a document.
    const before = this.#aheadReleased
    const { promise: released, resolve: noteReleased } = Promise.withResolvers<void>()
    this.#aheadReleased = released
    const isLate = delay(RELEASE_TIMEOUT_MS, true, { ref: false })
    const isFree = !(await Promise.race([before.then(() => false), isLate]))
    await this.#queue
    const opener = isFree && this.#openers().find(one => one === this.#starter)
    if (!opener) {
      void before.then(noteReleased)
      throw new Error('No window can be prepared now')
    }
    const opened = Promise.withResolvers<PageTarget>()
    this.#preparing = { prepare, opened, opener }
    const timer = setTimeout(
      () => opened.reject(new Error('The browser prepares no window')),
      PREPARE_TIMEOUT_MS,
    )
    const release = () => {
      opener.callShell('loadAhead', url, false).then(noteReleased, noteReleased)
    }
    opener.callShell('loadAhead', url, true).catch(opened.reject)
    try {
      const target = await opened.promise
      target.on('shown', release)
      target.on('gone', release)
      return target
    } catch (error) {
      release()
      throw error
    } finally {
      clearTimeout(timer)
      this.#preparing = null
    }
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
    if (options.startPage) this.#next = { prepare: () => {}, opened: firstWindow, isFirst: true }

    connection.on('Fetch.requestPaused', request => {
      const ask = () => this.emit('request', connection, request, this.#targetOfFrame(request.frameId))
      // A page out of sight may ask before the browser has told of it.
      if (!this.#preparing || this.#targetOfFrame(request.frameId)) ask()
      else this.#preparing.opened.promise.then(ask, ask)
    })
    // The gate stands before the first page can ask for anything.
    connection.tell('Fetch.enable', { patterns: [{ urlPattern: '*' }] })
    connection.tell('Browser.setDownloadBehavior', { behavior: 'deny' })
    void running.ended.then(() => this.#dropBrowser(running))

    const scripts = this.#scripts instanceof Promise ? await this.#scripts : this.#scripts
    this.#route(connection, scripts)
    const ready = options.startPage
      ? this.#watchTabs(connection)
      : connection.call('Target.setAutoAttach', AUTO_ATTACH)
    // What it then said about itself tells more than the broken pipe.
    ready.catch(() => {})
    const withheld = ready
      .then(() => listenFor(SHOWS_WINDOW_WITHIN_MS))
      .then(() => hasClosedTab(connection))
      .then((isClosed): unknown => isClosed || listenFor(GIVES_WINDOW_WITHIN_MS))
      .catch(() => listenFor(ANSWERS_WITHIN_MS))
    const isForbidden = await Promise.race([
      (options.startPage ? firstWindow.promise : ready).then(() => false),
      Promise.race([running.forbidden, withheld, listenFor(ANSWERS_WITHIN_MS)]).then(() => true),
      running.ended.then(lastWords => {
        throw new NoWindowsError(
          lastWords.includes('is not a snap cgroup')
            ? "Ubuntu's package of the browser, which draws the windows, does not start from the terminal of another " +
                "package, such as an editor's. Start Pendravell from the system's own terminal, or install another " +
                'browser of the Chromium family, such as Chrome.'
            : `${options.program}, which draws the windows, ended while it started.\n\n${lastWords}`.trim(),
        )
      }),
    ])
    this.#next = null
    if (isForbidden) {
      passOver(options.program)
      running.process.kill()
      this.#end()
      throw new ForbiddenError(options.program)
    }
    if (options.startPage) {
      this.#untakenWindow = await firstWindow.promise
      this.#starter = this.#untakenWindow
      this.#keepAlive(this.#starter)
      connection.tell('Target.setAutoAttach', AUTO_ATTACH)
    }
    return running
  }

  /** Its process may end as it starts. Whoever takes the window minds that by itself. */
  #keepAlive(first: PageTarget): void {
    first.on('crashed', () => {
      if (this.#untakenWindow === first) first.tell('Page.reload')
    })
  }

  /**
   * A page that was attached through its tab may load others out of sight, but one that opens like that is not kept
   * waiting for its scripts. So only the first window is attached like that, and what it has loaded out of sight.
   */
  async #watchTabs(connection: BrowserConnection): Promise<void> {
    const { sessionId } = await connection.call<{ sessionId: string }>('Target.attachToBrowserTarget')
    const filter = [{ type: 'tab' }, { exclude: true }]
    await connection.call('Target.setAutoAttach', { ...AUTO_ATTACH, filter }, sessionId)
  }

  async #open(opening: Opening): Promise<PageTarget> {
    const wasRunning = this.isRunning
    const { connection, ended } = await this.start()
    const first = this.#untakenWindow
    if (first && (opening.takesFirstWindow || !wasRunning)) {
      this.#untakenWindow = null
      opening.prepare(first)
      first.navigateAhead(opening.url).catch(() => {})
      return first
    }
    const opener = await this.#answeringOpener(opening.prepared?.opener)
    if (!opener && this.targets.some(({ isWindow }) => isWindow)) {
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
      return await this.#openNext(prepare, () => {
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

  /** The wanted one if it can. A window whose page hangs opens none, and with it alone the next waits until it is started again. */
  async #answeringOpener(wanted: PageTarget | null = null): Promise<PageTarget | undefined> {
    while (true) {
      const openers = this.#openers().sort((a, b) => Number(b === wanted) - Number(a === wanted))
      if (openers.length === 0) return undefined
      for (const opener of openers) {
        const isLate = delay(ANSWER_TIMEOUT_MS, false, { ref: false })
        const answers = opener.evaluate('0').then(() => true)
        if (await Promise.race([answers.catch(() => isLate), isLate])) return opener
      }
    }
  }

  /** Windows that can open another one. */
  #openers(): PageTarget[] {
    return this.targets.filter(({ isWindow, isClosing }) => isWindow && !isClosing)
  }

  async #openNext(prepare: (target: PageTarget) => void, open: () => Promise<unknown>): Promise<PageTarget> {
    const opened = Promise.withResolvers<PageTarget>()
    this.#next = { prepare, opened }
    const timer = setTimeout(() => opened.reject(new Error('The browser opened no window')), OPEN_TIMEOUT_MS)
    open().catch(opened.reject)
    try {
      return await opened.promise
    } finally {
      clearTimeout(timer)
      this.#next = null
    }
  }

  #route(connection: BrowserConnection, scripts: PageScripts): void {
    connection.on('Target.attachedToTarget', ({ sessionId, targetInfo }, parent = '') => {
      // The first window, which is attached already.
      if (!parent && targetInfo.targetId === this.#starter?.targetId)
        return connection.tell('Target.detachFromTarget', { sessionId })
      const owner = this.#sessions.get(parent)
      const next = this.#matchNext(targetInfo, parent)
      if (targetInfo.type === 'tab') {
        if (this.#next?.isFirst || this.#preparing) {
          this.#tabs.set(sessionId, null)
          connection.tell('Target.setAutoAttach', AUTO_ATTACH, sessionId)
        }
      } else if (owner && targetInfo.type === 'iframe') {
        this.#sessions.set(sessionId, owner)
        return owner.addFrameSession(sessionId, targetInfo)
      } else if (next) {
        const target = new PageTarget(connection, sessionId, targetInfo, scripts, next.opener)
        this.#sessions.set(sessionId, target)
        if (parent) this.#tabs.set(parent, target)
        // The user may choose to follow the system again.
        if (this.#current?.isDarkened) target.tell('Emulation.setEmulatedMedia', LIGHT_SYSTEM)
        next.prepare(target)
        next.opened.resolve(target)
      } else if (this.#preparing && targetInfo.subtype === 'prerender') {
        // The first window's tab tells of it too. It must not run before its own tab has.
        const resume = () => connection.tell('Runtime.runIfWaitingForDebugger', {}, sessionId)
        return void this.#preparing.opened.promise.then(resume, resume)
      } else if (targetInfo.type === 'page' && !parent) {
        // A window that the shell didn't open: pages may not.
        connection.tell('Target.closeTarget', { targetId: targetInfo.targetId })
      }
      connection.tell('Runtime.runIfWaitingForDebugger', {}, sessionId)
    })
    // Developer tools that some key opened all the same.
    connection.tell('Target.setDiscoverTargets', { discover: true })
    connection.on('Target.targetInfoChanged', ({ targetInfo: { url, targetId, subtype } }) => {
      const isUnwanted = url.startsWith('devtools:') && !this.targets.some(({ hasTools }) => hasTools)
      if (isUnwanted) connection.tell('Target.closeTarget', { targetId })
      const shown = subtype ? undefined : this.targets.find(one => one.opener && one.targetId === targetId)
      if (!shown || shown.isWindow) return
      shown.isWindow = true
      shown.emit('shown')
      this.#next?.opened.resolve(shown)
    })
    connection.on('Target.detachedFromTarget', ({ sessionId }) => {
      const target = this.#sessions.get(sessionId)
      this.#sessions.delete(sessionId)
      this.#tabs.delete(sessionId)
      if (target?.sessionId === sessionId) this.#closed(target)
      else target?.removeFrameSession(sessionId)
    })
    for (const method of PAGE_EVENTS) {
      connection.on(method, (params, sessionId) => {
        if (sessionId) this.#sessions.get(sessionId)?.take(method, params, sessionId)
      })
    }
  }

  #matchNext({ type, subtype, url, openerId }: TargetInfo, parent: string): NextPage | null {
    const isInTab = this.#tabs.has(parent)
    // The first window's tab tells of pages out of sight, too.
    if (isInTab && (type !== 'page' || this.#tabs.get(parent))) return null
    if (subtype === 'prerender') return this.#preparing
    if (isInTab || this.#next?.isFirst) return isInTab && this.#next?.isFirst ? this.#next : null
    // One with an opener only keeps the place of a page out of sight.
    const isHidden = type === 'other' && !openerId && !url.startsWith('devtools:')
    return !parent && (type === 'page' || isHidden) ? this.#next : null
  }

  #targetOfFrame(frameId: string): PageTarget | null {
    return this.targets.find(target => target.hasFrame(frameId)) ?? null
  }

  #closed(target: PageTarget): void {
    if (this.#untakenWindow === target) this.#untakenWindow = null
    if (this.#starter === target) this.#starter = null
    if (!this.#next && !this.targets.some(({ isWindow }) => isWindow)) this.#end()
    target.leave('closed')
  }

  /** The process has ended: whatever still had a page in it lost it. */
  #dropBrowser(running: RunningBrowser): void {
    if (this.#current === running) {
      this.#current = null
      this.#running = null
      this.#untakenWindow = null
      this.#starter = null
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
  'Page.fileChooserOpened',
  'Page.javascriptDialogOpening',
  'Runtime.executionContextCreated',
  'Runtime.executionContextDestroyed',
  'Runtime.executionContextsCleared',
  'Runtime.bindingCalled',
  'Runtime.consoleAPICalled',
  'Runtime.exceptionThrown',
] as const satisfies readonly (keyof BrowserEvents)[]
