import { appearance } from './appearance.ts'
import { appEvents } from './browser/appState.ts'
import { offscreenBrowser, windowBrowser } from './browser/browsers.ts'
import { leaveWithoutWindows } from './browser/lifecycle.ts'
import type { PageTarget } from './browser/pageTarget.ts'
import type { BrowserBounds } from './browser/protocol.ts'
import { ShellPage } from './browser/shellPage.ts'
import { displays, readDisplays } from './displays.ts'
import { Emitter, preventable } from './emitter.ts'
import type { ShellReport } from './page/reports.ts'
import type { AppWindow, Rectangle, Unsubscribe, WindowEvents, WindowOptions, Windows } from './types.ts'

/** A page or browser that ends this often within this time is not started again. */
const MAX_DEATHS = 3
const DEATHS_WITHIN_MS = 60_000

const open = new Set<ShellWindow>()
let lastId = 0
let deaths: number[] = []

class ShellWindow extends Emitter<WindowEvents> implements AppWindow {
  readonly id = ++lastId
  readonly page: ShellPage
  readonly parent: ShellWindow | null
  readonly #options: WindowOptions
  #target: PageTarget | null = null
  #bounds: Rectangle
  #normalBounds: Rectangle
  #state: BrowserBounds['windowState'] = 'normal'
  #isShown: boolean
  #isFocused = false
  #isClosable: boolean
  #isDestroyed = false
  #hasPainted = false
  #title: string
  #corrected = ''

  constructor(options: WindowOptions) {
    super()
    this.#options = options
    this.parent = (options.parent as ShellWindow | undefined) ?? null
    this.#bounds = placeOf(options)
    this.#normalBounds = this.#bounds
    this.#isShown = options.show !== false
    this.#isClosable = options.closable !== false
    this.#title = options.title ?? ''
    this.page = new ShellPage(this, options.page ?? {})
  }

  get isModal(): boolean {
    return this.#options.modal === true
  }

