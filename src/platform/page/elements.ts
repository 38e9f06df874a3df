/** Makes an element with its attributes and content. */
export function element<K extends keyof HTMLElementTagNameMap>(
  tag: K,
  attributes: Record<string, string> = {},
  ...content: (Node | string)[]
): HTMLElementTagNameMap[K] {
  const made = document.createElement(tag)
  for (const [name, value] of Object.entries(attributes)) made.setAttribute(name, value)
  made.append(...content)
  return made
}

/**
 * A place for the shell's own elements that the page's scripts and styles can't reach.
 * It goes into the page's open dialog, if there is one, since everything outside takes no input.
 */
export function createLayer(css: string): { root: ShadowRoot; remove: () => void } {
  const host = element('div')
  const root = host.attachShadow({ mode: 'closed' })
  const sheet = new CSSStyleSheet()
  sheet.replaceSync(BASE + css)
  root.adoptedStyleSheets = [sheet]
  const dialogs = document.querySelectorAll('dialog:modal')
  ;(dialogs[dialogs.length - 1] ?? document.documentElement).append(host)
  return { root, remove: () => host.remove() }
}

// The page's own tokens where it has them, so menus follow its theme and accent.
const BASE = `
  :host {
    all: initial;
    color-scheme: inherit;
    --sheet: var(--raised, light-dark(#ffffff, #2a2a2a));
    --ink: var(--text, light-dark(#16181d, #f0f0f0));
    --ink-2: var(--text-2, light-dark(#454b57, #c9c9c9));
    --ink-3: var(--text-3, light-dark(#5c6370, #a8a8a8));
    --ink-off: var(--text-off, light-dark(#a3a8b2, #6b6b6b));
    --rule: var(--line, light-dark(#e5e7eb, #404040));
    --hover: var(--selected, light-dark(rgb(79 70 229 / .10), rgb(129 120 240 / .17)));
    --ring: var(--focus, light-dark(#4f46e5, #8f86f5));
  }
  * { box-sizing: border-box; font: inherit; color: inherit; }
  @media (forced-colors: active) {
    :is([role=menu], dialog, button) { outline: 1px solid !important; }
    .row:is(:focus, [aria-expanded=true]) { outline: 2px solid Highlight !important; outline-offset: -2px; }
    button:focus-visible { outline: 3px solid Highlight !important; }
  }
`
