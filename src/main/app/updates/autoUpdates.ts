/*
 * Looks for newer releases on a schedule, downloads an installer when a page asks for it, and
 * hands over to it on request or at the end of a quit. One `AutoUpdates` object keeps the release,
 * the installer and the system's verdict between these steps, and each step needs what the one
 * before has left there. Changes of state go through `UpdateState` and from there to the main
 * window. Without a feed, or in an unpackaged app, that object does not exist and the exported
 * functions answer with defaults.
 */
import path from 'node:path'
import { destroyComposeWindowsForExit } from '#main/compose/composeWindows/createComposeMailWindow.ts'
import { errorMessage } from '#main/foundation/failures.ts'
import { wallAgeMs } from '#main/foundation/wallClock.ts'
import { withTimeout } from '#main/foundation/withTimeout.ts'
import { t } from '#main/i18n/mainI18n.ts'
import type { Toast } from '#main/runtime/channels.ts'
import { beginTeardown, finishTeardown } from '#main/runtime/exitState.ts'
import type { Handlers } from '#main/runtime/requests.ts'
import { trackCron } from '#main/runtime/runEvery.ts'
import { getMainWindow, sendTo } from '#main/runtime/windowEvents.ts'
import { app } from '#platform/app.ts'
import type { AppWindow, Page } from '#platform/types.ts'
import { windows } from '#platform/windows.ts'
import { closeForExit, finishSendsForExit, relaunch, saveWindowsForExit } from '../exit/teardown.ts'
import { type DownloadedInstaller, downloadInstaller, refusalOfMacOS, runInstaller } from './installer.ts'
import { findNewerRelease, type Release, readUpdateSource, type UpdateSource } from './releaseFeed.ts'
import { UPDATE_REMIND_AFTER_MS, type UpdateMessage, UpdateState } from './updateState.ts'

const FIRST_CHECK_MS = 10_000
/**
 * Six hours, or 21,600,000 ms. Also the least time between two checks that are set off by a
 * window's focus.
 */
const CHECK_EVERY_MS = 6 * 60 * 60 * 1000
/**
 * How long an install waits for the system's verdict on the installer before it gives up and
 * leaves the app running.
 */
const ACCEPTANCE_TIMEOUT_MS = 120_000
/**
 * How long the closed-down app waits for the installer to take over before it exits anyway.
 */
const INSTALL_DEADLINE_MS = 30_000

let updates: AutoUpdates | null = null

/** Looks for newer versions from now on. Call it once, with the main window open. */
export function setupAutoUpdates(): void {
  const source = app.isPackaged ? readUpdateSource(app.appPath) : null
  if (source) {
    updates = new AutoUpdates(source)
    updates.start()
  } else if (app.isPackaged) {
    console.warn('[updates] No feed is set: this build does not look for updates')
  }
}

export const hasUpdates = (): boolean => updates !== null

/** The last step of a quit: a downloaded update installs itself while the app is closed. */
export async function installUpdateOnQuit(): Promise<void> {
  await updates?.installOnQuit()
}

/** For the end of the system's session, which would cut the installer off half-way. */
export function leaveUpdateForLater(): void {
  updates?.leaveForLater()
}

/**
 * Without updates each of these still answers. The state then comes from a fresh `UpdateState`, so
 * a page gets the same shape in both cases.
 */
export const updateRequests = {
  'updates:check': (event, options) => checkForUpdates(event.page, { silent: options?.silent === true }),
  'updates:download': () => updates?.startDownload() ?? null,
  'updates:get-state': () => updates?.current() ?? new UpdateState().current(),
  'updates:dismiss': (_event, version) => updates?.dismiss(version) ?? false,
  'updates:install': () => updates?.startInstall() ?? false,
} satisfies Handlers

/** A build without updates tells the asking page so. */
export async function checkForUpdates(asking: Page, { silent = false } = {}): Promise<boolean> {
  if (updates) return updates.check({ silent })
  // Becomes part of the text keys below: `noFeed` leads to `dialog.update.noFeedTitle` and
  // `dialog.update.noFeedMessage`.
  const why = app.isPackaged ? 'noFeed' : 'devMode'
  if (!silent)
    sendTo(asking, 'show-toast', {
      type: 'info',
      title: t(`dialog.update.${why}Title`),
      message: t(`dialog.update.${why}Message`),
    })
  return false
}

