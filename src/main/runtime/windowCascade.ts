import type { AppWindow, Rectangle } from '#platform/types.ts'

const STEP = 24
const MAX_STEPS = 50

interface WindowSize {
  width: number
  height: number
  minWidth?: number
  minHeight?: number
}

/**
 * Where a new window opens next to the open ones of its kind, oldest first; null for the middle
 * of the screen. One that is not shown yet counts, so two quick clicks do not stack two windows.
 */
export function nextWindowPlacement(
  windows: readonly AppWindow[],
  size: WindowSize,
  workAreaFor: (bounds: Rectangle) => Rectangle,
): Rectangle | null {
  try {
    const open = windows.filter(window => !window.isDestroyed())
    const reference = open.findLast(window => !window.isMinimized())?.getNormalBounds()
    return reference
      ? cascadePosition(
          reference,
          size,
          workAreaFor(reference),
          open.map(window => window.getBounds()),
        )
      : null
  } catch (error) {
    console.warn('[windowCascade] no placement, the window opens centred:', error)
    return null
  }
}

/** One step down and to the right, inside the work area and on no occupied corner. */
export function cascadePosition(
  reference: Rectangle,
  size: WindowSize,
  area: Rectangle,
  occupied: readonly { x: number; y: number }[],
): Rectangle {
  const width = Math.round(Math.max(Math.min(size.width, area.width), size.minWidth ?? 0))
  const height = Math.round(Math.max(Math.min(size.height, area.height), size.minHeight ?? 0))
  let x = Math.round(Math.max(reference.x + STEP, area.x))
  let y = Math.round(Math.max(reference.y + STEP, area.y))
  for (let tries = 0; tries < MAX_STEPS; tries++, x += STEP, y += STEP) {
    if (x + width > area.x + area.width || y + height > area.y + area.height) ({ x, y } = area)
    if (!occupied.some(corner => corner.x === x && corner.y === y)) break
  }
  return { x, y, width, height }
}
