import { answerRequest, receiveMessage } from '../channels.ts'
import { Emitter, preventable } from '../emitter.ts'
import type { ClickedPlace, ShellFunctions, ShellReport } from '../page/reports.ts'
import { spelling } from '../spelling.ts'
import type {
  AppWindow,
  KeyInput,
  KeyPress,
  Page,
  PageEvents,
  PagePreferences,
  RequestEvent,
} from '../types.ts'
import { fillFileField } from './fileField.ts'
import type { CallingFrame, Context, PageTarget } from './pageTarget.ts'

type Post = [kind: 'request' | 'message' | 'path', id: number, channel: string, args: unknown[]]

/** How the clipboard and undo commands are called inside the browser. */
const EDIT_COMMANDS = {
  cut: 'cut',
  copy: 'copy',
  paste: 'paste',
  pasteAsPlainText: 'pasteAndMatchStyle',
  undo: 'undo',
  redo: 'redo',
  selectAll: 'selectAll',
  delete: 'delete',
}

const COMMAND_MODIFIER = process.platform === 'darwin' ? 4 : 2
const SHIFT_MODIFIER = 8

/**
 * An editor with a history of its own, or a list with rows to select, hears of these only by their
 * keys: the browser drops the command while it has nothing to do itself.
 */
const HEARD_KEYS: Partial<Record<keyof typeof EDIT_COMMANDS, object>> = {
  undo: { key: 'z', code: 'KeyZ', modifiers: COMMAND_MODIFIER },
  redo: { key: 'Z', code: 'KeyZ', modifiers: COMMAND_MODIFIER | SHIFT_MODIFIER },
  selectAll: { key: 'a', code: 'KeyA', modifiers: COMMAND_MODIFIER },
  delete: { key: 'Delete', code: 'Delete' },
}

/** The browser itself leaves them out for keys that it was told to press, on a Mac for all of them. */
const KEY_COMMANDS: Record<string, string> = {
  Backspace: 'deleteBackward',
  Delete: 'deleteForward',
  ArrowLeft: 'moveLeft',
  ArrowRight: 'moveRight',
  ArrowUp: 'moveUp',
  ArrowDown: 'moveDown',
}
const CHORD_COMMANDS: Record<string, string> = { a: 'selectAll', c: 'copy', v: 'paste', x: 'cut', z: 'undo' }

/** Address of documents that the main process wrote. It belongs to no other page, so it shares no storage. */
const WRITTEN_ORIGIN = 'https://document.pendravell.invalid/'

const A4_INCHES = { paperWidth: 8.27, paperHeight: 11.69 }

let lastId = 0

/** A page as the app sees it. It outlives its place in the browser, which may crash and come back. */
export class ShellPage extends Emitter<PageEvents> implements Page {
  readonly id = ++lastId
  readonly window: AppWindow | null
  readonly preferences: PagePreferences
  /** Where the pointer was on the screen at the last right-click. */
  pointer = { screenX: 0, screenY: 0 }
  onUnusedKey: (input: KeyInput) => void = () => {}
  onApplicationMenu: () => void = () => {}
  onFileField: Parameters<typeof fillFileField>[2] = async () => null
  /** A page without a place in the browser has been given something to load. */
  onUnplacedLoad: () => void = () => {}
  #target = Promise.withResolvers<PageTarget>()
  #current: PageTarget | null = null
  #url = ''
  #html: string | null = null
  #isLoading = false
  #isDestroyed = false
  #load: PromiseWithResolvers<void> | null = null
  #zoom = 1
  #title = ''
  /** The title that stands in for the page's own while the page is concealed. */
  #concealedAs: string | null = null
  #onRefusedWindow: (url: string) => void = () => {}

  constructor(window: AppWindow | null, preferences: PagePreferences) {
    super()
    this.window = window
    this.preferences = preferences
  }

  /** The first address, for whoever opens the page's window. */
  get address(): string {
    return this.#url || 'about:blank'
  }

