import { nextTick } from 'vue'
import { holdsKeysOf } from '#pages/betweenWindows/typedAhead.ts'
import { checkedFindings, type Findings } from './cleanMail.ts'
import type { Look } from './frameDocument.ts'
import type { ClickedPart, Link, MailView, ShowOptions, Tell } from './mailView.ts'

/**
 * Cleaning and laying out a long mail takes longer than a key should wait, and the layout does so again for each width. A
 * frame that has no share in the app's origin lives in a process of its own, so a long mail is cleaned and shown there.
 * What the frame tells is checked: it has a stranger's HTML in its hands.
 */

/** What the frame does for the window. */
export interface ViewerCalls extends MailView {
  /** Tells where the part of the frame begins that is in sight. */
  noteSight(top: number): void
  goOnSelecting(distance: number): void
}

/** What the window cleans and lays out itself without a noticeable wait, whatever it is made of. */
const SHORT = 10_000
/** Short ones can stand close together. */
const FEW_TAGS = 600

export const isLongToShow = (html: string): boolean =>
  html.length > SHORT || html.split('<').length > FEW_TAGS

/** The window is not being resized any more, and the frame knows its width. */
const REST_MS = 150

const COLOR = /^[a-z]+\([\w .,%/+-]*\)$/

/** As `mailView`, for a frame that runs `viewer.ts`. */
export function viewAway(frame: HTMLIFrameElement, tell: Tell) {
  const { port1: port, port2 } = new MessageChannel()
  const answers: ((answer: never) => void)[] = []
  const sentPictures = new Set<string>()
  const scroller = scrollerOf(frame)
  let scrolling = 0
  let fitting = 0

  const call = <K extends keyof ViewerCalls>(name: K, ...args: Parameters<ViewerCalls[K]>) =>
    new Promise<ReturnType<ViewerCalls[K]>>(resolve => {
      answers.push(resolve)
      port.postMessage([name, ...args])
    })

  /** For all who listen in the window. Only a frame that has the focus can have got a key. */
  function passKey(event: KeyboardEvent): void {
    if (document.activeElement === frame || holdsKeysOf(frame)) frame.dispatchEvent(event)
  }

  const heard: Record<string, (...values: never[]) => void> = {
    answer: (value: never) => answers.shift()?.(value),
    active: () => window.securityAPI.reportActivity(),
    key: (type: string, key: KeyboardEventInit) =>
      passKey(new KeyboardEvent(type === 'keyup' ? type : 'keydown', { ...key, ...GOES_ON })),
    // The window may hear only later that the click has given the frame the focus.
    pointer: (place: MouseEventInit) =>
      frame.dispatchEvent(new MouseEvent('contextmenu', { ...place, ...GOES_ON })),
    height: (height: number) => tell('height', Number(height) || 0),
    async moved(distance: number) {
      await nextTick()
      scroller.scrollTop += Number(distance) || 0
    },
    dragged(y: number | null) {
      clearInterval(scrolling)
      const { top, bottom } = inSight()
      const beyond = y === null ? 0 : Math.min(0, y - top) + Math.max(0, y - bottom)
      if (beyond) scrolling = window.setInterval(() => selectOn(beyond / 4), 16)
    },
    background: (color: string | null) =>
      tell('background', color === null || COLOR.test(color) ? color : 'transparent'),
    hasHistory: (hasHistory: boolean) => tell('hasHistory', hasHistory === true),
    hoverLink: (link: Link | null) => tell('hoverLink', checkedLink(link)),
    openLink: (link: Link) => tell('openLink', checkedLink(link)!),
    touched: () => tell('touched', null),
    focused: () => tell('focused', null),
    contextmenu: ({ link, selectedText, picture }: ClickedPart) =>
      tell('contextmenu', {
        link: checkedLink(link),
        selectedText: String(selectedText),
        picture: picture && {
          address: String(picture.address),
          contentId: picture.contentId && String(picture.contentId),
        },
      }),
  }
  // A frame that is out of sight notices nothing by itself.
  const widths = new ResizeObserver(() => {
    clearTimeout(fitting)
    fitting = window.setTimeout(() => call('fit'), REST_MS)
  })
  widths.observe(frame)
  port.onmessage = ({ data: [event, ...values] }) => heard[event]?.(...(values as never[]))
  frame.contentWindow!.postMessage(null, '*', [port2])

  function selectOn(distance: number): void {
    const { top } = inSight()
    scroller.scrollTop += distance
    void call('goOnSelecting', inSight().top - top)
  }

  /** In the frame's own pixels, which the window's zoom makes larger. */
  function inSight(): { top: number; bottom: number } {
    const [around, own] = [scroller.getBoundingClientRect(), frame.getBoundingClientRect()]
    const zoom = own.width / frame.offsetWidth || 1
    return { top: (around.top - own.top) / zoom, bottom: (around.bottom - own.top) / zoom }
  }

  const noteSight = () => void call('noteSight', inSight().top)
  scroller.addEventListener('scroll', noteSight, { passive: true })

  return {
    clean: async (html: string): Promise<Findings> => checkedFindings(await call('clean', html)),
    show: (options: ShowOptions) => call('show', options),
    takeLook: (look: Look) => call('takeLook', look),
    async addPictures(pictures: Record<string, string>): Promise<void> {
      for (const [id, address] of Object.entries(pictures)) {
        if (sentPictures.has(id)) continue
        sentPictures.add(id)
        await call('addPictures', { [id]: address })
      }
    },
    fold: (isFolded: boolean) => call('fold', isFolded),
    whole: () => call('whole'),
    /** The frame has been removed, or emptied by a move in the page. */
    letGo(): void {
      port.close()
      widths.disconnect()
      clearTimeout(fitting)
      clearInterval(scrolling)
      scroller.removeEventListener('scroll', noteSight)
    },
  }
}

const GOES_ON = { bubbles: true, cancelable: true }

const checkedLink = (link: Link | null): Link | null =>
  link && { href: String(link.href), text: String(link.text) }

function scrollerOf(element: Element): Element {
  let parent = element.parentElement!
  while (parent.parentElement && !/auto|scroll/.test(getComputedStyle(parent).overflowY))
    parent = parent.parentElement
  return parent
}
