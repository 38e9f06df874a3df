/*
 * Draws context menus with their submenus inside a closed shadow root and answers with the id of
 * the chosen item, or null when the menu is dismissed. `levels` holds the open menus from the
 * outermost inwards, and a row knows its depth in it. Pointer and keyboard meet in the row's
 * `choose`, which either opens a submenu or ends the menu through `finish`. Only one menu is open
 * at a time: `closeCurrent` holds its cancel function, and showing another calls it first.
 */
import { createTypeAhead } from '../shared/typeAhead.ts'
import type { MenuIcon } from '../types.ts'
import { createLayer, element } from './elements.ts'
import type { MenuEntry } from './reports.ts'

const CSS = `
  [role=menu] {
    position: fixed; inset: auto; margin: 0; border: 0; padding: 5px; outline: none;
    min-width: 180px; max-width: 400px; max-height: calc(100vh / var(--zoom) - 8px); overflow: hidden auto;
    background: var(--sheet); color: var(--ink); border-radius: 10px; user-select: none; cursor: default;
    font: 400 var(--type-base, 14px/20px system-ui, sans-serif);
    box-shadow: var(--shadow-float, 0 0 0 1px light-dark(rgb(22 24 29 / .07), #454545), 0 12px 32px rgb(0 0 0 / .2));
    animation: appear 120ms;
  }
  @keyframes appear { from { opacity: 0 } }
  @media (prefers-reduced-motion: reduce) { [role=menu] { animation: none } }
  .row {
    display: flex; align-items: center; gap: 8px; height: 28px; padding: 0 8px; border-radius: 6px; outline: none;
  }
  .row:focus, .row[aria-expanded=true] { background: var(--hover); }
  .row[aria-disabled=true] { color: var(--ink-off); background: none; }
  .mark { flex: none; width: 16px; height: 16px; }
  .mark svg { width: 16px; height: 16px; fill: none; stroke: currentColor; stroke-width: 1.5; display: block; }
  .mark .icon { stroke-width: 1.8; stroke-linecap: round; stroke-linejoin: round; color: var(--ink-2); }
  [aria-disabled=true] .mark .icon { color: inherit; }
  .keys svg { display: block; fill: none; stroke: currentColor; stroke-width: 1.5; }
  .label { flex: auto; overflow: hidden; text-overflow: ellipsis; white-space: nowrap; }
  .keys { flex: none; padding-left: 16px; color: var(--ink-3); font-size: 0.86em; }
  [aria-disabled=true] .keys { color: inherit; }
  hr { height: 1px; border: 0; margin: 5px 8px; background: var(--rule); }
`

const TICK = 'M3.5 8.5l3 3 6-7'
const DOT = 'M8 6.5a1.5 1.5 0 1 0 0 3a1.5 1.5 0 1 0 0-3'
const ARROW = 'M6.5 4.5l3.5 3.5-3.5 3.5'
const SVG = 'http://www.w3.org/2000/svg'
const EDGE = 4
const SUBMENU_DELAY_MS = 120

/**
 * Also tells whether a menu is still the open one, since each menu has a `cancel` of its own.
 */
let closeCurrent: (() => void) | null = null

export const closeMenu = (): void => closeCurrent?.()