  /** Gives the page its place in the browser, which opens with this address, before its document runs. */
  attach(target: PageTarget, url: string, backgroundColor?: string): void {
    this.#current = target
    target.page = this
    target.ownNavigation = url
    if (this.#html !== null) target.writtenDocuments.set(this.address, this.#html)
    target.prepare(this.preferences, backgroundColor)
    if (this.#concealedAs !== null) void this.#applyConcealment(target).catch(() => {})
    target.on('will-navigate', (event, url, isMain) => this.emit('will-frame-navigate', event, url, isMain))
    target.on('navigated', (url, frameId) =>
      this.#noteNavigation(target, url, frameId === target.targetId, frameId),
    )
    target.on('refused', url => url === this.#url && this.#failLoad('The document was refused'))
    target.on('address-changed', () => {
      this.#url = target.url
    })
    target.on('started-loading', () => {
      this.#isLoading = true
    })
    target.on('loaded', () => this.#noteLoaded(target))
    target.on('report', (report, frame) => this.#takeReport(target, report, frame))
    target.on('post', (post, frame, context) => void this.#takePost(target, post as Post, frame, context))
    target.on('file-field', field => {
      fillFileField(target, field, this.onFileField).catch(error =>
        console.warn('No files were chosen:', error),
      )
    })
    target.on('console', text => this.emit('console-message', text))
    target.on('bridge-failed', reason => this.emit('bridge-failed', reason))
    this.#target.resolve(target)
  }

  /** The page has lost its place. What is asked of it now waits for the next one. */
  detach(): void {
    this.#current = null
    this.#target = Promise.withResolvers()
    this.#target.promise.catch(() => {})
  }

  destroy(): void {
    if (this.#isDestroyed) return
    this.#isDestroyed = true
    this.#target.promise.catch(() => {})
    this.#target.reject(new Error('The page is gone'))
    this.#load?.reject(new Error('The page is gone'))
    this.emit('destroyed')
  }

  async load(url: string, html: string | null = null): Promise<void> {
    this.#load?.resolve()
    const load = Promise.withResolvers<void>()
    this.#load = load
    this.#isLoading = true
    this.#url = url
    this.#html = html
    if (this.#current) void this.navigate()
    else this.onUnplacedLoad()
    return load.promise
  }

  /** Takes the page's place in the browser to the address that was last asked for. */
  async navigate(): Promise<void> {
    const target = this.#current
    if (!target) return
    const url = this.address
    target.ownNavigation = url
    if (this.#html !== null) target.writtenDocuments.set(url, this.#html)
    try {
      const { errorText, loaderId } = await target.navigate(url)
      if (errorText) throw new Error(errorText)
      // Only the fragment differs: the document stays and loads nothing.
      if (!loaderId) this.#noteLoaded(target)
    } catch (error) {
      if (url === this.address) this.#failLoad((error as Error).message)
    }
  }

  loadHTML(html: string): Promise<void> {
    return this.load(`${WRITTEN_ORIGIN}${this.id}`, html)
  }

  getURL(): string {
    return this.#url
  }

  isDestroyed(): boolean {
    return this.#isDestroyed
  }

  isLoading(): boolean {
    return this.#isLoading
  }

  send(channel: string, ...payload: unknown[]): void {
    this.#current?.postEvent(channel, payload)
  }

  reload(): void {
    this.load(this.#url, this.#html).catch(() => {})
  }

  openDevTools(): void {
    this.#use(target => {
      target.hasTools = true
      return target.connection.call('Target.openDevTools', { targetId: target.targetId })
    })
  }

  setWindowOpenHandler(handler: (url: string) => void): void {
    this.#onRefusedWindow = handler
  }

  async evaluate<T>(expression: string): Promise<T> {
    return (await this.#target.promise).evaluate<T>(expression)
  }

  async callShell<K extends keyof ShellFunctions>(
    name: K,
    ...args: Parameters<ShellFunctions[K]>
  ): Promise<Awaited<ReturnType<ShellFunctions[K]>>> {
    return (await this.#target.promise).callShell(name, ...args)
  }

  async press(keys: readonly KeyPress[]): Promise<void> {
    const target = await this.#target.promise
    await Promise.all(keys.flatMap(eventsOf).map(event => target.call('Input.dispatchKeyEvent', event)))
  }

  edit(command: keyof typeof EDIT_COMMANDS): void {
    this.#use(async target => {
      const key = HEARD_KEYS[command]
      const commands = [EDIT_COMMANDS[command]]
      await target.call('Input.dispatchKeyEvent', { type: 'keyDown', ...key, commands })
      await target.call('Input.dispatchKeyEvent', { type: 'keyUp', ...key })
    })
  }

  replaceMisspelling(word: string): void {
    this.#use(target => target.callShell('replaceWord', word))
  }

  setZoomFactor(factor: number): void {
    this.#zoom = factor
    this.#use(target => this.#applyZoom(target))
  }

  setTitle(title: string): void {
    this.#title = title
    this.#use(target => this.#applyTitle(target))
  }

  conceal(title: string | null): void {
    this.#concealedAs = title
    this.#use(target => this.#applyConcealment(target))
  }

  /** Adds a mark before the title, whatever the page has put there, or takes it off again. */
  markTitle(isMarked: boolean): void {
    const title = "document.title.replace(/^● /, '')"
    this.#use(target => target.evaluate(`void (document.title = ${isMarked ? "'● ' + " : ''}${title})`))
  }

  /** Keeps the page from taking input. */
  block(isBlocked: boolean): void {
    this.#use(target => target.callShell('block', isBlocked))
  }

  async printToPDF(): Promise<Buffer> {
    const target = await this.#target.promise
    const { data } = await target.call<{ data: string }>('Page.printToPDF', {
      ...A4_INCHES,
      printBackground: true,
      preferCSSPageSize: true,
    })
    return Buffer.from(data, 'base64')
  }

  async print(): Promise<boolean> {
    const target = await this.#target.promise
    // Returns when the dialog is closed; the browser doesn't tell what the user did in it.
    target.isPrinting = true
    try {
      await target.evaluate('void window.print()', { userGesture: true })
    } finally {
      target.isPrinting = false
    }
    return true
  }

  async capture(): Promise<Buffer> {
    const target = await this.#target.promise
    const { data } = await target.call<{ data: string }>('Page.captureScreenshot', { format: 'png' })
    return Buffer.from(data, 'base64')
  }

  /** For what needs no answer and means nothing once the page is gone. */
  #use(work: (target: PageTarget) => Promise<unknown>): void {
    this.#target.promise.then(work).catch(() => {})
  }

  #noteNavigation(target: PageTarget, url: string, isMainFrame: boolean, frameId: string): void {
    // The blank document of the first window may come late; the browser lets no page go to another of its kind.
    if (isMainFrame && url.startsWith('data:')) return
    // Addresses without a request pass the gate, and the shell's script sees only what its own document does.
    const isOwn = isMainFrame && (url === this.#url || target.ownNavigation === url)
    if (/^(about|blob|data|javascript):/.test(url) && !isOwn) {
      const event = preventable()
      this.emit('will-frame-navigate', event, url, isMainFrame)
      if (event.defaultPrevented) {
        if (isMainFrame) this.reload()
        else target.tell('Page.navigate', { url: 'about:blank', frameId })
        return
      }
    }
    if (!isMainFrame) return
    if (url.startsWith('chrome-error:')) return this.#failLoad('The document could not be read')
    this.#url = url
    if (this.#concealedAs !== null) this.#use(() => this.#applyConcealment(target))
    this.emit('did-navigate', url)
  }

  #noteLoaded(target: PageTarget): void {
    // The blank document of a window that has just opened is not the page yet.
    if (target.url !== this.#url) return
    this.#isLoading = false
    if (this.#zoom !== 1) this.#use(() => this.#applyZoom(target))
    if (this.#title) this.#use(() => this.#applyTitle(target))
    this.#load?.resolve()
    this.#load = null
    this.emit('did-finish-load')
  }

  #failLoad(reason: string): void {
    if (!this.#isLoading) return
    this.#isLoading = false
    this.#load?.reject(new Error(reason))
    this.#load = null
    this.emit('did-fail-load', reason)
  }

  #applyZoom(target: PageTarget): Promise<void> {
    return target.evaluate(`void (document.documentElement.style.zoom = ${this.#zoom})`)
  }

  #applyTitle(target: PageTarget): Promise<void> {
    return target.evaluate(`void (document.title = ${JSON.stringify(this.#concealedAs ?? this.#title)})`)
  }

  async #applyConcealment(target: PageTarget): Promise<void> {
    const isConcealed = this.#concealedAs !== null
    target.tell('Input.setIgnoreInputEvents', { ignore: isConcealed })
    await this.#applyTitle(target)
    // A field that is hidden loses the focus for good.
    await target.evaluate(`(root => {
      if (${isConcealed}) root.focusedBehind ??= document.activeElement
      root.style.setProperty('content-visibility', '${isConcealed ? 'hidden' : ''}', 'important')
      if (${isConcealed}) return
      root.focusedBehind?.focus()
      delete root.focusedBehind
    })(document.documentElement)`)
  }

  #takeReport(target: PageTarget, report: ShellReport, frame: CallingFrame): void {
    switch (report.kind) {
      case 'key':
        return this.emit('before-input', report.input)
      case 'unused-key':
        return this.onUnusedKey(report.input)
      case 'pointer':
        this.pointer = report
        return
      case 'open':
        return this.#onRefusedWindow(report.url)
      case 'refused-navigation':
        return this.emit('will-frame-navigate', preventable(), report.url, !frame.hasParent)
      case 'application-menu':
        return this.onApplicationMenu()
      case 'end-frames':
        return target.endFrames()
      case 'context-menu':
        void this.#announceContextMenu(report.context)
    }
  }

  async #announceContextMenu({ word, ...context }: ClickedPlace): Promise<void> {
    const suggestions = word ? await spelling.suggestionsFor(word).catch(() => null) : null
    this.emit('context-menu', {
      ...context,
      misspelledWord: suggestions ? word : '',
      dictionarySuggestions: suggestions ?? [],
    })
  }

  async #takePost(target: PageTarget, post: Post, frame: CallingFrame, context: Context): Promise<void> {
    const [kind, id, channel, args] = post
    const event: RequestEvent = { page: this, pageUrl: target.url, frame }
    if (kind === 'message') return receiveMessage(event, channel, args)
    try {
      const answer =
        kind === 'path' ? await pathOf(target, id, context) : await answerRequest(event, channel, args)
      context.posts.send('answer', id, answer)
    } catch (error) {
      context.posts.send('failure', id, error instanceof Error ? error.message : String(error))
    }
  }
}

function eventsOf({ key, code, keyCode, text, alt, control, meta, shift }: KeyPress): object[] {
  const modifiers = (alt ? 1 : 0) + (control ? 2 : 0) + (meta ? 4 : 0) + (shift ? SHIFT_MODIFIER : 0)
  const command = { 0: KEY_COMMANDS, [COMMAND_MODIFIER]: CHORD_COMMANDS }[modifiers]?.[key]
  const pressed = { key, code, windowsVirtualKeyCode: keyCode, modifiers, location: 1 }
  return [
    { ...pressed, type: text ? 'keyDown' : 'rawKeyDown', text, commands: command ? [command] : [] },
    { ...pressed, type: 'keyUp' },
  ]
}

async function pathOf(target: PageTarget, id: number, context: Context): Promise<string> {
  const { result } = await target.call<{ result: { objectId: string } }>('Runtime.evaluate', {
    expression: `shellFiles.get(${id})`,
    uniqueContextId: context.uniqueId,
  })
  const { path } = await target.call<{ path: string }>('DOM.getFileInfo', { objectId: result.objectId })
  return path
}
