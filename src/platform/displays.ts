import type { PageTarget } from './browser/pageTarget.ts'
import type { Display, Displays, Rectangle } from './types.ts'

interface ScreenInfo {
  id: string
  left: number
  top: number
  width: number
  height: number
  availLeft: number
  availTop: number
  availWidth: number
  availHeight: number
  isPrimary: boolean
}

let known: Display[] = []

/**
 * Under Wayland the browser doesn't know what the desktop's panels take. A window that is too high for the rest opens with
 * its title bar above the screen.
 */
const UNKNOWN_PANELS = 48

const heightOfWorkArea = ({ height, availHeight }: ScreenInfo) =>
  process.env.WAYLAND_DISPLAY && availHeight === height ? height - UNKNOWN_PANELS : availHeight

/** Asks the browser again; start-up does it before the app is ready, and windows when they get the focus. */
export async function readDisplays(target: PageTarget): Promise<void> {
  const { screenInfos } = await target.call<{ screenInfos: ScreenInfo[] }>('Emulation.getScreenInfos')
  const primaryFirst = screenInfos.toSorted((a, b) => Number(b.isPrimary) - Number(a.isPrimary))
  known = primaryFirst.map(screen => ({
    id: screen.id,
    bounds: { x: screen.left, y: screen.top, width: screen.width, height: screen.height },
    workArea: {
      x: screen.availLeft,
      y: screen.availTop,
      width: screen.availWidth,
      height: heightOfWorkArea(screen),
    },
  }))
}

export const displays: Displays = {
  all: () => [...known],
  primary() {
    const [first] = known
    if (!first) throw new Error('The displays are known once the app is ready')
    return first
  },
  matching(bounds) {
    const shared = (display: Display) => overlap(display.bounds, bounds)
    return displays.all().reduce((best, one) => (shared(one) > shared(best) ? one : best), displays.primary())
  },
}

/** What the title bar and borders of a window take; in some systems they lie outside its bounds. */
const FRAME = { top: 32, sides: 8 }

/** The part of a work area in which a window can open with its title bar in reach: without it, nobody could close it. */
export function roomIn({ x, y, width, height }: Rectangle): Rectangle {
  return {
    x: x + FRAME.sides,
    y: y + FRAME.top,
    width: width - 2 * FRAME.sides,
    height: height - FRAME.top - FRAME.sides,
  }
}

function overlap(a: Rectangle, b: Rectangle): number {
  const width = Math.min(a.x + a.width, b.x + b.width) - Math.max(a.x, b.x)
  const height = Math.min(a.y + a.height, b.y + b.height) - Math.max(a.y, b.y)
  return Math.max(0, width) * Math.max(0, height)
}