/** Shows a menu with its upper left corner at a point, and returns what was chosen. */
export function showMenu(
  entries: MenuEntry[],
  at: { x: number; y: number },
  /** The first entry is marked from the beginning. */
  marksFirst: boolean,
): Promise<number | null> {
  closeMenu()
  const { root, remove } = createLayer(CSS)
  // Gets the focus back when the menu goes.
  const before = document.activeElement as HTMLElement | null
  const answer = Promise.withResolvers<number | null>()
  const levels: HTMLElement[] = []
  const findByName = createTypeAhead(text => text.toLowerCase())
  let hoverTimer = 0
  let wasPressed = false

  const finish = (chosen: number | null) => {
    // Choosing and cancelling can both happen, and removing the menu may set off further events;
    // only the first call counts.
    if (closeCurrent !== cancel) return
    closeCurrent = null
    clearTimeout(hoverTimer)
    window.removeEventListener('pointerdown', onOutside, true)
    window.removeEventListener('resize', cancel)
    window.removeEventListener('blur', onWindowBlur)
    remove()
    before?.focus({ preventScroll: true })
    answer.resolve(chosen)
  }
  const cancel = () => finish(null)
  const onOutside = (event: Event) => {
    // Set by a press inside the menu too. From then on, releasing another button than the left one
    // over a row also chooses it.
    wasPressed = true
    // Outside the shadow root, an event from within the menu has the host as its target.
    if (event.target !== root.host) cancel()
  }
  // A click into a frame takes the focus out of this document; an own window of the menu does not exist.
  const onWindowBlur = () => cancel()

  const closeLevelsFrom = (depth: number) => {
    // Removes the menus at this depth and deeper, then unmarks the row that had opened them. With
    // depth 0 there is no such row, and `rowsOf` gets undefined.
    for (const level of levels.splice(depth)) level.remove()
    for (const row of rowsOf(levels[depth - 1])) row.removeAttribute('aria-expanded')
  }

  const openLevel = (
    items: MenuEntry[],
    depth: number,
    place: (menu: DOMRect) => { x: number; y: number },
  ) => {
    closeLevelsFrom(depth)
    // A manual popover lies above the page and isn't closed by the browser on outside clicks, so
    // the listeners here decide that.
    const menu = element('div', { role: 'menu', popover: 'manual', tabindex: '-1' })
    for (const item of items) menu.append(item.type === 'separator' ? element('hr') : createRow(item, depth))
    const zoom = document.documentElement.currentCSSZoom
    // The stylesheet's maximum height divides by it, so it must be set before the menu is
    // measured.
    menu.style.setProperty('--zoom', String(zoom))
    root.append(menu)
    levels.push(menu)
    menu.showPopover()
    const size = menu.getBoundingClientRect()
    const { x, y } = place(size)
    // Places are measured on the screen, and set in the page's enlarged pixels.
    menu.style.left = `${Math.max(EDGE, Math.min(x, innerWidth - size.width - EDGE)) / zoom}px`
    // In a window 768 high, a menu 200 high asked for at 700 moves up to 564, which at zoom 2 is
    // set as 282px. If it is too high to fit, the upper edge wins.
    menu.style.top = `${Math.max(EDGE, Math.min(y, innerHeight - size.height - EDGE)) / zoom}px`
    return menu
  }

  // `isAsked` is true for a click or key and false for a resting pointer; only an asked submenu
  // may cover its own menu.
  const openSubmenu = (row: HTMLElement, item: MenuEntry, depth: number, isAsked: boolean) => {
    if (row.getAttribute('aria-expanded') === 'true') return
    const box = row.getBoundingClientRect()
    // Opens to the right if it fits there, else to the left. The 5 is the menu's padding, which
    // brings the first row level with this one.
    const submenu = openLevel(item.submenu, depth + 1, size => ({
      x: box.right + size.width + EDGE <= innerWidth ? box.right : box.left - size.width,
      y: box.top - 5,
    }))
    const { left, right } = submenu.getBoundingClientRect()
    // For a row from 100 to 300 and a submenu 200 wide without room on the right, the place is
    // -100, moved to 4. It then spans 4 to 204 and covers 104 of the row.
    const covers = Math.min(right, box.right) - Math.max(left, box.left) > EDGE
    // With no room beside its menu it would come between the pointer and the next item.
    if (covers && !isAsked) return closeLevelsFrom(depth + 1)
    // Must come after `openLevel`, which clears this mark from all rows of the parent menu.
    row.setAttribute('aria-expanded', 'true')
  }

  const createRow = (item: MenuEntry, depth: number) => {
    const hasTick = item.type === 'checkbox' || item.type === 'radio'
    const mark = element('span', { class: 'mark' })
    if (item.icon) mark.append(drawIcon(item.icon))
    else if (item.checked) mark.append(drawing(item.type === 'radio' ? DOT : TICK))
    const row = element(
      'div',
      {
        class: 'row',
        role:
          item.type === 'checkbox'
            ? 'menuitemcheckbox'
            : item.type === 'radio'
              ? 'menuitemradio'
              : 'menuitem',
        tabindex: '-1',
        ...(item.enabled ? {} : { 'aria-disabled': 'true' }),
        ...(hasTick ? { 'aria-checked': String(item.checked) } : {}),
        ...(item.type === 'submenu' ? { 'aria-haspopup': 'menu' } : {}),
      },
      mark,
      element('span', { class: 'label' }, item.label),
      element('span', { class: 'keys' }, item.accelerator),
    )
    // The arrow takes the place of the keys. A checked item with an icon gets its tick there as
    // well, because the icon fills the usual place.
    if (item.type === 'submenu') row.lastElementChild?.replaceChildren(drawing(ARROW, 'mark'))
    else if (item.icon && item.checked) row.lastElementChild?.replaceChildren(drawing(TICK, 'mark'))

    const choose = () => {
      if (!item.enabled) return
      if (item.type !== 'submenu') return finish(item.id)
      openSubmenu(row, item, depth, true)
      // If hovering has already opened the submenu, the call above changes nothing and only the
      // focus moves.
      rowsOf(levels[depth + 1])[0]?.focus()
    }
    const hover = () => {
      row.focus()
      // Each row restarts the wait, so a pointer can cross other rows on its way into a submenu
      // without closing it.
      clearTimeout(hoverTimer)
      hoverTimer = window.setTimeout(() => {
        if (item.type === 'submenu' && item.enabled) openSubmenu(row, item, depth, false)
        else closeLevelsFrom(depth + 1)
      }, SUBMENU_DELAY_MS)
    }
    // A menu may open, or scroll, under a pointer that rests.
    row.addEventListener('pointerenter', () => row.addEventListener('pointermove', hover, { once: true }))
    // Near an edge the menu opens under the pointer, whose right button is still down.
    row.addEventListener('pointerup', event => (event.button === 0 || wasPressed) && choose())
    // The keyboard handler knows only elements; this event lets it reach the item behind a row.
    row.addEventListener('choose', choose)
    return row
  }

  const onKey = (event: KeyboardEvent) => {
    // Keys that the menu has no use for are held back as well, so that they don't act on the page.
    event.preventDefault()
    event.stopImmediatePropagation()
    // The innermost menu with the focus takes the key. A menu counts as containing itself, so this
    // also works before a row is marked.
    const menu = levels.findLast(level => level.contains(root.activeElement)) ?? levels[0]
    if (!menu) return
    const rows = rowsOf(menu)
    // It is -1 while the menu itself has the focus: down then goes to the first row, up to the
    // last. Both wrap around, so with three rows down leads from 2 to 0.
    const at = rows.indexOf(root.activeElement as HTMLElement)
    const focused = rows[at]
    switch (event.key) {
      case 'ArrowDown':
        return rows[(at + 1) % rows.length]?.focus()
      case 'ArrowUp':
        return rows.at(at <= 0 ? -1 : at - 1)?.focus()
      case 'Home':
        return rows[0]?.focus()
      case 'End':
        return rows.at(-1)?.focus()
      case 'ArrowRight':
        if (focused?.hasAttribute('aria-haspopup')) focused.dispatchEvent(new Event('choose'))
        return
      case 'Enter':
      case ' ':
        focused?.dispatchEvent(new Event('choose'))
        return
      case 'ArrowLeft':
      case 'Escape': {
        const depth = levels.indexOf(menu)
        if (depth > 0) {
          // Has to be found before the levels are closed, since closing removes the mark it is
          // found by.
          const opener = rowsOf(levels[depth - 1]).find(row => row.getAttribute('aria-expanded') === 'true')
          closeLevelsFrom(depth)
          opener?.focus()
        } else if (event.key === 'Escape') cancel()
        return
      }
      case 'Tab':
        return cancel()
    }
    // Names of other keys, such as 'Shift' or 'F5', are longer than one character and don't
    // search.
    if (event.key.length !== 1) return
    const labelOf = (place: number) => rows[place]!.querySelector('.label')!.textContent
    rows[findByName(event, at, rows.length, labelOf)]?.focus()
  }

  // Must be set before anything can call `finish`, which ignores a menu that isn't the current
  // one.
  closeCurrent = cancel
  root.addEventListener('keydown', event => onKey(event as KeyboardEvent), true)
  root.addEventListener('contextmenu', event => event.preventDefault())
  window.addEventListener('pointerdown', onOutside, true)
  window.addEventListener('resize', cancel)
  const menu = openLevel(entries, 0, () => at)
  ;((marksFirst && rowsOf(menu)[0]) || menu).focus()
  window.addEventListener('blur', onWindowBlur)
  return answer.promise
}

