import { logger, updateLogLevel } from '#main/foundation/Logger.ts'
import { app } from '#platform/app.ts'
import { opener } from '#platform/opener.ts'
import { windows } from '#platform/windows.ts'
import { sendTo } from './MainProcessHelper.ts'
import { handleRequest, onMessage } from './requests.ts'

/** What pages ask of the app as a program: its place in the system, its log, its other windows. */
export function registerShellRequests(): void {
  handleRequest('app:set-launch-at-startup', (_event, enabled) =>
    attempt('app:set-launch-at-startup handler failed:', false, () => {
      app.setLaunchAtLogin(enabled === true)
      return true
    }),
  )
  handleRequest('app:get-launch-at-startup', () =>
    attempt('app:get-launch-at-startup handler failed:', false, () => app.getLaunchAtLogin()),
  )
  handleRequest('app:set-default-mail-client', (_event, enabled) =>
    attempt('app:set-default-mail-client handler failed:', false, () =>
      enabled === true
        ? app.setAsDefaultProtocolClient('mailto')
        : app.removeAsDefaultProtocolClient('mailto'),
    ),
  )
  handleRequest('app:is-default-mail-client', () => {
    try {
      return app.isDefaultProtocolClient('mailto')
    } catch {
      return false
    }
  })

  handleRequest('logging:update-level', () =>
    attempt('logging:update-level error:', false, () => {
      updateLogLevel()
      return true
    }),
  )
  handleRequest('logging:get-path', () =>
    attempt('logging:get-path error:', null, () => logger.getLogsPath()),
  )
  handleRequest('logging:open-folder', () =>
    attempt(
      'logging:open-folder error:',
      false,
      async () => (await opener.openPath(logger.getLogsPath())) === '',
    ),
  )

  onMessage('shortcuts-settings-changed', event => {
    for (const { page } of windows.all()) {
      if (page.id !== event.page.id && !page.isDestroyed()) sendTo(page, 'shortcuts-settings-changed')
    }
  })
}

async function attempt<T>(failure: string, neutral: T, work: () => T | Promise<T>): Promise<T> {
  try {
    return await work()
  } catch (error) {
    console.error(failure, error)
    return neutral
  }
}