  /** Gives the window its place on the screen, at its start and after the browser was lost. */
  async open(): Promise<void> {
    const { page } = this
    page.onUnplacedLoad = () => {}
    const url = page.address
    const { x, y, width, height } = this.#bounds
    const host = page.preferences.offscreen ? offscreenBrowser : windowBrowser
    try {
      await host.open({
        url,
        takesFirstWindow: page.preferences.bridge === 'app',
        features: `left=${x},top=${y},width=${width},height=${height}`,
        prepare: target => this.#attach(target),
      })
    } catch (error) {
      if (this.#isDestroyed) return
      console.error('A window could not be opened:', error)
      return this.destroy()
    }
    if (this.#isDestroyed) return this.#closeTarget()
    if (page.address !== url) page.reload()
    if (!page.preferences.offscreen) await this.#settleBounds()
  }

  on<K extends keyof WindowEvents>(event: K, listener: (...args: WindowEvents[K]) => void): Unsubscribe {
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
    if (this.#isShown) return
    this.#isShown = true
    this.emit('show')
  }

  hide(): void {
    if (!this.#isShown) return
    this.#isShown = false
    this.minimize()
    this.emit('hide')
  }

  focus(): void {
    this.#target?.tell('Page.bringToFront')
  }

  close(): void {
    const event = preventable()
    this.emit('close', event)
    if (event.defaultPrevented || this.#isDestroyed) return
    if (!this.#target) return this.destroy()
    void this.#hold(false)
      .catch(() => {})
      .then(() => this.#target?.tell('Page.close'))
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
    return this.#isShown && !this.#isDestroyed
  }

  isFocused(): boolean {
    return this.#isFocused
  }

  isMinimized(): boolean {
    return this.#state === 'minimized'
  }

  isMaximized(): boolean {
    return this.#state === 'maximized'
  }

  isFullScreen(): boolean {
    return this.#state === 'fullscreen'
  }

  minimize(): void {
    this.#setState('minimized')
  }

  maximize(): void {
    this.#setState('maximized')
  }

  unmaximize(): void {
    if (this.isMaximized()) this.#setState('normal')
  }

  restore(): void {
    if (this.isMinimized()) this.#setState('normal')
  }

  setFullScreen(fullScreen: boolean): void {
    this.#setState(fullScreen ? 'fullscreen' : 'normal')
  }

  getBounds(): Rectangle {
    return { ...this.#bounds }
  }

  getNormalBounds(): Rectangle {
    return { ...this.#normalBounds }
  }

  setBounds(bounds: Partial<Rectangle>): void {
    this.#bounds = { ...this.#bounds, ...bounds }
    this.#normalBounds = this.#bounds
    const { x: left, y: top, width, height } = this.#bounds
    void this.#change({ left, top, width, height })
  }

  setTitle(title: string): void {
    this.#title = title
    this.page.setTitle(title)
  }

  getTitle(): string {
    return this.#title
  }

  setClosable(closable: boolean): void {
    this.#isClosable = closable
    this.#updateHold()
  }

  flashFrame(flash: boolean): void {
    if (flash && this.#isFocused) return
    this.page.markTitle(flash)
  }

  #attach(target: PageTarget): void {
    this.#target = target
    this.#hasPainted = false
    this.page.attach(target, this.#options.backgroundColor)
    if (this.#title) this.page.setTitle(this.#title)
    target.on('painted', () => this.#notePaint(target))
    target.on('loaded', () => this.#updateHold())
    target.on('report', report => this.#takeReport(report))
    target.on('refused-to-leave', () => this.#noteRefusal())
    target.on('crashed', () => this.#losePage('crashed'))
    target.on('gone', reason => (reason === 'closed' ? this.#finish() : this.#loseBrowser()))
  }

  #notePaint(target: PageTarget): void {
    // The blank document that a window opens with paints too.
    if (this.#hasPainted || target.url !== this.page.getURL()) return
    this.#hasPainted = true
    this.emit('ready-to-show')
  }

  #takeReport(report: ShellReport): void {
    if (report.kind === 'focus') this.#noteFocus(report.focused)
    if (report.kind === 'moved') void this.#readBounds()
    if (report.kind === 'appearance') appearance.note(report.isDark)
  }

  #noteFocus(focused: boolean): void {
    if (focused === this.#isFocused) return
    this.#isFocused = focused
    if (focused) {
      this.flashFrame(false)
      modalChildOf(this)?.focus()
      if (this.#target) readDisplays(this.#target).catch(() => {})
    }
    this.emit(focused ? 'focus' : 'blur')
  }

  // ── Closing ──

  /** The browser asks a page before it closes its window; that is the only way to hold a close. */
  async #hold(isHeld: boolean): Promise<void> {
    await this.#target?.evaluate(`void (shell.holdOpen = ${isHeld})`, { userGesture: true })
  }

  #updateHold(): void {
    const isHeld = !this.#isClosable || this.hasListeners('close')
    if (isHeld) this.#hold(true).catch(() => {})
  }

  #noteRefusal(): void {
    const target = this.#target
    if (!target) return
    const wasHeld = target.evaluate<boolean>('shell.holdOpen')
    wasHeld.then(held => (held ? this.#isClosable && this.close() : this.#updateHold())).catch(() => {})
  }

  #closeTarget(): void {
    const target = this.#target
    if (!target) return
    target.mayRefuseToLeave = false
    target.connection.tell('Target.closeTarget', { targetId: target.targetId })
  }

  #finish(): void {
    if (this.#isDestroyed) return
    this.#isDestroyed = true
    this.#isFocused = false
    open.delete(this)
    for (const child of [...open]) if (child.parent === this) child.close()
    if (this.parent && this.#options.modal) this.parent.page.block(modalChildOf(this.parent) !== null)
    this.page.destroy()
    this.emit('closed')
    if (open.size === 0) appEvents.emit('window-all-closed')
  }

  // ── Crashes ──

  #losePage(reason: 'crashed' | 'killed'): void {
    if (this.page.hasListeners('page-gone')) this.page.emit('page-gone', reason)
    else if (!diedTooOften()) this.page.reload()
    else leaveWithoutWindows('The browser that draws the windows keeps ending.')
  }

  #loseBrowser(): void {
    if (this.#isDestroyed) return
    this.#target = null
    this.#isFocused = false
    this.page.detach()
    this.page.onUnplacedLoad = () => void this.open()
    this.#losePage('killed')
  }

  // ── Place and size ──

  #setState(windowState: BrowserBounds['windowState']): void {
    void this.#change({ windowState })
  }

  async #change(bounds: Partial<BrowserBounds>): Promise<void> {
    if (this.page.preferences.offscreen) return
    const target = this.#target
    if (!target) return
    try {
      // The browser changes either the state or the place, and the place of normal windows only.
      if (!bounds.windowState && this.#state !== 'normal') await setBounds(target, { windowState: 'normal' })
      await setBounds(target, bounds)
      await this.#readBounds()
    } catch {
      // The window is closed.
    }
  }

  /** Brings a window that has just opened to the wanted place, when the browser chose another. */
  async #settleBounds(): Promise<void> {
    const wanted = this.#bounds
    await this.#readBounds()
    const differs = Object.entries(wanted).some(([key, value]) => this.#bounds[key as keyof Rectangle] !== value)
    if (differs && this.#state === 'normal') this.setBounds(wanted)
  }

  async #readBounds(): Promise<void> {
    const target = this.#target
    if (!target || this.page.preferences.offscreen) return
    const answer = await target.connection
      .call<{ bounds: BrowserBounds }>('Browser.getWindowForTarget', { targetId: target.targetId })
      .catch(() => null)
    if (!answer || this.#isDestroyed) return
    const { left: x, top: y, width, height, windowState } = answer.bounds
    const before = { bounds: this.#bounds, state: this.#state }
    this.#bounds = { x, y, width, height }
    this.#state = windowState
    if (windowState === 'normal') this.#normalBounds = this.#bounds
    this.#announceChanges(before.bounds, before.state)
    this.#keepWithinLimits()
  }

  #announceChanges(before: Rectangle, stateBefore: BrowserBounds['windowState']): void {
    const { x, y, width, height } = this.#bounds
    if (this.#state !== stateBefore) {
      if (stateBefore === 'minimized') this.emit('restore')
      if (this.#state === 'minimized') this.emit('minimize')
      if (this.#state === 'maximized') this.emit('maximize')
      else if (stateBefore === 'maximized') this.emit('unmaximize')
    }
    if (width !== before.width || height !== before.height) this.emit('resize')
    if (x !== before.x || y !== before.y) this.emit('move')
  }

  /** The browser knows no smallest size of its own. */
  #keepWithinLimits(): void {
    if (this.#state !== 'normal') return
    const { minWidth = 0, minHeight = 0, resizable = true } = this.#options
    const { width, height } = this.#bounds
    const fixed = placeOf(this.#options)
    const allowed = resizable
      ? { width: Math.max(width, minWidth), height: Math.max(height, minHeight) }
      : { width: fixed.width, height: fixed.height }
    const correction = `${width}x${height}`
    // A window manager may insist on its own size.
    if ((allowed.width === width && allowed.height === height) || correction === this.#corrected) return
    this.#corrected = correction
    this.setBounds(allowed)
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
  all: () => [...open],
  focused: () => [...open].find(window => window.isFocused()) ?? null,
  fromPage: page => page.window,
}

function modalChildOf(parent: AppWindow): ShellWindow | null {
  return [...open].find(window => window.parent === parent && window.isModal) ?? null
}

function setBounds({ connection, targetId }: PageTarget, bounds: Partial<BrowserBounds>): Promise<unknown> {
  return connection
    .call<{ windowId: number }>('Browser.getWindowForTarget', { targetId })
    .then(({ windowId }) => connection.call('Browser.setWindowBounds', { windowId, bounds }))
}

function placeOf({ x, y, width = 800, height = 600 }: WindowOptions): Rectangle {
  const area = displays.all()[0]?.workArea ?? { x: 0, y: 0, width, height }
  return {
    x: x ?? Math.round(area.x + Math.max(0, area.width - width) / 2),
    y: y ?? Math.round(area.y + Math.max(0, area.height - height) / 2),
    width,
    height,
  }
}

function diedTooOften(): boolean {
  const now = Date.now()
  deaths = [...deaths.filter(time => now - time < DEATHS_WITHIN_MS), now]
  return deaths.length > MAX_DEATHS
}
