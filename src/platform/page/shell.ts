/**
 * The shell's eyes and hands in a document: it runs in every frame of every window,
 * in a script world that the page can't reach, and before the page's own scripts.
 */
import { keyMeant } from '../shared/keyMeant.ts'
import type { KeyInput } from '../types.ts'
import { closeMenu, showMenu } from './menuView.ts'
import { showMessageBox } from './messageBoxView.ts'
import type { ClickedPlace, MenuPlace, ShellFunctions, ShellReport } from './reports.ts'
import { OPEN_EVENT } from './windowOpen.ts'
import { noteClickedWord, replaceClickedWord, takeReplacements } from './wordAtPointer.ts'

/** Only what the window's own page draws may open the menu, not a mail in a frame. */
const APPLICATION_MENU = '[data-application-menu]'
/** Chromium tells scripts nothing when a window is only moved. */
const MOVE_CHECK_MS = 1_000

declare function shellReport(text: string): void

const report = (told: ShellReport) => shellReport(JSON.stringify(told))

/** Runs the listener after all that the page has for the event, and only when none of them used it. */
function afterPage<K extends keyof WindowEventMap>(
  type: K,
  listener: (event: WindowEventMap[K]) => void,
): void {
  window.addEventListener(
    type,
    () => {
      // Added again for every event, it stands behind the listeners that the page added meanwhile.
      window.addEventListener(type, event => !event.defaultPrevented && listener(event), { once: true })
    },
    true,
  )
}

/** The page passes on what was pressed in a frame that has a process of its own, from where no report is taken. */
const isPressed = ({ isTrusted, target }: KeyboardEvent) => isTrusted || target instanceof HTMLIFrameElement

function watchKeys(): void {
  window.addEventListener(
    'keydown',
    event => {
      if (!isPressed(event)) return
      // Not left for later: a listener of the page may end the event's way.
      if (opensTools(event)) event.preventDefault()
      if (isCommandKey(event)) report({ kind: 'key', input: describeKey(event) })
    },
    true,
  )
  afterPage('keydown', event => {
    if (!isPressed(event)) return
    if (isBrowserCommand(event) || stopsLoading(event)) event.preventDefault()
    if (isCommandKey(event)) report({ kind: 'unused-key', input: describeKey(event) })
  })

  // Alt pressed and released with nothing between opens the application menu, as F10 does, but not for somebody who
  // touches it while writing: the next words would choose from it. Where the desktop moves windows by Alt and the
  // mouse, the page hears of the key alone.
  let aloneAt = ''
  const forget = () => {
    aloneAt = ''
  }
  window.addEventListener(
    'keydown',
    event => {
      aloneAt = event.key === 'Alt' && !event.repeat ? windowBounds() : ''
    },
    true,
  )
  window.addEventListener('pointerdown', forget, true)
  window.addEventListener('blur', forget)
  window.addEventListener('keyup', event => {
    if (event.key !== 'Alt' || aloneAt !== windowBounds()) return
    event.preventDefault()
    if (!isText(event.composedPath()[0])) report({ kind: 'application-menu' })
  })
}

function isCommandKey(event: KeyboardEvent): boolean {
  // AltGr types characters, and Windows reports it as Ctrl and Alt.
  if (event.getModifierState('AltGraph') || event.isComposing) return false
  return event.ctrlKey || event.metaKey || event.altKey || /^F\d+$/.test(event.key)
}

function describeKey(event: KeyboardEvent): KeyInput {
  const { code, ctrlKey, metaKey, shiftKey, altKey } = event
  return {
    type: 'keyDown',
    key: keyMeant(event),
    code,
    control: ctrlKey,
    meta: metaKey,
    shift: shiftKey,
    alt: altKey,
  }
}

/** The developer tools would read what the lock screen hides. */
function opensTools({ key, code, ctrlKey, metaKey, shiftKey, altKey }: KeyboardEvent): boolean {
  if (key === 'F12' || (key === 'Escape' && shiftKey)) return true
  const isChord = (ctrlKey && shiftKey && !altKey) || (metaKey && altKey)
  return isChord && (/^Key[IJC]$/.test(code) || /^[ijc]$/i.test(key))
}

