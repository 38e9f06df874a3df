import { appEvents } from './browser/appState.ts'
import { type BusSignal, hasSessionBus, sessionBus, systemBus } from './dbus.ts'
import { Emitter } from './emitter.ts'
import { type SessionState, scriptedSystem } from './systems/system.ts'
import type { Power, PowerEvents, Unsubscribe } from './types.ts'
import { readIdleSeconds } from './x11/x11Idle.ts'

const LOGIN_MANAGER = {
  destination: 'org.freedesktop.login1',
  path: '/org/freedesktop/login1',
  interface: 'org.freedesktop.login1.Manager',
}

/** Each desktop's lock screen tells under a name of its own that it covers the screen or has gone. */
const LOCK_SCREENS = ['org.freedesktop', 'org.gnome', 'org.cinnamon', 'org.mate', 'org.xfce'].map(
  owner => `${owner}.ScreenSaver`,
)

const SLEEP_GAP_MS = 60_000

class SystemPower extends Emitter<PowerEvents> implements Power {
  #isWatching = false
  #isLocked = false
  #lastReport: (SessionState & { at: number }) | null = null

  override on<K extends keyof PowerEvents>(
    event: K,
    listener: (...args: PowerEvents[K]) => void,
  ): Unsubscribe {
    this.#watch()
    return super.on(event, listener)
  }

  async getIdleSeconds(): Promise<number | null> {
    if (!scriptedSystem()) return readIdleSeconds()
    this.#watch()
    const report = this.#lastReport
    return report && Date.now() - report.at < SLEEP_GAP_MS ? report.idleSeconds : null
  }

  #watch(): void {
    if (this.#isWatching) return
    this.#isWatching = true
    const system = scriptedSystem()
    if (system) return system.watchSession(state => this.#noteReport(state))
    this.#watchSystem().catch(error => console.warn('Sleep is not noticed:', (error as Error).message))
    if (hasSessionBus()) {
      this.#watchSession().catch(error =>
        console.warn('The lock screen is not noticed:', (error as Error).message),
      )
    }
  }

  /** These systems don't announce a sleep; it shows afterwards, as a gap between two reports. */
  #noteReport(state: SessionState): void {
    const hasSlept = this.#lastReport && Date.now() - this.#lastReport.at > SLEEP_GAP_MS
    this.#lastReport = { ...state, at: Date.now() }
    if (hasSlept) {
      this.emit('suspend')
      this.emit('resume')
    }
    this.#noteLock(state.isLocked)
    if (state.ending === 'asked') appEvents.emit('query-session-end')
    if (state.ending === 'begun') appEvents.emit('session-end')
  }

  async #watchSystem(): Promise<void> {
    const { interface: manager } = LOGIN_MANAGER
    await systemBus.onSignal({ interface: manager, member: 'PrepareForSleep' }, ([isGoing]) =>
      this.emit(isGoing ? 'suspend' : 'resume'),
    )
    await systemBus.onSignal({ interface: manager, member: 'PrepareForShutdown' }, ([isGoing]) => {
      if (isGoing) this.emit('shutdown')
    })
    // Desktops without a lock screen of their own are asked to lock by the login manager alone.
    const ask = (member: string, signature: string, body: unknown[]) =>
      systemBus.call({ ...LOGIN_MANAGER, member, signature, body })
    // An app that the service manager started is in no session. Only older login managers don't know "auto".
    const [ownSession] = await ask('GetSession', 's', ['auto']).catch(() =>
      ask('GetSessionByPID', 'u', [process.pid]),
    )
    const session = (member: string): BusSignal => ({ interface: 'org.freedesktop.login1.Session', member })
    // Each one counts: a locker outside a desktop never tells that the user is back.
    await systemBus.onSignal(session('Lock'), (_, path) => path === ownSession && this.emit('lock-screen'))
    await systemBus.onSignal(session('Unlock'), (_, path) => path === ownSession && this.#noteLock(false))
  }

  async #watchSession(): Promise<void> {
    for (const name of LOCK_SCREENS) {
      await sessionBus.onSignal({ interface: name, member: 'ActiveChanged' }, ([isActive]) =>
        this.#noteLock(isActive === true),
      )
    }
  }

  #noteLock(isLocked: boolean): void {
    if (isLocked === this.#isLocked) return
    this.#isLocked = isLocked
    this.emit(isLocked ? 'lock-screen' : 'unlock-screen')
  }
}

export const power: Power = new SystemPower()
