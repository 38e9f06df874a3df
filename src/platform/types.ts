/**
 * What the rest of the app may ask of the desktop shell. Every module of this
 * folder implements one of these interfaces; importing one starts nothing.
 */

export interface Rectangle {
  x: number
  y: number
  width: number
  height: number
}

export type Unsubscribe = () => void

/** A typed set of events. `on` returns the function that takes the listener off again. */
export interface Events<E extends Record<string, unknown[]>> {
  on<K extends keyof E & string>(event: K, listener: (...args: E[K]) => void): Unsubscribe
  once<K extends keyof E & string>(event: K, listener: (...args: E[K]) => void): Unsubscribe
}

/** An event whose default outcome a listener can stop. */
export interface Preventable {
  preventDefault(): void
  readonly defaultPrevented: boolean
}

// ── The app as a process ────────────────────────────────────────────────

export type PathName = 'userData' | 'temp' | 'home' | 'downloads' | 'desktop' | 'documents' | 'pictures'

export type AppEvents = {
  'before-quit': [event: Preventable]
  'window-all-closed': []
  'second-instance': [argv: string[], workingDirectory: string]
  'window-created': [window: AppWindow]
  'page-created': [page: Page]
  /** Windows only: the session may end; nothing may be waited for. */
  'query-session-end': []
  'session-end': []
}

/** How the first window looks until a page takes it over. */
export interface FirstWindow {
  /** Without one, light or dark as the system is. */
  theme?: 'light' | 'dark'
  /** The system was light when it was last seen: the browser must be told to be dark. */
  isSystemLight?: boolean
  /** At the very first start; later the browser knows where the window was left. */
  beginsMaximized?: boolean
}

export interface App extends Events<AppEvents> {
  readonly name: string
  readonly version: string
  readonly isPackaged: boolean
  /** The folder that holds package.json. */
  readonly appPath: string
  getPath(name: PathName): string
  /** Only before anything read the folder. */
  setPath(name: 'userData', path: string): void
  /** The system's locale, such as "de-AT". */
  getLocale(): string
  /** Of the one that draws the windows; throws while there is none. */
  readBrowserVersion(): Promise<string>
  /** Switches handed to the browser; they count only before the app is ready. */
  readonly commandLine: {
    append(name: string, value?: string): void
    remove(name: string): void
    has(name: string): boolean
    get(name: string): string
  }
  /**
   * Starts the browser, so that it comes up while the rest of the app loads. To be called
   * once the profile folder is settled and this process holds the single-instance lock.
   * Its first window opens at once, blank, where the last run left it; the first window
   * created with the 'app' bridge takes it over.
   */
  startBrowser(firstWindow?: FirstWindow): void
  /** Resolves when windows can be created and the displays are known. */
  whenReady(): Promise<void>
  /** Asks to quit: 'before-quit' may hold it. */
  quit(): void
  /** Ends the process at once without 'before-quit'. */
  exit(code?: number): void
  /** Starts a new process of the app once this one has ended. */
  relaunch(options?: { args?: string[] }): void
  /** False when another process of the same profile runs; it then gets this one's arguments. */
  requestSingleInstanceLock(): Promise<boolean>
  /** For an app on its way out: another start then waits until it may go on itself. */
  refuseStarts(): void
  setAsDefaultProtocolClient(scheme: string): boolean
  removeAsDefaultProtocolClient(scheme: string): boolean
  isDefaultProtocolClient(scheme: string): boolean
  getLaunchAtLogin(): boolean
  setLaunchAtLogin(enabled: boolean): void
  /** For an app whose folder may have moved since its last start. */
  renewLaunchAtLogin(): void
  /** Dock or taskbar number; false where the desktop has none. */
  setBadgeCount(count: number): boolean
}

// ── Windows and their pages ─────────────────────────────────────────────

