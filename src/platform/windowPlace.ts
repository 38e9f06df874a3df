import { setTimeout as delay } from 'node:timers/promises'
import { isDeepStrictEqual } from 'node:util'
import type { PageTarget } from './browser/pageTarget.ts'
import type { BrowserBounds } from './browser/protocol.ts'
import { displays, roomIn } from './displays.ts'
import type { Rectangle, WindowOptions } from './types.ts'

type WindowState = BrowserBounds['windowState']
type PlaceEvent = 'minimize' | 'restore' | 'maximize' | 'unmaximize' | 'resize' | 'move'

const STATE_CHANGES_WITHIN_MS = 500
const STATE_CHECK_MS = 50

/** Where a window stands, how large it is and in which state. */
export class WindowPlace {
  readonly #options: WindowOptions
  readonly #targetNow: () => PageTarget | null
  readonly #announce: (event: PlaceEvent) => void
  #bounds: Rectangle
  #normalBounds: Rectangle
  /** The normal bounds from before the changes that are going on until `#changesUntil`. */
  #restingBounds: Rectangle
  #changesUntil = 0
  #state: WindowState = 'normal'
  /** Also of a window that is minimized by now. */
  #isMaximized = false
  #wasMaximizedBefore = false
  readonly #opened = Promise.withResolvers<void>()
  /** Changes of place and state, one after the other; the first waits for the window to be there. */
  #changes = this.#opened.promise
  #corrected = ''
  #lastChange = 0

  /** `targetNow` returns null while no window stands on the screen. */
  constructor(
    options: WindowOptions,
    targetNow: () => PageTarget | null,
    announce: (event: PlaceEvent) => void,
  ) {
    this.#options = options
    this.#targetNow = targetNow
    this.#announce = announce
    this.#bounds = placeOf(options)
    this.#normalBounds = this.#bounds
    this.#restingBounds = this.#bounds
  }

