import { openOwnPage } from './browser/ownPage.ts'
import type { PageTarget } from './browser/pageTarget.ts'

const NOTIFYING_PAGE = 'https://notifications.pendravell.invalid/'

/** Stays open, since the browser takes a notification away with its page. */
let notifyingPage: Promise<PageTarget> | null = null

/** Has the browser show it, in the browser's name. Returns whether the user clicked it, once it is gone. */
export async function notifyThroughBrowser(
  title: string,
  options: { body: string; silent: boolean },
): Promise<boolean> {
  const page = await openNotifyingPage()
  return page.evaluate<boolean>(`new Promise((resolve, reject) => {
    const notification = new Notification(${JSON.stringify(title)}, ${JSON.stringify(options)})
    notification.onclick = () => resolve(true)
    notification.onclose = () => resolve(false)
    notification.onerror = () => reject(new Error('The browser may not show notifications'))
  })`)
}

function openNotifyingPage(): Promise<PageTarget> {
  notifyingPage ??= openOwnPage(NOTIFYING_PAGE, ['notifications']).then(page => {
    page.on('gone', forget)
    return page
  })
  notifyingPage.catch(forget)
  return notifyingPage
}

function forget(): void {
  notifyingPage = null
}