export interface PagePreferences {
  /** Name of the bridge script in src/bridge that runs before the page's own scripts; none: no bridge. */
  bridge?: 'app' | 'key-prompt'
  /** Command-line style arguments that the bridge can read. */
  bridgeArguments?: string[]
  /** False for documents that only show something. */
  javascript?: boolean
  /**
   * A page that nobody sees, in a second browser without windows, for `printToPDF` and
   * `capture`. It shares no storage with other pages.
   */
  offscreen?: boolean
}

/**
 * The browser draws every window with a frame of its own, and the window manager decides
 * which one is on top.
 */
export interface WindowOptions {
  width?: number
  height?: number
  /** Without a position the window stands in the middle of the display. */
  x?: number
  y?: number
  minWidth?: number
  minHeight?: number
  title?: string
  /**
   * False: the window opens all the same, blank in `backgroundColor`, since the browser has
   * no invisible ones. It loads its page, emits 'ready-to-show' with the first paint, and
   * counts as hidden until `show` brings it to the front.
   */
  show?: boolean
  /** Such as "#171717"; seen until the page has painted. */
  backgroundColor?: string
  parent?: AppWindow
  /** The parent takes no input while this window is open. */
  modal?: boolean
  resizable?: boolean
  closable?: boolean
  page?: PagePreferences
}

export type WindowEvents = {
  'ready-to-show': []
  show: []
  focus: []
  resize: []
  move: []
  minimize: []
  maximize: []
  unmaximize: []
  restore: []
  /** The user or `close` asked; a listener may hold it. */
  close: [event: Preventable]
  closed: []
}

export interface AppWindow extends Events<WindowEvents> {
  readonly id: number
  readonly page: Page
  readonly parent: AppWindow | null
  readonly modal: boolean
  loadURL(url: string): Promise<void>
  /** A document that the main process wrote itself. */
  loadHTML(html: string): Promise<void>
  show(): void
  /** Shows it without taking the focus. */
  showInactive(): void
  /** Minimizes it. */
  hide(): void
  focus(): void
  /** Asks the page first (`beforeunload`) and the listeners of 'close'. */
  close(): void
  /** Closes without asking. */
  destroy(): void
  isDestroyed(): boolean
  isVisible(): boolean
  isFocused(): boolean
  isMinimized(): boolean
  isMaximized(): boolean
  isFullScreen(): boolean
  setFullScreen(fullScreen: boolean): void
  minimize(): void
  maximize(): void
  unmaximize(): void
  restore(): void
  getBounds(): Rectangle
  /** The bounds the window has when neither maximized nor minimized. */
  getNormalBounds(): Rectangle
  setBounds(bounds: Partial<Rectangle>): void
  setTitle(title: string): void
  setBackgroundColor(color: string): void
  /** Marks the title in the taskbar until it is called with false or the window gets the focus. */
  flashFrame(flash: boolean): void
}

export interface KeyInput {
  type: 'keyDown'
  key: string
  code: string
  control: boolean
  meta: boolean
  shift: boolean
  alt: boolean
}

/** As `KeyboardEvent` tells of it; `text` is what it types. */
export interface KeyPress extends KeyInput {
  keyCode: number
  text: string
}

export interface EditorContext {
  selectionText: string
  isEditable: boolean
  misspelledWord: string
  dictionarySuggestions: string[]
}

export type PageEvents = {
  'did-finish-load': []
  'did-fail-load': [reason: string]
  /** A main-frame navigation has been committed. */
  'did-navigate': [url: string]
  /**
   * The page's process, or the whole browser, has ended. Without a listener the page is
   * loaded again, in a new window if need be; a listener decides by itself, and what it
   * doesn't `destroy` it can `reload`.
   */
  'page-gone': [reason: 'crashed' | 'killed']
  /** A key with Ctrl, Alt or Command, or a function key, told before the page sees it. */
  'before-input': [input: KeyInput]
  /** A right-click that the page didn't use itself, in whichever frame. */
  'context-menu': [context: EditorContext]
  /** A page or one of its frames wants to go elsewhere: `preventDefault` cancels it. Not asked for `loadURL`. */
  'will-frame-navigate': [event: Preventable, url: string, isMainFrame: boolean]
  /** What the page's scripts write to their console, and errors nobody caught there. */
  'console-message': [text: string]
  /** The bridge script threw while it started; the page has no or only half a bridge. */
  'bridge-failed': [reason: string]
  destroyed: []
}

