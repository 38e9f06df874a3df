import { errorMessage } from '#main/foundation/failures.ts'
import { app } from '#platform/app.ts'
import { opener } from '#platform/opener.ts'

/**
 * The user wants email links to open the app. Windows lets nobody but him choose that, so its settings open. False when
 * the system does not take the app.
 */
export function becomeMailClient(): boolean {
  const isOffered = app.setAsDefaultProtocolClient('mailto')
  if (isOffered && process.platform === 'win32' && !app.isDefaultProtocolClient('mailto')) {
    opener
      .openExternal('ms-settings:defaultapps')
      .catch((error: unknown) => console.warn('The settings did not open:', errorMessage(error)))
  }
  return isOffered
}
