/*
 * Applies the saved layout to the outline already in the page, then unhides it. Saved numbers pass
 * through isShare, so a missing, negative or non-finite one gives way to a default.
 */
import type { BootLayout } from './bootCache.ts'

const WITH_SIDEBAR = 1270
const WITH_LIST = 800
const SIDEBAR_SHARE = 15
const MAIN_SHARE = 85
const LIST_HEIGHT = 300
/** Of columns whose width the user has chosen; others have room for their names by the style sheet. */
const LEAST_CHOSEN = { sidebar: '160px', list: '240px' }

/** Draws the outline of the inbox with the columns that the user left. */
export function showSkeleton(layout: BootLayout = {}): void {
  const skeleton = document.getElementById('qx-boot-skeleton')
  const column = (name: string) => skeleton?.querySelector<HTMLElement>(`[data-qx-col="${name}"]`)
  const sidebar = column('sidebar')
  const main = column('main')
  const list = column('list')
  const detail = column('detail')
  // Unless the whole markup is there, nothing is styled or unhidden.
  if (!skeleton || !sidebar || !main || !list || !detail) return

  const { splitter } = layout
  if (isShare(splitter?.sidebar)) sidebar.style.minWidth = LEAST_CHOSEN.sidebar
  if (isShare(splitter?.threadList)) list.style.minWidth = LEAST_CHOSEN.list
  const position = layout.detailPosition
  if (position === 'bottom' || position === 'hidden') {
    skeleton.classList.add(`qx-boot--${position}`)
    setShare(sidebar, numberOr(splitter?.sidebar, SIDEBAR_SHARE))
    setShare(main, MAIN_SHARE)
    if (position === 'bottom') list.style.height = `${numberOr(layout.bottomTopHeight, LIST_HEIGHT)}px`
  } else {
    const width = expectedWidth()
    // The two shares count only as a pair: a saved 30 beside a null falls back to 21 and 64 at
    // 1270 pixels or more, which make 100 with the sidebar's 15.
    const areBothSaved = isShare(splitter?.threadList) && isShare(splitter?.content)
    const shares = (byDefault: [number, number]) =>
      areBothSaved ? [splitter?.threadList, splitter?.content] : byDefault
    // Below 800 pixels no share is set, and the style sheet alone decides.
    if (width >= WITH_LIST) {
      const [listShare, detailShare] = shares(width >= WITH_SIDEBAR ? [21, 64] : [25.4, 74.6])
      setShare(list, listShare as number)
      setShare(detail, detailShare as number)
    }
    if (width >= WITH_SIDEBAR) setShare(sidebar, numberOr(splitter?.sidebar, SIDEBAR_SHARE))
  }

  if (layout.sidebarCollapsed === true) sidebar.style.display = 'none'
  if (layout.threadListCollapsed === true) list.style.display = 'none'
  skeleton.hidden = false
}

/** A window that will open maximised still has its normal size while it is hidden. */
function expectedWidth(): number {
  // A missing parameter becomes 0 and a malformed one NaN; neither is above 0, so the window's own
  // width is used.
  const told = Number(new URLSearchParams(location.search).get('qxw'))
  return told > 0 ? told : window.innerWidth || 0
}

function setShare(column: HTMLElement, share: number): void {
  // Shares are weights among the columns and need not add up to 100.
  column.style.flexGrow = String(share)
}

function isShare(value: unknown): value is number {
  // Zero is a valid share.
  return typeof value === 'number' && Number.isFinite(value) && value >= 0
}

function numberOr(value: unknown, byDefault: number): number {
  return isShare(value) ? value : byDefault
}
