import { linkAddress } from '#main/authenticity/shared/linkAddress.ts'
import { pictureRoom } from '#main/mime/shared/pictureRoom.ts'
import type { EarlierTexts } from '#main/threads/channels.ts'
import { cleanMail, type Findings } from './cleanMail.ts'
import { markCodes, markIfCode } from './codes.ts'
import { colorForPaper, type Look, styleFrame } from './frameDocument.ts'
import { contentIdOf, placeInlinePictures } from './inlinePictures.ts'
import { isLetter, turnColors } from './letters.ts'
import { INVISIBLE, trimBlankLines } from './mailParts.ts'
import { markQuotedHistory } from './quotedHistory.ts'

/** A wide mail shrinks to fit down to this; beyond it, it scrolls sideways. */
const MIN_ZOOM = 0.6
const LENGTH = /^\s*([\d.]+)(?:px)?(pt|in|cm|mm)?\s*$/
/** Above it, all lines run the way of the first one: finding the direction of each costs the square of their number. */
const MAX_MIXED_LENGTH = 50_000
/** Then it is the turn of keys and clicks. */
const PLACING_MS = 8

export interface Link {
  href: string
  /** What the mail shows for it. */
  text: string
}

/** A right-click. */
export interface ClickedPart {
  link: Link | null
  selectedText: string
  picture: { address: string; contentId: string | undefined } | null
}

/** What a mail's frame tells the window around it. */
export interface MailEvents {
  /** What all of the mail needs. */
  height: number
  /** What a designed mail paints behind all of itself; a letter lies on the app's own page. */
  background: string | null
  hasHistory: boolean
  hoverLink: Link | null
  openLink: Link
  touched: null
  /** Also when the focus comes back from another window. */
  focused: null
  contextmenu: ClickedPart
}

export interface WholeText {
  html: string
  text: string
}

export interface ShowOptions {
  /** Of a reply, the mails that it quotes. */
  foldsHistory: boolean
  /** What the quotes of a reply may hold; null where the mail that it answers is not here. */
  earlier: EarlierTexts | null
  /** What a screen reader says for a picture whose sender says nothing. Left to itself, the browser would ask for a menu that is not there. */
  pictureLabel: string
}

export type Tell = <K extends keyof MailEvents>(event: K, value: MailEvents[K]) => void

export type MailView = ReturnType<typeof mailView>

