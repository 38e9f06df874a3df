import { type ChildProcess, spawn } from 'node:child_process'
import type { Readable, Writable } from 'node:stream'
import { systemLocale } from '../systemLocale.ts'
import { BrowserConnection } from './connection.ts'
import { writePreferences } from './preferences.ts'

/** The app can't have windows, for a reason that the user can do something about. */
export class NoWindowsError extends Error {}

/** The browser runs and shows an empty window, for ever. */
export class ForbiddenError extends NoWindowsError {
  constructor(program: string) {
    super(
      `A policy of your organization keeps ${program} from drawing the windows of Pendravell. Ask your ` +
        'administrator to allow it, or install another browser of the Chromium family.',
    )
  }
}

export interface LaunchOptions {
  program: string
  /** The folder for everything the browser keeps. Two browsers can't share one. */
  profile: string
  /** Further switches with their leading dashes. */
  switches: string[]
  /** The address of the first window; without one the browser opens none. */
  startPage?: string
  /** On a light system, windows are dark before their pages have painted. */
  isDarkened?: boolean
  /** Preferences of the browser that hold until it has stored its own. */
  defaults?: Record<string, unknown>
}

export interface RunningBrowser {
  connection: BrowserConnection
  process: ChildProcess
  isDarkened: boolean
  /** Settles when the browser says that a policy keeps programs from using it. */
  forbidden: Promise<void>
  /** Settles when the process has ended, with the last lines that it wrote about itself. */
  ended: Promise<string>
}

/** Pages have no network of their own: names don't resolve, and everything else meets a dead proxy. */
const NO_NETWORK = [
  '--host-resolver-rules=MAP * ~NOTFOUND',
  '--proxy-server=127.0.0.1:9',
  '--proxy-bypass-list=<-loopback>',
  '--webrtc-ip-handling-policy=disable_non_proxied_udp',
  '--disable-quic',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-domain-reliability',
  '--disable-sync',
]

const NOTHING_OF_ITS_OWN = [
  '--class=pendravell',
  '--no-first-run',
  '--no-default-browser-check',
  '--disable-default-apps',
  '--disable-extensions',
  '--disable-breakpad',
  '--hide-crash-restore-bubble',
  '--disable-pinch',
  // The app itself prepares the windows that must come at once.
  '--disable-features=SpareRendererForSitePerProcess',
  '--overscroll-history-navigation=0',
  // Or else every window begins with a bar that warns of the switches above.
  '--test-type',
  // The browser has no secrets to keep, so it must not ask for the user's keyring.
  '--password-store=basic',
  '--use-mock-keychain',
  // Fields for dates are written in the language of their page, and not in the browser's.
  '--enable-blink-features=LangAttributeAwareFormControlUI',
  // A covered window must still report that it has painted.
  '--disable-backgrounding-occluded-windows',
  // It would drop the keys that are pressed before a new window has painted.
  '--allow-pre-commit-input',
]

/** Some packages of the browser bring no language but English, and take its owner for an American. */
const LANGUAGE = process.platform === 'linux' ? [`--accept-lang=${systemLocale()}`] : []

const FORBIDDEN = 'remote debugging is disallowed'
const LAST_WORDS = 2_000
const LAST_WORDS_WITHIN_MS = 300

export function launch(options: LaunchOptions): RunningBrowser {
  writePreferences(options.profile, options.isDarkened === true, options.defaults)
  const child = spawn(
    options.program,
    [
      '--remote-debugging-pipe',
      `--user-data-dir=${options.profile}`,
      ...NO_NETWORK,
      ...NOTHING_OF_ITS_OWN,
      ...LANGUAGE,
      // The browser refuses to run as root with its sandbox, as in a container.
      ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
      ...options.switches,
      options.startPage ? `--app=${options.startPage}` : '--no-startup-window',
    ],
    {
      stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
      // On Linux a new window has the color of the toolkit until the browser draws.
      env: options.isDarkened ? { ...process.env, GTK_THEME: 'Adwaita:dark' } : process.env,
    },
  )
  let lastWords = ''
  const forbidden = Promise.withResolvers<void>()
  child.stderr?.on('data', chunk => {
    lastWords = (lastWords + chunk).slice(-LAST_WORDS)
    if (lastWords.includes(FORBIDDEN)) forbidden.resolve()
  })
  const ended = new Promise<string>(resolve => {
    child.once('error', error => resolve(error.message))
    child.once('close', () => resolve(lastWords.trim()))
    // Processes that outlive it for a moment hold its pipes open.
    child.once('exit', () => setTimeout(() => resolve(lastWords.trim()), LAST_WORDS_WITHIN_MS))
  })
  return {
    connection: new BrowserConnection(child.stdio[3] as Writable, child.stdio[4] as Readable),
    process: child,
    isDarkened: options.isDarkened === true,
    forbidden: forbidden.promise,
    ended,
  }
}
