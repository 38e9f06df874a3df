import { computed, onScopeDispose, reactive, ref, watch } from 'vue'
import { useAppSettings } from '#pages/composables/useAppSettings.ts'

/** Where the reading pane stands. */
type PanePosition = 'right' | 'bottom' | 'hidden'
export type Column = 'sidebar' | 'list'

export const HEADER_HEIGHT = 55
const BAND = 12
/** With the pane at the right, a narrower window leaves the column out. A screen of 1280 px may lose some to a frame. */
const ROOM_FOR = { sidebar: 1270, list: 800 }
/** With less, as in an enlarged page, list and pane would hide each other if one lay below the other. */
const LEAST_HEIGHT_FOR_BOTTOM = 420
const MIN = { sidebar: 160, list: 240, pane: 450, listHeight: 120, paneHeight: 160 }
/** Shares of the width. Beside the sidebar, list and pane together have 85 when they lie one above the other. */
const SHARES = { sidebar: 15, list: 21, pane: 64 }
const SHARES_WITHOUT_SIDEBAR = { list: 25.4, pane: 74.6 }
const MAIN_SHARE = 85
/** Until the user chooses a width, the app's own names fit in nearly every language. */
const FOR_NAMES = { sidebar: 248, list: 320 }
const LIST_HEIGHT = 300
/** The reading pane's content: its greatest width, and the least room at its sides. */
const READING = { width: 896, padding: 32 }
const SEARCH_WIDTH = 288
const SEARCH_GAP = 37
const COLLAPSED = { sidebar: 'layout.sidebarCollapsed', list: 'layout.threadListCollapsed' } as const

/** The geometry of the main window: what the user chose, as far as the window has room for it. */
export function useColumns() {
  const { getSettingsValueSync: setting, saveSettingsValue } = useAppSettings()
  const size = reactive(windowSize())
  const observer = new ResizeObserver(() => Object.assign(size, windowSize()))
  observer.observe(document.body)
  onScopeDispose(() => observer.disconnect())

  const savedShare = (name: string) => numberOr(setting(`layout.splitterWidths.${name}`), null)
  const savedShares = () => ({
    sidebar: savedShare('sidebar'),
    list: savedShare('threadList'),
    pane: savedShare('content'),
  })
  const savedHeight = () => numberOr(setting('layout.bottomLayoutTopHeight'), LIST_HEIGHT)
  const own = reactive(savedShares())
  const ownHeight = ref(savedHeight())
  // Imported settings bring others.
  watch(
    () => JSON.stringify([savedShares(), savedHeight()]),
    () => {
      Object.assign(own, savedShares())
      ownHeight.value = savedHeight()
    },
  )

  const position = computed<PanePosition>(() => {
    const chosen = setting('emailDetail.position')
    const isPossible = chosen === 'hidden' || (chosen === 'bottom' && size.height >= LEAST_HEIGHT_FOR_BOTTOM)
    return isPossible ? chosen : 'right'
  })
  const hasRoomFor = (column: Column) =>
    position.value === 'right'
      ? size.width >= ROOM_FOR[column]
      : column === 'list' || size.width >= least.value.sidebar + MIN.pane
  const isShown = (column: Column) => hasRoomFor(column) && setting(COLLAPSED[column]) !== true

  const shares = computed(() => {
    const { list, pane } = hasRoomFor('sidebar') ? SHARES : SHARES_WITHOUT_SIDEBAR
    const isPairSaved = own.list !== null && own.pane !== null
    const pair = isPairSaved ? { list: own.list!, pane: own.pane! } : { list, pane }
    const sheet = position.value === 'right' ? pair.list + pair.pane : MAIN_SHARE
    return { sidebar: own.sidebar ?? SHARES.sidebar, ...pair, sheet }
  })

  const least = computed(() => ({
    sidebar: own.sidebar === null ? FOR_NAMES.sidebar : MIN.sidebar,
    list: own.list === null ? FOR_NAMES.list : MIN.list,
  }))

  /** Each divider's place in the window, and between which places it can stand. */
  const dividers = computed(() => {
    const { sidebar, list, pane, sheet } = shares.value
    const { width, height } = size
    const sidebarShare = (width * sidebar) / (sidebar + sheet)
    const sidebarEnd = isShown('sidebar') ? Math.max(sidebarShare, least.value.sidebar) : 0
    const highest = height - HEADER_HEIGHT - BAND - MIN.paneHeight
    return {
      sidebar: { at: sidebarEnd, min: MIN.sidebar, max: width / 3 },
      list: {
        at: sidebarEnd + Math.max(((width - sidebarEnd) * list) / (list + pane), least.value.list),
        min: sidebarEnd + MIN.list,
        max: width - MIN.pane,
      },
      height: {
        at: HEADER_HEIGHT + Math.max(Math.min(ownHeight.value, highest), MIN.listHeight),
        min: HEADER_HEIGHT + MIN.listHeight,
        max: HEADER_HEIGHT + highest,
      },
    }
  })

  /** The toolbar's icons begin above the avatars of the reading pane. */
  const toolbarAt = computed(() => {
    const { sidebar, list } = dividers.value
    if (position.value !== 'right' || !isShown('list')) return sidebar.at + SEARCH_WIDTH + READING.padding
    return list.at + Math.max((size.width - list.at - READING.width) / 2, READING.padding) - 7
  })

  /** The search field ends with the list. */
  const searchEnd = computed(() =>
    position.value === 'right' && isShown('list') ? dividers.value.list.at : toolbarAt.value - SEARCH_GAP,
  )

  function moveDivider(name: 'sidebar' | 'list' | 'height', to: number): void {
    const { min, max } = dividers.value[name]
    const at = Math.max(Math.min(to, max), min)
    const { list, pane, sheet } = shares.value
    if (name === 'height') {
      ownHeight.value = at - HEADER_HEIGHT
    } else if (name === 'list') {
      const start = isShown('sidebar') ? dividers.value.sidebar.at : 0
      own.list = ((list + pane) * (at - start)) / (size.width - start)
      own.pane = list + pane - own.list
    } else {
      own.sidebar = (sheet * at) / (size.width - at)
    }
  }

  function keepDividers(): void {
    const { sidebar, list, pane } = own
    saveSettingsValue('layout.splitterWidths', { sidebar, threadList: list, content: pane })
    saveSettingsValue('layout.bottomLayoutTopHeight', ownHeight.value)
  }

  function collapse(column: Column, isCollapsed: boolean): void {
    saveSettingsValue(COLLAPSED[column], isCollapsed)
  }

  return {
    position,
    shares,
    least,
    dividers,
    toolbarAt,
    searchEnd,
    hasRoomFor,
    isShown,
    moveDivider,
    keepDividers,
    collapse,
  }
}

/** In the pixels of the style sheet, which the page's zoom makes larger or smaller. */
function windowSize() {
  const zoom = document.documentElement.currentCSSZoom
  return { width: window.innerWidth / zoom, height: window.innerHeight / zoom }
}

function numberOr<Default>(value: unknown, byDefault: Default): number | Default {
  return typeof value === 'number' && Number.isFinite(value) && value >= 0 ? value : byDefault
}
