/*
 * Shows system notifications and turns what happens to them into events. With a scripted system,
 * `create` makes an object that hands title and text to that system or to the browser; otherwise
 * the notification goes over the session bus to the desktop's notification service. On the bus,
 * the first send asks for the capabilities and subscribes to the service's signals, and later
 * sends share that promise. The id in the service's reply files the object in `shown`, where the
 * signal handlers find it again.
 */
import { pathToFileURL } from 'node:url'
import { notifyThroughBrowser } from './browserNotification.ts'
import { hasSessionBus, sessionBus, Typed } from './dbus.ts'
import { DESKTOP_ID } from './desktopRegistration.ts'
import { Emitter } from './emitter.ts'
import { scriptedSystem } from './systems/system.ts'
import type { NotificationEvents, Notifications, SystemNotification } from './types.ts'

const SERVICE = {
  destination: 'org.freedesktop.Notifications',
  path: '/org/freedesktop/Notifications',
  interface: 'org.freedesktop.Notifications',
}
const CLICK = 'default'
const REPLY = 'inline-reply'
/** The service decides how long a notification stays. */
const USUAL_TIME = -1

type Options = Parameters<Notifications['create']>[0]

/**
 * Keyed by the service's id. An entry leaves when the service reports the notification closed or
 * goes away itself.
 */
const shown = new Map<number, DesktopNotification>()
/**
 * Shared by all sends, so the signals are subscribed once and not once per notification.
 */
let capabilities: Promise<string[]> | null = null

class DesktopNotification extends Emitter<NotificationEvents> implements SystemNotification {
  readonly #options: Options
  #id: Promise<number> | null = null

  constructor(options: Options) {
    super()
    this.#options = options
  }

  show(): void {
    // A second call sends nothing new; it reports the outcome of the first one again.
    this.#id ??= this.#send()
    this.#id.then(
      () => this.emit('show'),
      error => this.emit('failed', (error as Error).message),
    )
  }

  close(): void {
    // Does nothing before `show()`. The 'close' event comes later, from the service's
    // NotificationClosed signal.
    this.#id
      ?.then(id => sessionBus.call({ ...SERVICE, member: 'CloseNotification', signature: 'u', body: [id] }))
      .catch(() => {})
  }

  async #send(): Promise<number> {
    capabilities ??= startListening()
    // A failed start is forgotten so that the next notification tries again; this one still fails
    // through `show()`.
    const offered = await capabilities.catch(error => {
      capabilities = null
      throw error
    })
    const { title, body = '', icon } = this.#options
    // The body follows the signature item by item. Text is escaped only for a service that reads
    // markup, since any other would display the entities as they are.
    const [id] = await sessionBus.call({
      ...SERVICE,
      member: 'Notify',
      signature: 'susssasa{sv}i',
      body: [
        'Pendravell',
        0,
        icon ? pathToFileURL(icon).href : '',
        title,
        offered.includes('body-markup') ? escapeMarkup(body) : body,
        offered.includes('actions') ? this.#actions(offered) : [],
        this.#hints(),
        USUAL_TIME,
      ],
    })
    shown.set(id as number, this)
    return id as number
  }

  /** Keys and labels in turns. */
  #actions(offered: string[]): string[] {
    const { actions = [], replyPlaceholder } = this.#options
    const reply = replyPlaceholder && offered.includes(REPLY) ? [REPLY, replyPlaceholder] : []
    // Labels 'Open' and 'Later' give ['default', '', '0', 'Open', '1', 'Later']. The service sends
    // back the key, so '1' becomes the event 'action' with 1.
    return [CLICK, '', ...actions.flatMap((label, index) => [String(index), label]), ...reply]
  }

  #hints(): Record<string, Typed> {
    const { silent, replyPlaceholder, outlivesApp } = this.#options
    return {
      // Some desktops take away what belongs to a program that has ended.
      ...(!outlivesApp && { 'desktop-entry': new Typed('s', DESKTOP_ID) }),
      ...(silent && { 'suppress-sound': new Typed('b', true) }),
      ...(replyPlaceholder && { 'x-kde-reply-placeholder-text': new Typed('s', replyPlaceholder) }),
    }
  }
}

/** A title and a text, which the system takes away by itself. */
class PlainNotification extends Emitter<NotificationEvents> implements SystemNotification {
  readonly #options: Options

  constructor(options: Options) {
    super()
    this.#options = options
  }

  show(): void {
    const { title, body = '', silent = false, outlivesApp } = this.#options
    // A notification left behind this way emits no events, not even 'show'.
    if (outlivesApp) return scriptedSystem()!.leaveNotification({ title, body })
    const notify = scriptedSystem()?.notify
    const gone = notify ? notify({ title, body }) : notifyThroughBrowser(title, { body, silent })
    gone.then(
      wasClicked => this.emit(wasClicked ? 'click' : 'close'),
      error => this.emit('failed', (error as Error).message),
    )
    // Still comes before the other events, because promise callbacks run only after this method
    // has returned.
    this.emit('show')
  }

  close(): void {}
}

export const notifications: Notifications = {
  isSupported: () => scriptedSystem() !== undefined || hasSessionBus(),
  create: options => (scriptedSystem() ? new PlainNotification(options) : new DesktopNotification(options)),
}

/** Returns what the notification service can do. */
async function startListening(): Promise<string[]> {
  const [offered] = await sessionBus.call({ ...SERVICE, member: 'GetCapabilities' })
  const on = (member: string, take: (notification: DesktopNotification, detail: unknown) => void) =>
    sessionBus.onSignal({ interface: SERVICE.interface, member }, ([id, detail]) => {
      // The signals also tell of notifications that are not in the map; those are passed over.
      const notification = shown.get(id as number)
      if (notification) take(notification, detail)
    })
  await on('ActionInvoked', (notification, key) => {
    // The reply key is ignored here because the text itself arrives with NotificationReplied.
    if (key === CLICK) notification.emit('click')
    else if (key !== REPLY) notification.emit('action', Number(key))
  })
  await on('NotificationReplied', (notification, text) => notification.emit('reply', String(text)))
  await sessionBus.onSignal({ interface: SERVICE.interface, member: 'NotificationClosed' }, ([id]) => {
    const notification = shown.get(id as number)
    shown.delete(id as number)
    notification?.emit('close')
  })
  // The next one counts from one again: its numbers then mean what other programs show, and so do the replies to them.
  await sessionBus.onServiceLost(SERVICE.destination, () => {
    // Copied before the map is emptied, so each open notification still gets its 'close'.
    const lost = [...shown.values()]
    shown.clear()
    for (const notification of lost) notification.emit('close')
  })
  return offered as string[]
}

function escapeMarkup(text: string): string {
  // The ampersand goes first: 'a<b' becomes 'a&lt;b', while the other order would turn that into
  // 'a&amp;lt;b'.
  return text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')
}