export interface Page extends Events<PageEvents> {
  readonly id: number
  readonly window: AppWindow | null
  getURL(): string
  isDestroyed(): boolean
  isLoading(): boolean
  /** Pushes an event to the main frame's bridge. */
  send(channel: string, ...payload: unknown[]): void
  reload(): void
  openDevTools(): void
  /** Told of `window.open` and links to new windows, which are always refused. */
  setWindowOpenHandler(handler: (url: string) => void): void
  /** Runs code in a world of its own, out of the page's reach. */
  evaluate<T = unknown>(expression: string): Promise<T>
  /** Presses the keys as if the user did. Their `location` is the left of the keyboard, so that the page can tell. */
  press(keys: readonly KeyPress[]): Promise<void>
  /** Edit commands of the focused field. */
  edit(
    command: 'cut' | 'copy' | 'paste' | 'pasteAsPlainText' | 'undo' | 'redo' | 'selectAll' | 'delete',
  ): void
  replaceMisspelling(word: string): void
  setZoomFactor(factor: number): void
  /**
   * Takes the page out of sight and reach, until it is called with null: it draws nothing and
   * takes no input, and its window has this title, also after the page was loaded again. It
   * goes on running and keeps its state.
   */
  conceal(title: string | null): void
  /** On A4, unless the document's styles name another size. */
  printToPDF(): Promise<Buffer>
  /** Opens the system's print dialog; returns whether something was printed, as far as it can be known. */
  print(): Promise<boolean>
  capture(): Promise<Buffer>
}

export interface PreparedWindow {
  window: AppWindow
  isLoaded: Promise<boolean>
}

export interface Windows {
  create(options: WindowOptions): AppWindow
  /**
   * Loads the page of a window ahead and out of sight, so that it opens at once with the first `show`, and takes keys
   * from its first moment. Until then it is in no list of windows, and once loaded it may be lost at any moment, which
   * 'closed' tells. `isLoaded` is false when the browser does not do that: such a window loads its page when it is shown.
   * The address may be that of no other window.
   */
  prepare(options: WindowOptions, url: string): PreparedWindow
  /** Their pages must hear of what every page must hear of. */
  prepared(): AppWindow[]
  all(): AppWindow[]
  focused(): AppWindow | null
  /** For all pages, now and later: a browser that runs does not always notice that the system's has changed. */
  setTimeZone(name: string): void
}

// ── Requests, messages and events between pages and the main process ────

export interface RequestEvent {
  /** The page that called. */
  readonly page: Page
  /** Address of the page's main document at the moment of the call. */
  readonly pageUrl: string
  /** The calling frame; null when it is gone. */
  readonly frame: { readonly url: string; readonly hasParent: boolean } | null
}

export type RequestHandler = (event: RequestEvent, ...args: never[]) => unknown

export interface Channels {
  /** Answers a page's request. One handler a channel; a second one throws. */
  handle(channel: string, handler: RequestHandler): void
  removeHandler(channel: string): void
  /** Receives fire-and-forget messages. */
  on(channel: string, listener: RequestHandler): Unsubscribe
  /** Every call passes this test first. A refused request fails on the page with the text it returns. */
  setGuard(guard: (event: RequestEvent, channel: string, kind: 'request' | 'message') => string | null): void
  /** For the app's last moments: further calls wait unanswered, so that no page reports them as failed. */
  close(): void
}