/**
 * In the order shown, without separators but with disabled rows, which can take the focus though
 * not be chosen. Submenus are siblings of their parent menu, so their rows don't mix.
 */
function rowsOf(menu: HTMLElement | undefined): HTMLElement[] {
  return menu ? [...menu.querySelectorAll<HTMLElement>('.row')] : []
}

function drawing(path: string, className = ''): SVGElement {
  // Without the SVG namespace the browser would make an unknown element that draws nothing.
  const svg = document.createElementNS(SVG, 'svg')
  svg.setAttribute('viewBox', '0 0 16 16')
  svg.setAttribute('class', className)
  const line = document.createElementNS(SVG, 'path')
  line.setAttribute('d', path)
  svg.append(line)
  return svg
}

function drawIcon({ shapes, color = '' }: MenuIcon): SVGElement {
  const svg = document.createElementNS(SVG, 'svg')
  svg.setAttribute('viewBox', '0 0 24 24')
  svg.setAttribute('class', 'icon')
  // An empty color sets nothing, which leaves the one from the stylesheet.
  svg.style.color = color
  for (const [tag, attributes] of shapes) {
    const shape = svg.appendChild(document.createElementNS(SVG, tag))
    for (const [name, value] of Object.entries(attributes)) shape.setAttribute(name, String(value))
  }
  return svg
}