/** Cleans mails and shows them in a frame's empty document. */
export function mailView(page: Document, tell: Tell) {
  const root = page.documentElement
  const sizes = new ResizeObserver(() => requestAnimationFrame(fit))
  let isShown = false
  let isPlainText = false
  let isDesigned = false
  let isTurned = false
  let look: Look | null = null
  let hasHistory = false
  let isFolded = true
  let fittedWidth = 0
  /** What it needed then: zoomed text may still be a little wider than its frame. */
  let fittedContent = 0
  const pictures: Record<string, string> = {}
  let hasRoomFor = pictureRoom()
  let placing = 0

  // Left to itself, a click would replace the mail and a middle click would pass no check.
  for (const type of ['click', 'auxclick'] as const) page.addEventListener(type, follow)
  page.addEventListener('copy', () => {
    colorForPaper(root)
    setTimeout(restyle)
  })
  page.addEventListener('dragstart', event => linkAt(event) && event.preventDefault())
  for (const type of ['mouseover', 'focusin'] as const)
    page.addEventListener(type, event => tell('hoverLink', linkAt(event)))
  for (const type of ['mouseout', 'focusout'] as const)
    page.addEventListener(type, () => tell('hoverLink', null))
  page.addEventListener(
    'load',
    ({ target }) =>
      isTurned && (target as Element).localName === 'img' && markIfCode(target as HTMLImageElement),
    true,
  )
  page.addEventListener('mousedown', () => tell('touched', null))
  page.defaultView!.addEventListener('focus', () => tell('focused', null))
  page.addEventListener('contextmenu', event => {
    event.preventDefault()
    const picture = (event.target as Element).closest('img')
    tell('contextmenu', {
      link: linkAt(event),
      selectedText: String(page.getSelection() ?? ''),
      picture: picture && { address: picture.getAttribute('src') ?? '', contentId: contentIdOf(picture) },
    })
  })

  function restyle(): void {
    if (!look) return
    styleFrame(root, !isDesigned, look)
    if (!isDesigned && !isTurned && look.colorScheme === 'dark') {
      turnColors(page)
      markCodes(page)
      isTurned = true
    }
    const colors = [root, page.body].map(element => getComputedStyle(element).backgroundColor)
    const background = colors.find(color => color !== 'rgba(0, 0, 0, 0)') ?? 'transparent'
    tell('background', isDesigned ? background : null)
  }

  function placePictures(): void {
    clearTimeout(placing)
    if (!placeInlinePictures(page, pictures, hasRoomFor, PLACING_MS))
      placing = window.setTimeout(placePictures)
  }

  /** To the width of the frame, and the frame to its height. */
  function fit(): void {
    const { body, defaultView: view } = page
    // The frame may have been removed, and an empty one keeps the height of the one before it.
    if (!view || !isShown) return
    // Something wider than before may have come.
    const isWider = root.scrollWidth > fittedContent + 1 && body.style.zoom !== String(MIN_ZOOM)
    if (root.clientWidth !== fittedWidth || isWider) {
      fittedWidth = root.clientWidth
      body.style.zoom = ''
      unfitTables()
      // In an enlarged app its width has a fraction, too, which would leave a scrollbar.
      if (root.scrollWidth > fittedWidth && (isDesigned || !fitTables()))
        body.style.zoom = String(Math.max(MIN_ZOOM, fittedWidth / (root.scrollWidth + 1)))
      fittedContent = root.scrollWidth
    }
    const scrollbar = view.innerHeight - root.clientHeight
    tell('height', Math.ceil(heightOf(page)) + scrollbar)
  }

  /** The sentences around a wide table keep their size. Returns whether nothing else makes the mail wide. */
  function fitTables(): boolean {
    const right = (table: Element) => table.getBoundingClientRect().right
    const wide = [...page.querySelectorAll<HTMLElement>('table:not(table table)')].filter(
      table => right(table) > fittedWidth,
    )
    const widest = () => Math.max(fittedWidth, ...wide.map(right))
    let zoom = 1
    root.style.setProperty('--table-zoom', '1')
    for (const table of wide) table.dataset.wide = ''
    // Zoomed text may still be a little wider than its part.
    for (let round = 0; round < 4 && zoom > MIN_ZOOM && root.scrollWidth > fittedWidth; round++) {
      zoom = Math.max(MIN_ZOOM, (zoom * fittedWidth) / (widest() + 1))
      root.style.setProperty('--table-zoom', String(zoom))
    }
    const isEnough = root.scrollWidth <= Math.ceil(widest())
    if (!isEnough) unfitTables()
    return isEnough
  }

  function unfitTables(): void {
    for (const table of page.querySelectorAll<HTMLElement>('[data-wide]')) delete table.dataset.wide
  }

  function follow(event: MouseEvent): void {
    const link = linkAt(event)
    if (!link) return
    event.preventDefault()
    if (event.button > 1) return
    const name = link.href.startsWith('#') ? link.href.slice(1) : null
    if (name === null) tell('openLink', link)
    else (page.getElementById(name) ?? page.getElementsByName(name)[0])?.scrollIntoView()
  }

  return {
    /** Cleans the mail, puts it into the page and tells what is in it. */
    clean(html: string): Findings {
      const { root: mail, ...found } = cleanMail(html)
      const body = mail.querySelector('body') ?? page.createElement('body')
      isPlainText = found.isPlainText
      isShown = false
      // The files stand right below.
      if (isPlainText) trimBlankLines(body, 'lastChild')
      for (const old of page.head.querySelectorAll('style:not(:first-of-type)')) old.remove()
      page.head.append(...mail.querySelectorAll('head > style'))
      // Even an empty attribute would count as the sender's choice.
      if (mail.dir) root.dir = mail.dir
      else root.removeAttribute('dir')
      root.classList.toggle('plain', isPlainText)
      root.lang = mail.lang
      if (!root.dir && !body.dir && body.textContent.length > MAX_MIXED_LENGTH) body.dir = 'auto'
      for (const picture of body.querySelectorAll('img')) keepShape(picture)
      page.body.replaceWith(body)
      isTurned = false
      isDesigned = found.hasOwnLook
      restyle()
      // It costs a long mail nothing to keep the look that it has.
      if (isDesigned && isLetter(body)) {
        isDesigned = false
        restyle()
      }
      return found
    },

    /** Gives the mail its height, once the frame has its width. */
    show({ foldsHistory, earlier, pictureLabel }: ShowOptions): void {
      for (const picture of page.querySelectorAll('img:not([alt])'))
        if (picture.matches(INVISIBLE)) picture.setAttribute('alt', '')
        else picture.ariaLabel = pictureLabel
      hasHistory = foldsHistory && markQuotedHistory(page.body, isPlainText, earlier)
      tell('hasHistory', hasHistory)
      root.classList.toggle('folded', isFolded && hasHistory)
      isShown = true
      hasRoomFor = pictureRoom()
      placePictures()
      fittedWidth = 0
      fit()
      sizes.observe(root)
    },

    takeLook(now: Look): void {
      look = now
      restyle()
      fit()
    },

    fit,

    /** `data:` addresses by Content-ID; more may follow. */
    addPictures(more: Record<string, string>): void {
      Object.assign(pictures, more)
      placePictures()
    },

    fold(folds: boolean): void {
      isFolded = folds
      root.classList.toggle('folded', isFolded && hasHistory)
    },

    /** The frame has been removed: the browser would go on drawing to tell of its size. */
    letGo: (): void => sizes.disconnect(),

    /** With the quoted text that is folded away. */
    whole(): WholeText {
      root.classList.remove('folded')
      // biome-ignore lint/performance/useDomNodeTextContent: the text must keep its lines
      const whole = { html: page.body.innerHTML, text: page.body.innerText }
      root.classList.toggle('folded', isFolded && hasHistory)
      return whole
    },
  }
}

/** With the text that runs out of a box of fixed height, or stands where the mail's styles put it. */
function heightOf({ body, documentElement: root }: Document): number {
  const { top, height } = root.getBoundingClientRect()
  const start = body.getBoundingClientRect().top - top
  return Math.max(height, start + body.scrollHeight * body.currentCSSZoom)
}

function linkAt({ target }: Event): Link | null {
  const link = (target as Element | null)?.closest?.('a[href], area[href]')
  if (!link) return null
  return {
    href: linkAddress(link.getAttribute('href')!),
    text: link.textContent.trim() || (link.getAttribute('alt') ?? ''),
  }
}

/** A picture that gets less than its width gets lower, too. */
function keepShape(picture: HTMLImageElement): void {
  const sizeOf = (name: string) =>
    LENGTH.exec(picture.style.getPropertyValue(name)) ?? LENGTH.exec(picture.getAttribute(name) ?? '')
  const [width, height] = [sizeOf('width'), sizeOf('height')]
  if (!height || /%|auto/.test(picture.style.height)) return
  if (!width) picture.style.maxHeight = `${height[1]}${height[2] ?? 'px'}`
  else if (width[2] === height[2]) picture.style.aspectRatio = `${width[1]} / ${height[1]}`
  else return
  picture.style.height = 'auto'
}