// ── The profile that the app's pages share ──────────────────────────────

export interface ResourceRequest {
  url: string
  /** 'mainFrame', 'subFrame', 'script', 'stylesheet', 'image', 'font', 'media', 'xhr', 'fetch', 'ping', 'other', … */
  resourceType: string
  page: Page | null
}

export interface Session {
  /**
   * Asked once for each document of a served origin, about the one permission that pages
   * can have: 'clipboard-sanitized-write'. All others are refused, as is this one without
   * a handler.
   */
  setPermissionHandler(
    handler: (permission: string, page: Page | null, requestingUrl: string, isMainFrame: boolean) => boolean,
  ): void
  /** Asked before every request of a page; false from any filter cancels it. */
  onBeforeRequest(filter: (request: ResourceRequest) => boolean): void
  /** Serves the documents and files of one made-up origin. */
  serve(origin: string, answer: (url: URL) => Promise<ServedFile | null>): void
  /**
   * Fetches what lies outside the served origins, such as the pictures of a mail: pages
   * have no network of their own. Null, and having no loader, fails the request.
   */
  setRemoteLoader(load: (request: ResourceRequest) => Promise<ServedFile | null>): void
  setSpellCheckerEnabled(enabled: boolean): void
  setSpellCheckerLanguages(languages: string[]): void
  readonly availableSpellCheckerLanguages: string[]
}

export interface ServedFile {
  body: Uint8Array | string
  type: string
  headers?: Record<string, string>
}

// ── Menus, dialogs, notifications ───────────────────────────────────────

export type MenuRole =
  | 'undo'
  | 'redo'
  | 'cut'
  | 'copy'
  | 'paste'
  | 'pasteAndMatchStyle'
  | 'delete'
  | 'selectAll'
  | 'reload'
  | 'toggleDevTools'
  | 'resetZoom'
  | 'zoomIn'
  | 'zoomOut'
  | 'togglefullscreen'
  | 'minimize'
  | 'zoom'
  | 'close'
  | 'front'
  | 'quit'

/** A line drawing of 24 by 24 units. */
export interface MenuIcon {
  /** SVG elements with their attributes. */
  shapes: readonly (readonly [tag: string, attributes: Record<string, string | number | undefined>])[]
  /** Without one it has the color of the menu's text. */
  color?: string
}

export interface MenuItem {
  id?: string
  type?: 'normal' | 'separator' | 'submenu' | 'checkbox' | 'radio'
  label?: string
  role?: MenuRole
  enabled?: boolean
  visible?: boolean
  checked?: boolean
  /** Such as "CmdOrCtrl+Shift+N". */
  accelerator?: string
  icon?: MenuIcon
  submenu?: MenuItem[]
  click?: (window: AppWindow | null) => void
}

/** What outlasts a restart, such as the app's settings file. */
export interface Memory {
  get(key: string): unknown
  set(key: string, value: unknown): unknown
}

export interface Menus {
  /** `build` runs whenever the menu or one of its keys is used, so the menu is never out of date. */
  setApplicationMenu(build: (window: AppWindow) => MenuItem[]): void
  /** Turns the keys of items, such as "Ctrl+Shift+N", into what the user calls them. Not asked on a Mac, which has signs. */
  setKeyNames(name: (keys: string) => string): void
  /** Shows a context menu at the last right-click; settles when it is closed, after the chosen item's `click`. */
  popup(window: AppWindow, items: MenuItem[]): Promise<void>
  /** Closes the window's open menu, if it has one. */
  close(window: AppWindow): void
}

export interface FileFilter {
  name: string
  extensions: string[]
}

