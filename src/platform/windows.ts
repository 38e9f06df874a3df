import { appearance } from './appearance.ts'
import { appEvents } from './browser/appState.ts'
import { offscreenBrowser, windowBrowser } from './browser/browsers.ts'
import { GoneError } from './browser/connection.ts'
import { diedTooOften } from './browser/deaths.ts'
import { findBrowser } from './browser/findBrowser.ts'
import { ForbiddenError, NoWindowsError } from './browser/launch.ts'
import { leaveWithoutWindows } from './browser/lifecycle.ts'
import { type PageTarget, setTimeZoneOf } from './browser/pageTarget.ts'
import { ShellPage } from './browser/shellPage.ts'
import { endWhenStuck } from './browser/stuckPages.ts'
import { displays, readDisplays } from './displays.ts'
import { Emitter, preventable } from './emitter.ts'
import type { ShellReport } from './page/reports.ts'
import type { AppWindow, Rectangle, Unsubscribe, WindowEvents, WindowOptions, Windows } from './types.ts'
import { WindowPlace } from './windowPlace.ts'

const open = new Set<ShellWindow>()
/** Those that are prepared and have not appeared yet. */
const waiting = new Set<ShellWindow>()
let lastId = 0

class ShellWindow extends Emitter<WindowEvents> implements AppWindow {
  readonly id = ++lastId
  readonly page: ShellPage
  readonly parent: ShellWindow | null
  readonly isOffscreen: boolean
  readonly #options: WindowOptions
  #target: PageTarget | null = null
  readonly #place: WindowPlace
  #isShown: boolean
  #isFocused = false
  #isDestroyed = false
  #hasPainted = false
  #title: string
  #backgroundColor: string | undefined

