/*
 * Opens a hidden page in the window browser, serves it an empty document written here, grants its
 * origin the permissions, and hands it over once that document has loaded.
 */
import { windowBrowser } from './browsers.ts'
import { GoneError } from './connection.ts'
import type { PageTarget } from './pageTarget.ts'

/** Opens an empty hidden page at a made-up address. It alone may use what `permissions` names. */
export async function openOwnPage(url: string, permissions: string[]): Promise<PageTarget> {
  const loaded = Promise.withResolvers<void>()
  const page = await windowBrowser.openHidden(url, target => {
    target.ownNavigation = url
    target.writtenDocuments.set(url, '<!doctype html>')
    target.tell('Emulation.setFocusEmulationEnabled', { enabled: true })
    // A load of any other document, such as the one the page began with, does not count.
    target.on('loaded', () => target.url === url && loaded.resolve())
    target.on('gone', () => loaded.reject(new GoneError('The page is gone')))
  })
  try {
    await page.connection.call('Browser.grantPermissions', { origin: new URL(url).origin, permissions })
    await loaded.promise
    return page
  } catch (error) {
    // If the grant failed, nobody awaits this promise, and closing the page may still reject it;
    // without the handler that would be an unhandled rejection.
    loaded.promise.catch(() => {})
    page.connection.tell('Target.closeTarget', { targetId: page.targetId })
    throw error
  }
}
