import { colorOf } from './mailParts.ts'
import { QUOTED } from './quotedHistory.ts'

const PAPER = { text: '#16181d', link: '#1a4fc4', line: '#c8ccd4', colorScheme: 'only light' }

/** Nothing that a mail's own styles say is above what is important in the first layer. */
const BASE_STYLES = `
@layer {
  html, body, [data-part] > div { height: auto !important; min-height: 0 !important; max-height: none !important }
  html { overflow: auto hidden !important }
}
html { scrollbar-width: thin }
:where(html) { font: 0.9375em system-ui, sans-serif; color: var(--mail-text); color-scheme: light dark }
:where(body) { position: relative; display: flow-root; overflow-wrap: break-word }
:where(.letter body) { max-width: 43rem; margin: 0; line-height: 1.6 }
/* Lines keep the height of their paragraph's letters, also where smaller ones stand in them. */
:where(.letter:has(font[size], span[style*="font-size"]) body) { line-height: 1.4 }
:where(.letter :is(body, [data-part="0"] > div) > :first-child) { margin-top: 0 }
:where(.letter body > :last-child) { margin-bottom: 0 }
:where(.letter :is(body, p, div, li, blockquote):not([dir]:not([data-turned]), [dir]:not([data-turned]) *, [style*=direction], [style*=direction] *)) { unicode-bidi: plaintext }
:where(.plain body) { white-space: pre-wrap }
:where(img) { max-width: 100% }
/* A column is as wide as the pictures in it, and they would shrink before it. */
:where(td img, th img) { max-width: 100vw }
/* One that is cut into slices would fall apart. */
:where(table:has(> * > tr > td + td > img[width], > * > tr > td + td > a > img[width]) > * > tr > td img[width]) { max-width: none }
:where(.letter img:not([width="1"], [height="1"], [data-emoji])) { background: light-dark(transparent, #fff); color: light-dark(currentcolor, ${PAPER.text}) }
:where(a:any-link) { color: var(--mail-link) }
:where(pre) { white-space: pre-wrap }
:where(:is(code, kbd, pre, samp, tt):not(pre *)) { font-size: 0.875em }
:where(div) { max-width: 100vw }
:where(hr) { box-sizing: border-box }
:where([data-button]) { display: inline-block; padding: 1px 6px; border: 2px outset; text-align: center }
:where(blockquote) { margin: 8px 0; padding-inline-start: 12px; border-inline-start: 2px solid var(--mail-line) }
:not(table) { border-collapse: separate !important }
[data-page] { --mail-text: ${PAPER.text}; --mail-link: ${PAPER.link}; --mail-line: ${PAPER.line};
  color-scheme: only light; color: var(--mail-text); background: #fff; padding: 12px; border-radius: 6px;
  width: fit-content; min-width: 100%; max-width: none; box-sizing: border-box }
:where([data-code]) { color-scheme: only light; margin: 12px; background: #fff; outline: 12px solid #fff }
:where([data-colored]) { --mail-text: ${PAPER.text}; color-scheme: only light; color: var(--mail-text) }
[data-wide] { zoom: var(--table-zoom) }
html.folded [data-history] { display: none !important }`

/** Those that the sender put there himself, or also those of the mails that he quotes. */
export type ShownPictures = 'none' | 'own' | 'all'

/** In place of the browser's mark for a broken picture. One with a description shows that instead. */
const HELD_BACK_PICTURES = `
:where(img:is([src^="http" i], [src^="//"])) { background: none; color: inherit }
:where(img:is([src^="http" i], [src^="//"]):not([height]:not([height="auto" i]), [style*="aspect-ratio"])) { max-height: 3lh }
:where(img:is([src^="http" i], [src^="//"]):is([alt=""], :not([alt]))) {
  content: url("data:image/gif;base64,R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7");
  background: rgb(127 127 127 / 0.12);
  aspect-ratio: attr(width type(<number>)) / attr(height type(<number>))
}
:where(body[background^="http" i]:not([bgcolor])) { color: var(--mail-text) }
:where([background^="http" i]:not(body, [bgcolor], [style*="background:"], [style*="background-color"])) { background-color: #767676 }`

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

/** A letter takes the app's colors. A page that its sender designed lies on white in both themes, as he saw it. */
export function styleFrame(root: HTMLElement, isLetter: boolean, look: Look): void {
  root.classList.toggle('letter', isLetter)
  // Pages count in the browser's own.
  root.style.fontSize = isLetter ? `calc(${look.fontSize} * 0.9375)` : look.fontSize
  if (isLetter) setColors(root, look)
  else colorForPaper(root)
  const link = !isLetter && colorOf(root.querySelector('body'), 'link')
  if (link) root.style.setProperty('--mail-link', link)
}

/** Also while text is copied: it takes its colors along, and other programs show it on white. */
export const colorForPaper = (root: HTMLElement): void => setColors(root, PAPER)

function setColors(root: HTMLElement, { text, link, line, colorScheme }: Omit<Look, 'fontSize'>): void {
  root.style.colorScheme = colorScheme
  for (const [name, color] of Object.entries({ text, link, line }))
    root.style.setProperty(`--mail-${name}`, color)
}
