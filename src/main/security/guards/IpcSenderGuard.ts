import { isAppRendererUrl } from '#main/runtime/AppOrigin.ts'
import { appBase } from '#main/runtime/appBase.ts'
import { channels } from '#platform/channels.ts'
import type { Page, RequestEvent } from '#platform/types.ts'
import { type Exemption, refusalOf } from './IpcSenderPolicy.ts'
import { FINISHES_SEND, mayAskWhileLocked } from './lockPolicy.ts'

const exemptions = new WeakMap<Page, Exemption>()
/** Pages that have ever shown anything but the app; coming back does not clear them. */
const strangers = new WeakSet<Page>()
const logged = new Set<string>()

let isLocked = () => false

/** Keys may have to be looked up, and large files read. */
const SEND_ENDS_WITHIN_MS = 120_000

/** When the user pressed Send in a page, on the monotonic clock. */
const sendsBegun = new WeakMap<Page, number>()

/** From here on no channel answers anybody but the app's own pages. */
export function installIpcSenderGuard(): void {
  channels.setGuard((event, channel, kind) => {
    if (!isAllowed(event, channel)) return 'IPC sender rejected'
    const isRefused =
      kind === 'request' &&
      isLocked() &&
      !mayAskWhileLocked(channel) &&
      !(FINISHES_SEND.test(channel) && isFinishingSend(event.page))
    if (!isRefused) return null
    console.warn(`[AppLock] refused "${channel}"`)
    return 'Pendravell is locked'
  })
}

/** From here on the lock holds for every page's requests. */
export function provideLockState(isAppLocked: () => boolean): void {
  isLocked = isAppLocked
}

/** Many lock the computer right after Send: the mail goes out all the same when the lock came later. */
export function letSendFinish(page: Page): void {
  if (!isLocked()) sendsBegun.set(page, performance.now())
}

function isFinishingSend(page: Page): boolean {
  return performance.now() - (sendsBegun.get(page) ?? Number.NEGATIVE_INFINITY) < SEND_ENDS_WITHIN_MS
}

/** Gives a window that is not the app's a few channels of its own. */
export function allowIpcSender(page: Page, exemption: Exemption): void {
  exemptions.set(page, exemption)
}

/** Must hear of every document that a window's main frame has shown. */
export function noteShownDocument(page: Page, url: string): void {
  if (!isAppRendererUrl(url, appBase)) strangers.add(page)
}

function isAllowed({ page, pageUrl, frame }: RequestEvent, channel: string): boolean {
  const sender = {
    frameUrl: frame?.url ?? null,
    isMainFrame: frame?.hasParent === false,
    pageUrl,
    everLeftApp: strangers.has(page),
  }
  const refusal = refusalOf(sender, channel, appBase, exemptions.get(page))
  if (!refusal) return true
  const key = `${page.id}:${channel}`
  if (!logged.has(key)) {
    logged.add(key)
    console.error(
      `[ipc-guard] rejected "${channel}" (${refusal}) from`,
      sender.frameUrl?.slice(0, 200) ?? 'null',
    )
  }
  return false
}
