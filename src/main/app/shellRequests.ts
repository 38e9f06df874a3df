/*
 * Answers what pages ask about the program itself: its start at login, its role as mail client and
 * its log. Apart from the build offers, each handler here names a fallback of false or null for a
 * failure, so that the page gets an answer instead of a failed request. A separate listener passes
 * a change of shortcuts on to the other windows.
 */
import { guarded } from '#main/foundation/failures.ts'
import { logger, updateLogLevel } from '#main/foundation/log/Logger.ts'
import { becomeMailClient } from '#main/runtime/mailClient.ts'
import type { Handlers, MessageListener } from '#main/runtime/requests.ts'
import { sendTo } from '#main/runtime/windowEvents.ts'
import { app } from '#platform/app.ts'
import { opener } from '#platform/opener.ts'
import { windows } from '#platform/windows.ts'
import { buildOffers } from './buildOffers.ts'

/** What pages ask of the app as a program: its place in the system, its log, its other windows. */
export const shellRequests = {
  'app:get-build-offers': buildOffers,
  'app:set-launch-at-startup': (_event, enabled) =>
    guarded(
      'app:set-launch-at-startup handler failed:',
      () => {
        // The declared type is not checked at run time, so anything other than exactly `true`
        // counts as off.
        app.setLaunchAtLogin(enabled === true)
        return true
      },
      false,
    ),
  'app:get-launch-at-startup': () =>
    guarded('app:get-launch-at-startup handler failed:', () => app.getLaunchAtLogin(), false),
  'app:set-default-mail-client': (_event, enabled) =>
    guarded(
      'app:set-default-mail-client handler failed:',
      () => (enabled === true ? becomeMailClient() : app.removeAsDefaultProtocolClient('mailto')),
      false,
    ),
  'app:is-default-mail-client': () => {
    try {
      return app.isDefaultProtocolClient('mailto')
    } catch {
      return false
    }
  },

  'logging:update-level': () =>
    guarded(
      'logging:update-level error:',
      () => {
        // The request carries no level; it only tells that the level is to be updated.
        updateLogLevel()
        return true
      },
      false,
    ),
  'logging:get-path': () => guarded('logging:get-path error:', () => logger.getLogsPath(), null),
  'logging:open-folder': () =>
    guarded(
      'logging:open-folder error:',
      async () => (await opener.openPath(logger.getLogsPath())) === '',
      false,
    ),
} satisfies Handlers

/**
 * The sender is left out because the news came from it, and destroyed pages are skipped.
 */
export const tellOthersOfShortcuts: MessageListener<'shortcuts-settings-changed'> = event => {
  for (const { page } of windows.all()) {
    if (page.id !== event.page.id && !page.isDestroyed()) sendTo(page, 'shortcuts-settings-changed')
  }
}
