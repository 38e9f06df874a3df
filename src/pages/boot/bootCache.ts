import { isRecord } from '#main/foundation/isRecord.ts'
import { type Appearance, appearanceOf } from '#pages/theme/appearance.ts'

export interface BootLayout {
  detailPosition?: 'right' | 'bottom' | 'hidden'
  sidebarCollapsed?: boolean
  threadListCollapsed?: boolean
  /** Column shares in percent. */
  splitter?: { sidebar: number | null; threadList: number | null; content: number | null }
  /** Height of the list above the reading pane, in pixels. */
  bottomTopHeight?: number
}

/** What the first frame of a page needs before the main process has answered anything. */
export interface BootCache extends Appearance {
  v: 1
  layout?: BootLayout
  /** The inbox has been shown before, so its outline may stand in for it. */
  inboxSeen?: boolean
  /** The next start opens on the lock screen. */
  masterPasswordLock?: boolean
}

const KEY = 'qx.boot'
const MIN_LIST_HEIGHT = 100

export function readBootCache(): BootCache | undefined {
  try {
    const cache: unknown = JSON.parse(localStorage.getItem(KEY) ?? 'null')
    return isRecord(cache) && cache.v === 1 ? (cache as unknown as BootCache) : undefined
  } catch {
    return undefined
  }
}

/** All windows share the cache; a field that the patch leaves out stays as it is. */
export function writeBootCache(patch: Omit<BootCache, 'v'>): void {
  if (!isRecord(patch) || Object.keys(patch).length === 0) return
  const current = readBootCache()
  const next = { ...current, ...patch, v: 1 }
  if (patch.layout) next.layout = { ...current?.layout, ...patch.layout }
  try {
    localStorage.setItem(KEY, JSON.stringify(next))
  } catch {
    // Without it the next start shows its defaults for a moment.
  }
}

export function syncBootCacheFromAppSettings(appSettings: unknown): void {
  if (!isRecord(appSettings)) return
  const layout = layoutOf(appSettings)
  writeBootCache({
    ...appearanceOf(appSettings.theme, appSettings.accentColor, field(appSettings.ui, 'fontSize')),
    ...(Object.keys(layout).length > 0 && { layout }),
  })
}

function layoutOf(appSettings: Record<string, unknown>): BootLayout {
  const layout: BootLayout = {}
  const position = field(appSettings.emailDetail, 'position')
  if (position === 'right' || position === 'bottom' || position === 'hidden') layout.detailPosition = position

  const saved = appSettings.layout
  if (!isRecord(saved)) return layout
  if (typeof saved.sidebarCollapsed === 'boolean') layout.sidebarCollapsed = saved.sidebarCollapsed
  if (typeof saved.threadListCollapsed === 'boolean') layout.threadListCollapsed = saved.threadListCollapsed
  if (isRecord(saved.splitterWidths)) {
    const { sidebar, threadList, content } = saved.splitterWidths
    layout.splitter = {
      sidebar: numberOrNull(sidebar),
      threadList: numberOrNull(threadList),
      content: numberOrNull(content),
    }
  }
  const height = numberOrNull(saved.bottomLayoutTopHeight)
  if (height !== null && height > MIN_LIST_HEIGHT) layout.bottomTopHeight = height
  return layout
}

function numberOrNull(value: unknown): number | null {
  return typeof value === 'number' && Number.isFinite(value) ? value : null
}

function field(parent: unknown, name: string): unknown {
  return isRecord(parent) ? parent[name] : undefined
}