/** What the browser would do with the key has no place in a window of the app, except editing text. */
function isBrowserCommand(event: KeyboardEvent): boolean {
  // On a keyboard without Latin letters the browser goes by the key's place.
  const key = (/^[^\0-\u024f]$/.test(event.key) ? event.code.replace(/^Key/, '') : event.key).toLowerCase()
  // Shift+F10 is the menu key of keyboards that have none.
  if (key === 'f10' && event.shiftKey) return false
  if (/^f\d+$|^browser/.test(key)) return true
  if (!isCommandKey(event)) return false
  const isMac = navigator.platform.startsWith('Mac')
  // On a Mac, Option types characters and moves by words, and Control with a letter moves and deletes in a text.
  if (isMac && !event.metaKey) return !/^[a-z]$/.test(key) && event.ctrlKey && key.length === 1
  if (!event.ctrlKey && !event.metaKey) return /^(.|arrowleft|arrowright|home)$/.test(key)
  // Outside a text it would change the one that was edited last, also behind a dialog.
  if ('yz'.includes(key) && !isText(event.composedPath()[0])) return true
  if (event.shiftKey) return (key.length === 1 && !'vz'.includes(key)) || /^(tab|page|delete)/.test(key)
  if ('acvxyz'.includes(key)) return false
  if ('biu'.includes(key)) return !isContentEditable(event.composedPath()[0])
  return key.length === 1 || /^(tab|page)/.test(key)
}

/** A page that lacks a part would stay blank. */
function stopsLoading({ key }: KeyboardEvent): boolean {
  const isFirstDocument = window === window.top && !location.protocol.startsWith('http')
  return key === 'Escape' && (isFirstDocument || document.readyState !== 'complete')
}

let isMenuByKey = false

function watchPointer(): void {
  // The browser would go back and forward with the mouse's side buttons, and zoom with Ctrl and the wheel.
  window.addEventListener('mouseup', event => event.button > 2 && event.preventDefault(), true)
  const refuseZoom = (event: WheelEvent) => event.ctrlKey && event.preventDefault()
  window.addEventListener('wheel', refuseZoom, { capture: true, passive: false })
  // On a dark desktop the browser does not ask the first window's listener.
  const guardRoot = () =>
    document.documentElement.addEventListener('wheel', refuseZoom, { capture: true, passive: false })
  document.addEventListener('readystatechange', guardRoot, { once: true })

  window.addEventListener(
    'contextmenu',
    ({ button, ctrlKey, screenX, screenY }) => {
      // On a Mac, Control makes a click with the first button a right-click.
      isMenuByKey = button !== 2 && !ctrlKey
      report({ kind: 'pointer', screenX, screenY })
    },
    true,
  )
  afterPage('contextmenu', event => {
    event.preventDefault()
    report({ kind: 'context-menu', context: describePlace(event) })
  })

  const openLink = (event: MouseEvent) => {
    const link = event.composedPath().find(node => node instanceof HTMLAnchorElement)
    if (!link?.href) return
    const opensWindow =
      event.button === 1 ||
      event.ctrlKey ||
      event.metaKey ||
      event.shiftKey ||
      !/^(_self|_top|_parent)?$/i.test(link.target)
    if (!opensWindow) return
    event.preventDefault()
    report({ kind: 'open', url: link.href })
  }
  afterPage('click', openLink)
  afterPage('auxclick', event => event.button === 1 && openLink(event as MouseEvent))
}

function watchMenuButton(): void {
  afterPage('click', event => {
    const target = event.composedPath()[0]
    if (target instanceof Element && target.closest(APPLICATION_MENU)) report({ kind: 'application-menu' })
  })
}

function describePlace(event: MouseEvent): ClickedPlace {
  const target = event.composedPath()[0]
  const isField = isTextField(target)
  const isEditable = isField ? !target.readOnly && !target.disabled : isContentEditable(target)
  return {
    selectionText: isField
      ? target.value.slice(target.selectionStart ?? 0, target.selectionEnd ?? 0)
      : String(getSelection()),
    isEditable,
    word: noteClickedWord(event),
  }
}

const isTextField = (target: EventTarget | null | undefined) =>
  target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement

const isText = (target: EventTarget | undefined) => isTextField(target) || isContentEditable(target)

function isContentEditable(target: EventTarget | undefined): boolean {
  return target instanceof HTMLElement && target.isContentEditable
}

const windowBounds = () => `${screenX} ${screenY} ${outerWidth} ${outerHeight}`