class AutoUpdates {
  readonly #source: UpdateSource
  readonly #state = new UpdateState()
  #release: Release | null = null
  /**
   * Set once a download is complete and emptied when the next one begins. Both ways to install do
   * nothing while it is null.
   */
  #installer: DownloadedInstaller | null = null
  /** Whether the system takes the installer; most have no say. */
  #verdict: Promise<'ready' | 'refused'> = Promise.resolve('ready')
  /**
   * The download that is running, or null. Whoever asks in the meantime shares it, so two
   * downloads do not run at once.
   */
  #download: Promise<boolean> | null = null
  #install: Promise<boolean> | null = null
  #lastFocusCheck = 0
  #firstCheck: NodeJS.Timeout | undefined
  #checks: NodeJS.Timeout | undefined
  #reminder: NodeJS.Timeout | undefined

  constructor(source: UpdateSource) {
    this.#source = source
  }

  start(): void {
    // Nobody asked for these checks, so a failure is logged and not shown. The catch also keeps it
    // from becoming an unhandled rejection.
    const check = () =>
      void this.#look({ userInitiated: false }).catch(error =>
        console.warn('[updates] The look for a newer version failed:', error),
      )
    // The timer below covers the case that the page has finished loading before this listener is
    // added.
    getMainWindow()?.page.once('did-finish-load', check)
    this.#firstCheck = setTimeout(check, FIRST_CHECK_MS)
    this.#checks = setInterval(check, CHECK_EVERY_MS)