export interface Dialogs {
  showMessage(
    parent: AppWindow | null,
    options: {
      type?: 'none' | 'info' | 'warning' | 'error' | 'question'
      title?: string
      message: string
      detail?: string
      buttons?: string[]
      defaultId?: number
      cancelId?: number
    },
  ): Promise<{ response: number }>
  /** Works without a window and before the app is ready. */
  showErrorBox(title: string, content: string): void
  /** Null when the user cancels. */
  showOpen(options: {
    title?: string
    defaultPath?: string
    buttonLabel?: string
    filters?: FileFilter[]
    directory?: boolean
    multiple?: boolean
  }): Promise<string[] | null>
  showSave(options: {
    title?: string
    defaultPath?: string
    buttonLabel?: string
    filters?: FileFilter[]
  }): Promise<string | null>
  /** Gives the fields for files in windows that open from now on the same dialogs. */
  serveFileFields(title: () => string): void
  /** Files that are chosen while the test holds count as cancelled. */
  refuseFilesWhile(test: () => boolean): void
  /** Tells the user why no dialog comes; the choice counts as cancelled. */
  whenFileDialogIsMissing(tell: () => void): void
  /** Where the dialogs note their last folders, so that they find them after a restart. */
  keepLastFoldersIn(memory: Memory): void
}

export type NotificationEvents = {
  show: []
  click: []
  action: [index: number]
  reply: [text: string]
  close: []
  failed: [reason: string]
}

export interface SystemNotification extends Events<NotificationEvents> {
  show(): void
  close(): void
}

export interface Notifications {
  isSupported(): boolean
  create(options: {
    title: string
    body?: string
    /** Path of a picture. */
    icon?: string
    silent?: boolean
    actions?: string[]
    /** Of a quit: it stays when the app has ended. Only a title and a text. */
    outlivesApp?: boolean
    /** Asks for a reply field; a notification service that has none leaves it out. */
    replyPlaceholder?: string
  }): SystemNotification
}

// ── Services of the operating system ────────────────────────────────────

export interface SecureStorage {
  isAvailable(): boolean
  /** At the start, and for a user who has just unlocked the keyring. Starts one that has not run since the login. */
  tryAgain(): Promise<void>
  /** Where no secret was ever kept, the system asks its user for a place. Settles with the answer, whatever that is. */
  setUp(): Promise<void>
  /** On Linux the service behind it; "basic_text" is none at all. */
  backend(): string
  encrypt(text: string): Buffer
  /** Throws when the bytes do not open on this device. */
  decrypt(bytes: Uint8Array): string
}

export type PowerEvents = {
  suspend: []
  resume: []
  'lock-screen': []
  'unlock-screen': []
  shutdown: []
}

export interface Power extends Events<PowerEvents> {
  /** Seconds since the last input anywhere on the computer; null where the system does not tell. */
  getIdleSeconds(): Promise<number | null>
}

export interface Clipboard {
  writeText(text: string): Promise<void>
  writeHTML(html: string, text: string): Promise<void>
  writeImage(png: Buffer): Promise<void>
  /** As an item that the file manager pastes. Rejects where the system has no tool for that. */
  writeFile(path: string): Promise<void>
  readText(): Promise<string>
}

export interface Opener {
  /** Hands an address to the system's default program for it. */
  openExternal(url: string): Promise<void>
  /** Returns the empty text, or what went wrong. */
  openPath(path: string): Promise<string>
  /** The preview panel of macOS; rejects on other systems. */
  quickLook(path: string): Promise<void>
  /** Closes every such panel, which would outlive the app. */
  closeQuickLook(): void
}

export interface Display {
  id: string
  bounds: Rectangle
  workArea: Rectangle
}

export interface Displays {
  all(): Display[]
  primary(): Display
  /** The display that shows most of the given bounds. */
  matching(bounds: Rectangle): Display
}

export interface Appearance extends Events<{ changed: [] }> {
  /** Known a moment after the app is ready; 'changed' tells of it. */
  isDark(): boolean
}

export interface Biometrics {
  canPrompt(): boolean
  /** Fails when the user refuses or cancels. */
  prompt(reason: string): Promise<void>
}