function watchWindow(): void {
  let known = windowBounds()
  const check = () => {
    if (windowBounds() === known) return
    known = windowBounds()
    report({ kind: 'moved' })
  }
  window.addEventListener('resize', check)
  document.addEventListener('visibilitychange', () => report({ kind: 'moved' }))
  setInterval(check, MOVE_CHECK_MS)

  window.addEventListener('beforeunload', event => {
    hasHeldClose = isHeldOpen && !isNavigating
    if (hasHeldClose) event.preventDefault()
  })

  const dark = matchMedia('(prefers-color-scheme: dark)')
  dark.addEventListener('change', () => report({ kind: 'appearance', isDark: dark.matches }))
}

/** The main process decides about every request; addresses without one must be refused right here. */
function watchNavigation(): void {
  const passes = window === window.top ? /^(https?|file):/ : /^(https?|file|about):/
  navigation.addEventListener('navigate', event => {
    const { url, sameDocument } = event.destination
    if (sameDocument) return
    if (!passes.test(url)) {
      event.preventDefault()
      report({ kind: 'refused-navigation', url })
      return
    }
    // The question whether the document may be left follows at once.
    isNavigating = true
    setTimeout(() => {
      isNavigating = false
    })
  })
  window.addEventListener(OPEN_EVENT, event => {
    report({ kind: 'open', url: String((event as CustomEvent<string>).detail) })
  })
}

function watchFocus(): void {
  // The window may have got or lost it while the document before this one was there.
  if (window === window.top) setTimeout(tellFocus)
  window.addEventListener('focus', () => report({ kind: 'focus', focused: true }))
  // The focus may only have gone into a frame of this window.
  window.addEventListener('blur', () => setTimeout(tellFocus))
}

function tellFocus(): void {
  // The browser may run this script before it has put `shellReport` beside it.
  if (typeof shellReport === 'undefined') setTimeout(tellFocus)
  else report({ kind: 'focus', focused: document.hasFocus() })
}

let isNavigating = false

// How far the content lies from the window's corner shows with every movement over it.
let contentLeft = 0
let contentTop = 0

function pointOf(place: MenuPlace): { x: number; y: number } {
  if (place === 'application') {
    const box = document.querySelector(APPLICATION_MENU)?.getBoundingClientRect()
    return box ? { x: box.left, y: box.bottom + 4 } : { x: 0, y: 0 }
  }
  return { x: place.screenX - screenX - contentLeft, y: place.screenY - screenY - contentTop }
}

let isHeldOpen = false
let hasHeldClose = false
const pagesAhead = new Map<string, HTMLScriptElement>()
let blocker: HTMLDialogElement | null = null

const shell: ShellFunctions = {
  holdOpen(isHeld) {
    isHeldOpen = isHeld
  },
  takeHeldClose() {
    const wasHeld = hasHeldClose
    hasHeldClose = false
    return wasHeld
  },
  loadAhead(url, isWanted) {
    pagesAhead.get(url)?.remove()
    pagesAhead.delete(url)
    if (!isWanted) return
    const rules = document.createElement('script')
    rules.type = 'speculationrules'
    rules.textContent = JSON.stringify({
      prerender: [{ urls: [url], target_hint: '_blank', eagerness: 'immediate' }],
    })
    pagesAhead.set(url, rules)
    document.head.append(rules)
  },
  showMenu: (entries, place) => showMenu(entries, pointOf(place), isMenuByKey && place !== 'application'),
  closeMenu,
  showMessageBox,
  block(blocked) {
    if (blocked === (blocker !== null)) return
    if (blocker) {
      // Closing gives the focus back; removing alone would lose it.
      blocker.close()
      blocker.remove()
      blocker = null
      return
    }
    blocker = document.createElement('dialog')
    blocker.style.cssText = 'opacity: 0; pointer-events: none'
    blocker.addEventListener('cancel', event => event.preventDefault())
    document.documentElement.append(blocker)
    blocker.showModal()
  },
  replaceWord: replaceClickedWord,
}

watchKeys()
watchPointer()
watchNavigation()
watchFocus()
if (window !== window.top) takeReplacements()
if (window === window.top) {
  Object.assign(globalThis, { shell })
  watchWindow()
  watchMenuButton()
  window.addEventListener('end-frames', () => report({ kind: 'end-frames' }))
  window.addEventListener(
    'pointermove',
    event => {
      contentLeft = event.screenX - event.clientX - screenX
      contentTop = event.screenY - event.clientY - screenY
    },
    { capture: true, passive: true },
  )
}