  constructor(options: WindowOptions) {
    super()
    this.#options = options
    this.isOffscreen = options.page?.offscreen === true
    this.parent = (options.parent as ShellWindow | undefined) ?? null
    const placedTarget = () => (this.isOffscreen || this.#isDestroyed ? null : this.#target)
    this.#place = new WindowPlace(options, placedTarget, event => {
      this.emit(event)
      if (event === 'restore') this.#noteShown()
    })
    this.#isShown = options.show !== false
    this.#title = options.title ?? ''
    this.#backgroundColor = options.backgroundColor
    this.page = new ShellPage(this, options.page ?? {})
  }

  get #isClosable(): boolean {
    return this.#options.closable !== false
  }

  get modal(): boolean {
    return this.#options.modal === true
  }

  /** Gives the window its place on the screen, at its start and after the browser was lost. */
  async open(): Promise<void> {
    const { page } = this
    page.onUnplacedLoad = () => {}
    const url = page.address
    const stateBefore = this.#place.state
    const prepared = this.#target ?? undefined
    this.#target = null
    const host = this.isOffscreen ? offscreenBrowser : windowBrowser
    try {
      if (!this.isOffscreen && displays.all().length === 0) await this.#placeAnew()
      const { x, y, width, height } = this.#place.normalBounds
      this.#target = await host.open({
        url,
        takesFirstWindow: page.preferences.bridge === 'app',
        features: `left=${x},top=${y},width=${width},height=${height}`,
        prepared,
        prepare: target => {
          if (prepared) page.detach()
          this.#attach(target, url)
        },
      })
    } catch (error) {
      // What becomes of a window whose browser ends is decided where that is noticed.
      if (this.#isDestroyed || error instanceof GoneError) return
      const isBrowserMissing = !this.isOffscreen && !host.isRunning
      if (error instanceof NoWindowsError || isBrowserMissing)
        return leaveWithoutWindows((error as Error).message)
      console.error('A window could not be opened:', error)
      return this.destroy()
    }
    if (this.#isDestroyed) return this.#closeTarget()
    if (page.address !== url) void page.navigate()
    await this.#place.settle(stateBefore)
  }

  /** Loads the page ahead of the window. False when the browser does not do that. */
  async prepare(url: string): Promise<boolean> {
    waiting.add(this)
    const lost = Promise.withResolvers<never>()
    let isLoaded = false
    try {
      const loaded = this.loadURL(url)
      loaded.catch(() => {})
      await windowBrowser.prepare(url, target => {
        target.on('gone', () => {
          if (isLoaded || target !== this.#target) return
          // The window can still open without it.
          this.#target = null
          this.page.detach()
          lost.reject(new GoneError('The page is gone'))
        })
        this.#attach(target, url)
        // It had to wait for the one before.
        if (this.#isDestroyed) this.#closeTarget()
      })
      await Promise.race([loaded, lost.promise])
      isLoaded = true
    } catch {
      // It loads when it is shown.
    }
    return isLoaded && !this.#isDestroyed
  }

  /** Gives a prepared window its place on the screen. */
  async #appear(): Promise<void> {
    waiting.delete(this)
    open.add(this)
    appEvents.emit('window-created', this)
    await this.open()
  }

  /** For a window created before the displays were known. */
  async #placeAnew(): Promise<void> {
    await windowBrowser.start()
    const [target] = windowBrowser.targets
    if (target) await readDisplays(target)
    this.#place.choose()
  }

  override on<K extends keyof WindowEvents>(
    event: K,
    listener: (...args: WindowEvents[K]) => void,
  ): Unsubscribe {
    const unsubscribe = super.on(event, listener)
    if (event === 'close') this.#updateHold()
    return unsubscribe
  }

  loadURL(url: string): Promise<void> {
    return this.page.load(url)
  }

  loadHTML(html: string): Promise<void> {
    return this.page.loadHTML(html)
  }

  show(): void {
    this.showInactive()
    this.focus()
  }

  showInactive(): void {
    if (waiting.has(this)) void this.#appear()
    this.restore()
    this.#noteShown()
  }

  hide(): void {
    if (!this.#isShown) return
    this.#isShown = false
    this.minimize()
    this.#blockParent()
  }

  focus(): void {
    this.#place.enqueue(target => target.call('Page.bringToFront'))
  }

  close(): void {
    const event = preventable()
    this.emit('close', event)
    if (event.defaultPrevented || this.#isDestroyed) return
    const target = this.#target
    if (!target) return this.destroy()
    // The page may still refuse.
    target
      .callShell('holdOpen', false)
      .catch(() => {})
      .then(() => target.tell('Page.close'))
  }

  destroy(): void {
    if (this.#isDestroyed) return
    this.#closeTarget()
    this.#finish()
  }

  isDestroyed(): boolean {
    return this.#isDestroyed
  }

  isVisible(): boolean {
    return this.#isShown && !this.isOffscreen && !this.#isDestroyed
  }

  isFocused(): boolean {
    return this.#isFocused
  }

  isMinimized(): boolean {
    return this.#place.state === 'minimized'
  }

  isMaximized(): boolean {
    return this.#place.state === 'maximized'
  }

  isFullScreen(): boolean {
    return this.#place.state === 'fullscreen'
  }

  minimize(): void {
    this.#place.changeState(() => 'minimized')
  }

  maximize(): void {
    this.#place.changeState(() => 'maximized')
  }

  unmaximize(): void {
    this.#place.changeState(state => (state === 'maximized' ? 'normal' : state))
  }

  restore(): void {
    this.#place.restore()
  }

  setFullScreen(fullScreen: boolean): void {
    this.#place.changeState(state => (fullScreen ? 'fullscreen' : state === 'fullscreen' ? 'normal' : state))
  }

  getBounds(): Rectangle {
    return this.#place.bounds
  }

  getNormalBounds(): Rectangle {
    return this.#place.normalBounds
  }

  setBounds(bounds: Partial<Rectangle>): void {
    if (waiting.has(this)) this.#place.choose(bounds)
    else this.#place.move(bounds)
  }

  setTitle(title: string): void {
    this.#title = title
    this.page.setTitle(title)
  }

  setBackgroundColor(color: string): void {
    this.#backgroundColor = color
    this.#target?.setBackgroundColor(color)
  }

  flashFrame(flash: boolean): void {
    if (flash && this.#isFocused) return
    this.page.markTitle(flash)
  }

  #attach(target: PageTarget, url: string): void {
    this.#target = target
    this.#hasPainted = false
    this.page.attach(target, url, this.#backgroundColor)
    if (this.#title) this.page.setTitle(this.#title)
    target.on('painted', () => this.#notePaint(target))
    target.on('forbidden', () => leaveWithoutWindows(new ForbiddenError(findBrowser() ?? '').message))
    target.on('loaded', () => this.#updateHold())
    target.on('report', report => this.#takeReport(report))
    target.on('refused-to-leave', () => void this.#noteRefusal(target))
    target.on('crashed', () => this.#losePage('crashed', target))
    void endWhenStuck(target, this.isOffscreen)
    target.on('gone', reason => {
      // While a prepared window appears, the browser gives it a new page for one that it has lost.
      if (target !== this.#target) return
      if (reason === 'closed') this.#finish()
      else this.#loseBrowser(target)
    })
  }

  #notePaint(target: PageTarget): void {
    // The blank document that a window opens with paints too.
    if (this.#hasPainted || target.url !== this.page.getURL()) return
    this.#hasPainted = true
    this.emit('ready-to-show')
  }

  #noteShown(): void {
    if (this.#isShown) return
    this.#isShown = true
    this.#blockParent()
    this.emit('show')
  }

  #blockParent(): void {
    if (this.modal && this.parent) this.parent.page.block(modalChildOf(this.parent) !== null)
  }

  #takeReport(report: ShellReport): void {
    if (report.kind === 'focus') this.#noteFocus(report.focused)
    if (report.kind === 'moved') void this.#place.followChange()
    if (report.kind === 'appearance') appearance.note(report.isDark)
  }

  #noteFocus(focused: boolean): void {
    if (focused === this.#isFocused) return
    this.#isFocused = focused
    if (!focused) return
    this.flashFrame(false)
    modalChildOf(this)?.focus()
    if (this.#target) readDisplays(this.#target).catch(() => {})
    this.emit('focus')
  }

  // ── Closing ──

  /** The browser asks a page before it closes its window; that is the only way to hold a close. */
  #updateHold(): void {
    const isHeld = !this.#isClosable || this.hasListeners('close')
    if (isHeld) this.#target?.callShell('holdOpen', true).catch(() => {})
  }

  async #noteRefusal(target: PageTarget): Promise<void> {
    const wasHeld = await target.callShell('takeHeldClose').catch(() => false)
    if (!wasHeld) this.#updateHold()
    else if (this.#isClosable) this.close()
  }

  #closeTarget(): void {
    const target = this.#target
    if (!target) return
    target.isClosing = true
    target.connection.tell('Target.closeTarget', { targetId: target.targetId })
  }

  #finish(): void {
    if (this.#isDestroyed) return
    this.#isDestroyed = true
    this.#isFocused = false
    const wasOpen = open.delete(this)
    waiting.delete(this)
    for (const child of [...open]) if (child.parent === this) child.close()
    this.#blockParent()
    this.page.destroy()
    this.emit('closed')
    if (wasOpen && !this.isOffscreen && ![...open].some(window => !window.isOffscreen))
      appEvents.emit('window-all-closed')
  }

  // ── Crashes ──

  /** `cause` is the same for all pages that ended together. */
  #losePage(reason: 'crashed' | 'killed', cause: object): void {
    // Whoever asked for a page that nobody sees hears of it, and the windows are none the worse.
    if (waiting.has(this) || this.isOffscreen) this.destroy()
    else if (diedTooOften(cause)) leaveWithoutWindows('The browser that draws the windows keeps ending.')
    else if (this.page.hasListeners('page-gone')) this.page.emit('page-gone', reason)
    else this.page.reload()
  }

  #loseBrowser({ connection }: PageTarget): void {
    if (this.#isDestroyed) return
    this.#target = null
    this.#isFocused = false
    this.page.detach()
    this.page.onUnplacedLoad = () => void this.open()
    this.#losePage('killed', connection)
  }
}

export const windows: Windows = {
  create(options) {
    const window = new ShellWindow(options)
    open.add(window)
    appEvents.emit('page-created', window.page)
    appEvents.emit('window-created', window)
    if (options.modal) window.parent?.page.block(true)
    // What is loaded in the same breath is the first thing the window opens with.
    queueMicrotask(() => void window.open())
    return window
  },
  prepare(options, url) {
    const window = new ShellWindow(options)
    appEvents.emit('page-created', window.page)
    return { window, isLoaded: window.prepare(url) }
  },
  prepared: () => [...waiting],
  all: () => [...open],
  focused: () => [...open].find(window => window.isFocused()) ?? null,
  setTimeZone: name => setTimeZoneOf(windowBrowser.targets, name),
}

/** The window itself, or the last of the modal ones that lie over it: only that takes input. */
export function frontOf(window: AppWindow): AppWindow {
  const child = modalChildOf(window)
  return child ? frontOf(child) : window
}

/** One that is hidden holds its parent up no longer. */
function modalChildOf(parent: AppWindow): ShellWindow | null {
  return [...open].find(window => window.parent === parent && window.modal && window.isVisible()) ?? null
}
