import { guarded } from '#main/foundation/failures.ts'
import { appearance } from '#platform/appearance.ts'
import { displays } from '#platform/displays.ts'
import type { FirstWindow, Rectangle } from '#platform/types.ts'
import { isLeaving } from './exitState.ts'
import { store } from './Store.ts'
import { getMainWindow } from './windowEvents.ts'

interface WindowState {
  width: number
  height: number
  isMaximized: boolean
  isSystemDark?: boolean
  x?: number
  y?: number
}

const STATE_KEY = 'appSettings.windowState'
const DEFAULT_WINDOW_STATE: WindowState = { width: 1500, height: 700, isMaximized: true }
const SAVE_DELAY_MS = 500
const MIN_VISIBLE_WIDTH = 100
const MIN_VISIBLE_HEIGHT = 50

/** What creating, showing and bringing forward the main window have to tell each other. */
export const mainWindowReveal = {
  /** It was created at least once in this run. */
  everCreated: false,
  /** The current one has been shown. */
  revealed: false,
  /** Somebody asked for it before it was shown. */
  focusPending: false,
  timers: [] as NodeJS.Timeout[],
}

let pendingSave: NodeJS.Timeout | undefined
let createMainWindow: () => void = () => {}

export function provideMainWindowFactory(create: () => void): void {
  createMainWindow = create
}

/** Where the user left the window; without the position when no display shows enough of it any more. */
export function getSavedWindowState(): WindowState {
  const saved = store.get(STATE_KEY) as Partial<WindowState> | undefined
  if (typeof saved?.width !== 'number' || typeof saved.height !== 'number') return { ...DEFAULT_WINDOW_STATE }
  const state = { width: saved.width, height: saved.height, isMaximized: Boolean(saved.isMaximized) }
  const bounds = positioned(saved)
  return bounds && isReachable(bounds) ? { ...state, x: bounds.x, y: bounds.y } : state
}

/** The width that the window will have once it is shown; until then a maximized one still has its normal size. */
export function resolveExpectedWindowWidth(state: WindowState): number {
  if (!state.isMaximized) return state.width
  try {
    const bounds = positioned(state)
    return (bounds ? displays.matching(bounds) : displays.primary()).workArea.width
  } catch {
    return state.width
  }
}

/** Nothing where the user follows the system, whose look is known only once the browser runs. */
function chosenTheme(): 'light' | 'dark' | undefined {
  const theme = guarded('The theme could not be read:', () => store.get('appSettings.theme'))
  return theme === 'light' || theme === 'dark' ? theme : undefined
}

export function firstWindowLook(): FirstWindow {
  const saved = guarded('The place of the window could not be read:', () => store.get(STATE_KEY)) as
    | Partial<WindowState>
    | undefined
  return { theme: chosenTheme(), isSystemLight: saved?.isSystemDark === false, beginsMaximized: true }
}

export function resolveStartupBackgroundColor(): string {
  const theme = chosenTheme()
  const isDark = theme ? theme === 'dark' : appearance.isDark()
  return isDark ? '#171717' : '#ffffff'
}

/** Saves once the window has come to rest. */
export function saveWindowState(): void {
  if (!getMainWindow()) return
  clearTimeout(pendingSave)
  pendingSave = setTimeout(saveWindowStateNow, SAVE_DELAY_MS)
}

export function saveWindowStateNow(): void {
  cancelWindowStateSave()
  const window = getMainWindow()
  // What was saved last says where it is and whether it is maximized behind that.
  if (!window || window.isMinimized() || window.isFullScreen()) return
  const isMaximized = window.isMaximized()
  const { x, y, width, height } = isMaximized ? window.getNormalBounds() : window.getBounds()
  store.set(STATE_KEY, { x, y, width, height, isMaximized, isSystemDark: appearance.isDark() })
}

export function cancelWindowStateSave(): void {
  clearTimeout(pendingSave)
}

/** Brings the main window to the front, creating it again when it was closed. */
export function revealMainWindow(): void {
  const window = getMainWindow()
  if (!window) {
    reopenMainWindow()
  } else if (!mainWindowReveal.revealed) {
    mainWindowReveal.focusPending = true
  } else {
    if (window.isMinimized()) window.restore()
    if (!window.isVisible()) window.show()
    window.focus()
  }
}

/** Settles once the main window has shown or was closed; at once when there is none. */
export async function mainWindowShown(): Promise<void> {
  const window = getMainWindow()
  if (!window || mainWindowReveal.revealed) return
  await new Promise<void>(resolve => {
    window.once('show', resolve)
    window.once('closed', resolve)
  })
}

function reopenMainWindow(): void {
  if (isLeaving() || !mainWindowReveal.everCreated || getMainWindow()) return
  createMainWindow()
  mainWindowReveal.focusPending = true
}

export function clearRevealTimers(): void {
  for (const timer of mainWindowReveal.timers.splice(0)) clearTimeout(timer)
}

function positioned({ x, y, width, height }: Partial<WindowState>): Rectangle | null {
  return typeof x === 'number' && typeof y === 'number' ? { x, y, width: width!, height: height! } : null
}

function isReachable(bounds: Rectangle): boolean {
  const { workArea } = displays.matching(bounds)
  const overlap = (start: number, size: number, otherStart: number, otherSize: number) =>
    Math.min(start + size, otherStart + otherSize) - Math.max(start, otherStart)
  return (
    overlap(bounds.x, bounds.width, workArea.x, workArea.width) >= MIN_VISIBLE_WIDTH &&
    overlap(bounds.y, bounds.height, workArea.y, workArea.height) >= MIN_VISIBLE_HEIGHT
  )
}
