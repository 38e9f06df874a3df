import { inTurns } from '#pages/composables/turns.ts'
import { cleanAway } from '#pages/reading/frame/cleanAway.ts'
import { type CleanMail, cleanMail } from '#pages/reading/frame/cleanMail.ts'
import { addColors, standForBody } from '#pages/reading/frame/mailParts.ts'
import { allNamed, withPhotos } from './pictures.ts'

/** Others are for paper, or for the small screen of a phone. */
const MEDIA = /^\s*(?:all|screen)?\s*$/i
/** Each rule costs a search through the whole mail. */
const MAX_INLINED_RULES = 1_000

/**
 * HTML from anywhere as nodes that the editor may hold: cleaned, and with the rules of its style
 * sheets written into the elements, since a sheet would restyle the whole mail.
 * They belong to a document that loads nothing; import them only into the editor's frame.
 */
export function editableNodes(html: string): DocumentFragment {
  const { root } = cleanMail(html)
  const steps = makingEditable(root)
  while (!steps.next().done);
  return contentOf(root)
}

/** As `editableNodes`, for the user's own HTML. */
export const ownNodes = (html: string): DocumentFragment => withPhotos(editableNodes(allNamed(html)))

/** As `editableNodes`, for HTML that may be long: keys and clicks get in between. */
export const editableMail = (html: string): Promise<DocumentFragment> => editable(cleanAway(html))

/** As `editableMail`, for a text of the user. Its photos are named. */
export const ownMail = (html: string): Promise<DocumentFragment> =>
  editable(cleanAway(allNamed(html), { isOwn: true }))

async function editable(mail: Promise<CleanMail>): Promise<DocumentFragment> {
  const { root } = await mail
  await inTurns(makingEditable(root))
  return contentOf(root)
}

/** The same as text, for HTML that becomes part of a larger piece: every tag of it is closed. */
export const editableHtml = (html: string): string => htmlOf(editableNodes(html))

export function htmlOf(nodes: DocumentFragment): string {
  const holder = nodes.ownerDocument.createElement('div')
  holder.append(nodes)
  return holder.innerHTML
}

/** What is written out in one go; more would hold the window. */
const ELEMENTS_AT_ONCE = 500

/** As `htmlOf`, for nodes that may be many: keys and clicks get in between. */
export async function longHtmlOf(nodes: ParentNode): Promise<string> {
  const html: string[] = []
  await inTurns(writing(nodes, html))
  return html.join('')
}

function* writing(parent: ParentNode, html: string[]): Generator {
  const holder = document.implementation.createHTMLDocument().createElement('div')
  for (const node of [...parent.childNodes]) {
    const isLong = node instanceof Element && node.getElementsByTagName('*').length > ELEMENTS_AT_ONCE
    if (!isLong) {
      holder.replaceChildren(node)
      html.push(holder.innerHTML)
    } else {
      const [start, end] = (node.cloneNode() as Element).outerHTML.split(/(?=<\/[^<>]*>$)/)
      html.push(start!)
      yield* writing(node, html)
      html.push(end!)
    }
    yield
  }
}

function* makingEditable(root: HTMLElement): Generator {
  const rules = [...root.querySelectorAll('style')].flatMap(element => {
    const sheet = new CSSStyleSheet()
    sheet.replaceSync(element.textContent)
    element.remove()
    return MEDIA.test(element.media) ? [...sheet.cssRules].filter(rule => rule instanceof CSSStyleRule) : []
  })
  const declarations = new Map<Element, string>()
  for (const { selectorText, style } of rules.slice(0, MAX_INLINED_RULES).sort(bySpecificity)) {
    for (const element of matching(root, selectorText))
      declarations.set(element, (declarations.get(element) ?? '') + style.cssText)
    yield
  }
  for (const [element, css] of declarations) {
    element.setAttribute('style', css + (element.getAttribute('style') ?? ''))
    yield
  }
  for (const name of ['id', 'name', 'data-part']) {
    for (const element of root.querySelectorAll(`[${name}]`)) {
      element.removeAttribute(name)
      yield
    }
  }
}

function contentOf(root: HTMLElement): DocumentFragment {
  const nodes = root.ownerDocument.createDocumentFragment()
  const body = root.querySelector('body')
  if (body) nodes.append(...contentWithItsLook(body, root))
  return nodes
}

/** Near enough for the plain selectors of mail: ids weigh more than classes, classes more than tags. */
function bySpecificity(a: CSSStyleRule, b: CSSStyleRule): number {
  const weight = ({ selectorText }: CSSStyleRule) => {
    const [first = ''] = selectorText.split(',')
    return first.split('#').length * 100 + first.split(/[.[]/).length
  }
  return weight(a) - weight(b)
}

function matching(root: HTMLElement, selector: string): Iterable<Element> {
  try {
    return root.querySelectorAll(selector)
  } catch {
    // A sheet may hold selectors that a search refuses, such as those with a namespace.
    return []
  }
}

function contentWithItsLook(body: HTMLElement, root: HTMLElement): Node[] {
  const holder = root.ownerDocument.createElement('div')
  standForBody(holder, root)
  addColors(holder.style, body)
  if (!holder.style.cssText && !holder.dir) return [...body.childNodes]
  holder.append(...body.childNodes)
  return [holder]
}