    // Added to the windows that are open and to those created later. All share one time stamp, so
    // moving between windows sets off no further checks: after one at 12:00, a focus at 17:00 is
    // ignored and one at 18:01 checks again.
    const checkOnFocus = (window: AppWindow) =>
      window.on('focus', () => {
        if (wallAgeMs(this.#lastFocusCheck) <= CHECK_EVERY_MS) return
        this.#lastFocusCheck = Date.now()
        check()
      })
    windows.all().forEach(checkOnFocus)
    app.on('window-created', checkOnFocus)
    trackCron({ stop: () => this.#stopTimers() })
  }

  current(): UpdateMessage {
    return this.#state.current()
  }

  #stopTimers(): void {
    clearTimeout(this.#firstCheck)
    clearInterval(this.#checks)
    clearTimeout(this.#reminder)
  }

  /** Finds out whether there is a newer version, and tells the main window. */
  async #look({ userInitiated }: { userInitiated: boolean }): Promise<void> {
    const release = await findNewerRelease(this.#source, app.version)
    if (release) {
      // Kept before the window is told, so a download that is asked for in reply finds its
      // release.
      this.#release = release
      this.#tell(this.#state.available(release.info, { userInitiated }))
    } else {
      this.#tell(this.#state.notAvailable())
      if (userInitiated) this.#toast('info', 'noUpdates')
    }
  }

  /** A silent check leaves the windows alone, whatever it finds out. */
  async check({ silent }: { silent: boolean }): Promise<boolean> {
    const window = getMainWindow()
    if (!silent && window) {
      if (window.isMinimized()) window.restore()
      window.focus()
    }
    try {
      await this.#look({ userInitiated: !silent })
      return true
    } catch (error) {
      console.error('Update check failed:', error)
      if (!silent) this.#toast('error', 'error')
      return false
    }
  }

  leaveForLater(): void {
    // Without an installer, `installOnQuit` returns at once, and the update has to be downloaded
    // again to be installed.
    this.#installer = null
  }

  /**
   * Installs without starting the app again, since the user wanted to quit. A failure is just
   * logged, so the quit can go on.
   */
  async installOnQuit(): Promise<void> {
    if (!this.#installer) return
    // The quit does not wait for a verdict.
    if ((await this.#waitForVerdict(0)) !== 'ready') return
    try {
      await runInstaller(this.#installer, { startApp: false })
    } catch (error) {
      console.error('[updates] the update did not install on the way out:', error)
    }
  }

  startDownload(): Promise<boolean> {
    // The field is cleared on success and on failure, so the next request starts a new download
    // instead of getting the old result.
    this.#download ??= this.#downloadRelease().finally(() => {
      this.#download = null
    })
    return this.#download
  }

  async #downloadRelease(): Promise<boolean> {
    // Held in a local, because a check during the download may replace `#release`. The version
    // reported at the end is then still the one that was fetched.
    const release = this.#release
    this.#tell(this.#state.downloadStarted())
    try {
      // Thrown inside the try, so a request without a known release is reported to the window like
      // any other failed download.
      if (!release) throw new Error('There is no update to download')
      const folder = path.join(app.getPath('userData'), 'updates')
      // Emptied first, so that after a failed download no older installer is left to run at the
      // next quit.
      this.#installer = null
      this.#installer = await downloadInstaller(release.installer, folder, progress =>
        this.#tell(this.#state.progress(progress)),
      )
      // Not awaited: the window hears of the finished download first, and of the verdict once the
      // system has answered. On other platforms the verdict stays `ready`.
      if (process.platform === 'darwin') this.#verdict = this.#askSystem(this.#installer.file)
      this.#tell(this.#state.downloaded(release.info))
      return true
    } catch (error) {
      console.error('Update download failed:', error)
      this.#tell(this.#state.downloadFailed(errorMessage(error)))
      return false
    }
  }

  async #askSystem(file: string): Promise<'ready' | 'refused'> {
    const refusal = await refusalOfMacOS(file, app.appPath)
    if (!refusal) {
      this.#tell(this.#state.installReady())
      return 'ready'
    }
    const { kind, message } = refusal
    console.error(`[updates] the system refused the downloaded update (${kind}):`, message)
    this.#tell(this.#state.installFailed(kind, message))
    return 'refused'
  }

  /**
   * Running out of time does not end the system's check. The promise is kept, so a later install
   * can wait for the same verdict again.
   */
  #waitForVerdict(limitMs: number): Promise<'ready' | 'refused' | 'timeout'> {
    return withTimeout(this.#verdict, limitMs, () => 'timeout' as const)
  }

  dismiss(version: string): boolean {
    // The version comes from a page, so its type is checked at run time as well.
    if (typeof version !== 'string' || !this.#state.dismiss(version)) return false
    // A new dismissal replaces the pending reminder, so there is one timer at most.
    clearTimeout(this.#reminder)
    this.#reminder = setTimeout(() => this.#tell(this.#state.remind()), UPDATE_REMIND_AFTER_MS)
    return true
  }

  /** Whoever asks during an install gets the answer of that one. */
  startInstall(): Promise<boolean> {
    this.#install ??= this.#installUpdate().finally(() => {
      this.#install = null
    })
    return this.#install
  }

  async #installUpdate(): Promise<boolean> {
    // Held in a local, because a new download or `leaveForLater` may empty the field during the
    // waits below.
    const installer = this.#installer
    if (!installer) {
      console.warn('[updates] install asked for without a downloaded update')
      return false
    }
    const verdict = await this.#waitForVerdict(ACCEPTANCE_TIMEOUT_MS)
    // A refusal has already been told by `#askSystem`, so just the timeout needs a message here.
    // The next line ends the install in both cases.
    if (verdict === 'timeout') this.#tell(this.#state.installTimedOut())
    if (verdict !== 'ready') return false
    // Up to here nothing has been closed, so a false leaves the app running as before.
    if (!beginTeardown()) return false
    try {
      // The order matters: windows are saved and sends finished while the app is still up, and
      // closing comes last.
      await saveWindowsForExit()
      await finishSendsForExit()
      await closeForExit('before install')
    } catch (error) {
      console.error('updates:install teardown failed, restarting without the update:', error)
      // The teardown may have stopped half-way, so the app does not carry on in that state but
      // starts anew, without the update.
      finishTeardown()
      relaunch()
      app.exit(0)
      return false
    }
    finishTeardown()
    destroyComposeWindowsForExit()
    // Put off to a later turn of the event loop, so that the `true` below can settle the caller's
    // promise before the handover begins.
    setImmediate(() => void handOverToInstaller(installer))
    return true
  }

  #toast(type: Toast['type'], text: 'noUpdates' | 'error'): void {
    const page = this.#page()
    if (!page) return
    sendTo(page, 'show-toast', {
      type,
      title: t(`dialog.update.${text}Title`),
      message: t(`dialog.update.${text}Message`),
    })
  }

  #tell(message: UpdateMessage | null): void {
    // With no page to tell, the message is dropped. A page that opens later can ask for the state
    // with `updates:get-state`.
    const page = this.#page()
    if (message && page) sendTo(page, 'updates:state', message)
  }

  #page(): Page | null {
    const page = getMainWindow()?.page
    return page && !page.isDestroyed() ? page : null
  }
}

/**
 * Ends the process in every case: without its database the app is of no use. On
 * Windows and Linux the installer starts the new version, elsewhere and after a
 * failure the app starts itself again.
 */
async function handOverToInstaller(installer: DownloadedInstaller): Promise<void> {
  try {
    // Reaching the deadline is not treated as an error: the process still exits, and outside macOS
    // it does not start the app again itself, as the installer may still be at work.
    await withTimeout(runInstaller(installer, { startApp: true }), INSTALL_DEADLINE_MS, () => {})
    if (process.platform === 'darwin') relaunch()
  } catch (error) {
    console.error('[updates] the update did not install, restarting without it:', error)
    relaunch()
  }
  app.exit(0)
}