  get bounds(): Rectangle {
    return { ...this.#bounds }
  }

  get normalBounds(): Rectangle {
    return { ...this.#normalBounds }
  }

  get state(): WindowState {
    return this.#state
  }

  /** Chooses the place of a window that is not there yet. */
  choose(bounds: Partial<Rectangle> = {}): void {
    this.#bounds = placeOf({ ...this.#options, ...bounds })
    this.#normalBounds = this.#bounds
  }

  move(bounds: Partial<Rectangle>): void {
    this.#bounds = { ...this.#bounds, ...bounds }
    this.#normalBounds = this.#bounds
    this.#changesUntil = 0
    const { x: left, y: top, width, height } = this.#bounds
    this.enqueue(async target => {
      if (this.#state !== 'normal') await setBounds(target, { windowState: 'normal' })
      await setBounds(target, { left, top, width, height })
      await this.#readBounds()
    })
  }

  changeState(next: (state: WindowState) => WindowState): void {
    this.enqueue(async target => {
      await this.#readBounds()
      const before = this.#state
      const windowState = next(before)
      if (windowState === before) return
      if (windowState === 'fullscreen') this.#wasMaximizedBefore = before === 'maximized'
      // Only then does it come back maximized when its user brings it back.
      const isDirect = before === 'maximized' && windowState === 'minimized'
      // The browser knows no other way from one of the other states to the next.
      if (before !== 'normal' && windowState !== 'normal' && !isDirect)
        await setBounds(target, { windowState: 'normal' })
      await setBounds(target, { windowState })
      await this.#awaitState(state => (windowState === 'normal' ? state !== before : state === windowState))
    })
  }

  /** Brings a minimized window back as it was, which window managers now and then forget. */
  restore(): void {
    this.changeState(state => {
      if (state !== 'minimized') return state
      return this.#isMaximized ? 'maximized' : 'normal'
    })
  }

  enqueue(change: (target: PageTarget) => Promise<unknown>): void {
    this.#changes = this.#changes
      .then(async () => {
        const target = this.#targetNow()
        if (target) await change(target)
      })
      // The window may be closed meanwhile.
      .catch(() => {})
  }

  /** Brings a window that has just opened to its place, when the browser chose another, and lets the changes begin. */
  async settle(state: WindowState): Promise<void> {
    const target = this.#targetNow()
    // The window may be closed meanwhile.
    if (target) await this.#bringToPlace(target, state).catch(() => {})
    this.#opened.resolve()
  }

  async #bringToPlace(target: PageTarget, state: WindowState): Promise<void> {
    const { x: left, y: top, width, height } = this.#normalBounds
    const opened = await boundsOf(target)
    const isPlaced =
      opened.left === left && opened.top === top && opened.width === width && opened.height === height
    if (opened.windowState === 'normal' && !isPlaced) await setBounds(target, { left, top, width, height })
    if (state !== 'normal' && state !== opened.windowState) await setBounds(target, { windowState: state })
    this.#take(await boundsOf(target))
  }

  /** The page notices a change of state before the window manager is done with it. */
  async followChange(): Promise<void> {
    const change = ++this.#lastChange
    for (const pause of [0, STATE_CHECK_MS, STATE_CHANGES_WITHIN_MS, 2 * STATE_CHANGES_WITHIN_MS]) {
      await delay(pause)
      if (change !== this.#lastChange) return
      await this.#readBounds()
    }
  }

  /** The window manager changes the state in its own time, or not at all. */
  async #awaitState(isReached: (state: WindowState) => boolean): Promise<void> {
    for (let waited = 0; waited < STATE_CHANGES_WITHIN_MS; waited += STATE_CHECK_MS) {
      await this.#readBounds()
      if (isReached(this.#state) || !this.#targetNow()) return
      await delay(STATE_CHECK_MS)
    }
  }

  async #readBounds(): Promise<void> {
    const target = this.#targetNow()
    const bounds = target && (await boundsOf(target).catch(() => null))
    if (!bounds || !this.#targetNow()) return
    const before = { ...this.#bounds, state: this.#state }
    this.#take(bounds)
    this.#announceChanges(before)
    // The browser leaves the full screen for a normal window, also when its user holds Escape.
    if (before.state === 'fullscreen' && this.#state === 'normal' && this.#wasMaximizedBefore)
      this.changeState(() => 'maximized')
    else this.#keepWithinLimits()
  }

  #take({ left: x, top: y, width, height, windowState }: BrowserBounds): void {
    this.#bounds = { x, y, width, height }
    // A window grows before its state says that it is maximized.
    const isGrowing =
      windowState !== 'normal' && this.#state === 'normal' && performance.now() < this.#changesUntil
    if (isGrowing) this.#normalBounds = this.#restingBounds
    this.#state = windowState
    if (windowState !== 'minimized') this.#isMaximized = windowState === 'maximized'
    if (windowState === 'normal') this.#noteNormalBounds()
  }

  #noteNormalBounds(): void {
    if (isDeepStrictEqual(this.#bounds, this.#normalBounds)) return
    if (performance.now() > this.#changesUntil) this.#restingBounds = this.#normalBounds
    this.#changesUntil = performance.now() + STATE_CHANGES_WITHIN_MS
    this.#normalBounds = this.#bounds
  }

  #announceChanges(before: Rectangle & { state: WindowState }): void {
    const { x, y, width, height } = this.#bounds
    if (this.#state !== before.state) {
      if (this.#state === 'minimized') this.#announce('minimize')
      if (before.state === 'minimized') this.#announce('restore')
      if (this.#state === 'maximized') this.#announce('maximize')
      if (before.state === 'maximized') this.#announce('unmaximize')
    }
    if (width !== before.width || height !== before.height) this.#announce('resize')
    if (x !== before.x || y !== before.y) this.#announce('move')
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
    this.move(allowed)
  }
}

async function boundsOf({ connection, targetId }: PageTarget): Promise<BrowserBounds> {
  const { bounds } = await connection.call<{ bounds: BrowserBounds }>('Browser.getWindowForTarget', {
    targetId,
  })
  return bounds
}

async function setBounds(
  { connection, targetId }: PageTarget,
  bounds: Partial<BrowserBounds>,
): Promise<void> {
  const { windowId } = await connection.call<{ windowId: number }>('Browser.getWindowForTarget', { targetId })
  await connection.call('Browser.setWindowBounds', { windowId, bounds })
}

/** Without a place of its own, a window opens in the middle of the screen, and no larger than that. */
function placeOf({
  x,
  y,
  width = 800,
  height = 600,
  minWidth = 0,
  minHeight = 0,
  page,
}: WindowOptions): Rectangle {
  const [display] = displays.all()
  if (!display || page?.offscreen) return { x: x ?? 0, y: y ?? 0, width, height }
  const room = roomIn(display.workArea)
  const size =
    x === undefined && y === undefined
      ? {
          width: Math.max(Math.min(width, room.width), minWidth),
          height: Math.max(Math.min(height, room.height), minHeight),
        }
      : { width, height }
  return {
    x: x ?? Math.round(room.x + Math.max(0, room.width - size.width) / 2),
    y: y ?? Math.round(room.y + Math.max(0, room.height - size.height) / 2),
    ...size,
  }
}
