/*
 * Answers the session's permission requests from the permission's name and the asking address,
 * both of which must fit.
 */
import { isAppRendererUrl } from '#main/runtime/AppOrigin.ts'
import { appBase } from '#main/runtime/appBase.ts'
import { session } from '#platform/session.ts'

const APP_PERMISSIONS = ['clipboard-sanitized-write']

/** The app's own pages may write to the clipboard; nobody may anything else. */
export function installPermissionGuard(): void {
  // Keyed by permission alone: a second denial of the same permission stays silent, even when
  // another address asks.
  const logged = new Set<string>()
  session.setPermissionHandler((permission, page, requestingUrl) => {
    const url = requestingUrl || page?.getURL() || ''
    if (APP_PERMISSIONS.includes(permission) && isAppRendererUrl(url, appBase)) return true
    if (!logged.has(permission)) {
      logged.add(permission)
      console.warn(`[permission-guard] denied "${permission}" for`, url.slice(0, 200))
    }
    return false
  })
}
