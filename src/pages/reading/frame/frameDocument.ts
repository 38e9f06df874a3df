import { QUOTED } from './quotedHistory.ts'

/** Nothing that a mail's own styles say is above what is important in the first layer. */
const BASE_STYLES = `
@layer {
  html, body, [data-part] > div { height: auto !important; min-height: 0 !important; max-height: none !important }
  html { overflow: auto hidden !important }
}
html { scrollbar-width: thin }
:where(html) { font: 0.9375em / 1.6 system-ui, sans-serif; color: var(--mail-text); color-scheme: light dark }
:where(body) { position: relative; margin: 0; display: flow-root; overflow-wrap: break-word }
:where(.letter body) { max-width: 43rem }
:where(.letter :is(body, [data-part="0"] > div) > :first-child) { margin-top: 0 }
:where(.letter body > :last-child) { margin-bottom: 0 }
:where(.letter :is(body, p, div, li, blockquote):not([dir], [dir] *, [style*=direction], [style*=direction] *)) { unicode-bidi: plaintext }
:where(.plain body) { white-space: pre-wrap }
:where(img) { max-width: 100% }
:where(img[width][height]) { object-fit: contain }
:where(a:any-link) { color: var(--mail-link) }
:where(pre) { white-space: pre-wrap }
:where(blockquote) { margin: 8px 0; padding-inline-start: 12px; border-inline-start: 2px solid var(--mail-line) }
:not(table) { border-collapse: separate !important }
html.folded [data-history] { display: none !important }`

/** Those that the sender put there himself, or also those of the mails that he quotes. */
export type ShownPictures = 'none' | 'own' | 'all'

/** In place of the browser's mark for a broken picture. One with a description shows that instead. */
const HELD_BACK_PICTURES = `
:where(img:is([src^="http" i], [src^="//"]):is([alt=""], :not([alt]))) {
  content: url("data:image/gif;base64,R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7");
  background: rgb(127 127 127 / 0.12)
}
:where(body[background^="http" i]:not([bgcolor])) { color: var(--mail-text) }`

/**
 * The empty document of a mail's frame. Its policy is what keeps a mail from requesting anything, however its HTML got
 * past the cleaning; a frame can't loosen it later. `script` is the only one that may run there.
 */
export function frameDocument({
  remotePictures,
  script,
}: {
  remotePictures: ShownPictures
  script: string | null
}): string {
  const policy = [
    "default-src 'none'",
    `script-src ${script ?? "'none'"}`,
    "style-src 'unsafe-inline'",
    `img-src data:${remotePictures === 'none' ? '' : ' https: http:'}`,
    'font-src data:',
    "base-uri 'none'",
    "form-action 'none'",
  ].join('; ')
  const heldBack = { none: HELD_BACK_PICTURES, own: `:where(${QUOTED}) { ${HELD_BACK_PICTURES} }`, all: '' }
  const styles = BASE_STYLES + heldBack[remotePictures]
  return `<!doctype html><meta http-equiv="Content-Security-Policy" content="${policy}"><style>${styles}</style>${
    script ? `<script src="${script}"></script>` : ''
  }`
}

/** What a mail takes from the app around it. */
export interface Look {
  text: string
  link: string
  line: string
  colorScheme: string
  fontSize: string
}

export function lookOfPage(): Look {
  const page = getComputedStyle(document.documentElement)
  const token = (name: string) => page.getPropertyValue(name)
  return {
    text: token('--text'),
    link: token('--accent-text'),
    line: token('--line'),
    colorScheme: page.colorScheme,
    fontSize: page.fontSize,
  }
}

const ON_PAPER = { text: '#16181d', link: '#1a4fc4', line: '#c8ccd4' }

/** A letter takes the app's colors. A mail with a look of its own lies on white in both themes, as its sender saw it. */
export function styleFrame(root: HTMLElement, hasOwnLook: boolean, look: Look): void {
  root.classList.toggle('letter', !hasOwnLook)
  root.style.colorScheme = hasOwnLook ? 'only light' : look.colorScheme
  root.style.fontSize = `calc(${look.fontSize} * 0.9375)`
  setColors(root, hasOwnLook ? ON_PAPER : look)
}

/** While text is copied: it takes its colors along, and other programs show it on white. */
export const colorForCopying = (root: HTMLElement): void => setColors(root, ON_PAPER)

function setColors(root: HTMLElement, { text, link, line }: typeof ON_PAPER): void {
  for (const [name, color] of Object.entries({ text, link, line }))
    root.style.setProperty(`--mail-${name}`, color)
}
