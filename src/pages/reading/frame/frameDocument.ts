/** Nothing that a mail's own styles say is above what is important in the first layer. */
const BASE_STYLES = `
@layer {
  html, body, [data-part] > div { height: auto !important; min-height: 0 !important; max-height: none !important }
  html { overflow: auto hidden !important }
}
html { scrollbar-width: thin }
:where(html) { font: 0.9375em / 1.6 system-ui, sans-serif; color: var(--mail-text) }
:where(body) { position: relative; margin: 0; display: flow-root; overflow-wrap: break-word }
:where(.letter body) { max-width: 43rem }
:where(.letter :is(body, [data-part="0"] > div, body > mail-content:first-child) > :first-child) { margin-top: 0 }
:where(.letter body > :last-child) { margin-bottom: 0 }
:where(.letter :is(body, p, div, li, blockquote):not([dir], [dir] *, [style*=direction], [style*=direction] *)) { unicode-bidi: plaintext }
:where(.plain body) { white-space: pre-wrap }
:where(img) { max-width: 100% }
:where(img[width][height]) { object-fit: contain }
:where(a:any-link) { color: var(--mail-link) }
:where(pre) { white-space: pre-wrap }
:where(blockquote) { margin: 8px 0; padding-inline-start: 12px; border-inline-start: 2px solid var(--mail-line) }
:not(table) { border-collapse: separate !important }
svg { all: initial !important; display: block !important; width: 0 !important; height: 0 !important }
[data-goes-on] { border-inline-end: 0 !important; padding-inline-end: 0 !important; margin-inline-end: 0 !important }
[data-went-on] { border-inline-start: 0 !important; padding-inline-start: 0 !important; margin-inline-start: 0 !important; counter-increment: none !important }
table[data-goes-below] { height: auto !important; border-block-end: 0 !important; margin-block-end: 0 !important; padding-block-end: 0 !important; border-end-start-radius: 0 !important; border-end-end-radius: 0 !important }
table[data-went-below] { height: auto !important; border-block-start: 0 !important; padding-block-start: 0 !important; border-start-start-radius: 0 !important; border-start-end-radius: 0 !important }
[data-goes-on]::after, [data-went-on]::before { content: none !important }
html.folded [data-history] { display: none !important }`

/** In place of the browser's mark for a broken picture. One with a description shows that instead. */
const HELD_BACK_PICTURES = `
:where(img:is([src^="http" i], [src^="//"], [data-held-back]):is([alt=""], :not([alt]))) {
  content: url("data:image/gif;base64,R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7");
  background: rgb(127 127 127 / 0.12)
}
:where(body[background^="http" i]:not([bgcolor])) { color: var(--mail-text) }`

/**
 * The empty document of a mail's frame. Its policy is what keeps a mail from requesting anything,
 * however its HTML got past the cleaning; a frame can't loosen it later.
 */
export function frameDocument(withRemotePictures: boolean): string {
  const policy = [
    "default-src 'none'",
    "style-src 'unsafe-inline'",
    `img-src data:${withRemotePictures ? ' https: http:' : ''}`,
    'font-src data:',
    "base-uri 'none'",
    "form-action 'none'",
  ].join('; ')
  return `<!doctype html><meta http-equiv="Content-Security-Policy" content="${policy}"><style>${BASE_STYLES}${withRemotePictures ? '' : HELD_BACK_PICTURES}</style>`
}

const ON_PAPER = { text: '#16181d', link: '#1a4fc4', line: '#c8ccd4' }

/** A letter takes the app's colors. A mail with a look of its own lies on white in both themes, as its sender saw it. */
export function styleFrame(root: HTMLElement, hasOwnLook: boolean): void {
  const page = getComputedStyle(document.documentElement)
  const token = (name: string) => page.getPropertyValue(name)
  const colors = hasOwnLook
    ? ON_PAPER
    : { text: token('--text'), link: token('--accent-text'), line: token('--line') }
  root.classList.toggle('letter', !hasOwnLook)
  root.classList.toggle('paper', hasOwnLook)
  root.style.colorScheme = hasOwnLook ? 'only light' : page.colorScheme
  root.style.fontSize = `calc(${page.fontSize} * 0.9375)`
  setColors(root, colors)
}

/** While text is copied: it takes its colors along, and other programs show it on white. */
export const colorForCopying = (root: HTMLElement): void => setColors(root, ON_PAPER)

function setColors(root: HTMLElement, colors: typeof ON_PAPER): void {
  for (const [name, color] of Object.entries(colors)) root.style.setProperty(`--mail-${name}`, color)
}
