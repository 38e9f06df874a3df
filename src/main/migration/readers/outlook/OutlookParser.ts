/*
 * Chooses the Outlook reader by the running platform and lets it fill one shared scan result. On
 * other platforms it returns an error at once.
 */
import { errorMessage } from '#main/foundation/failures.ts'
import type { ProfileReader } from '../../importModel.ts'
import { emptyScan } from '../scanSteps.ts'
import { parseProfileMacOS } from './outlookOnMac.ts'
import { parseProfileWindows } from './outlookOnWindows.ts'
import { warn } from './outlookScan.ts'

export const outlookParser: ProfileReader = {
  async parseProfile(profilePath) {
    const result = emptyScan()
    try {
      if (process.platform === 'darwin') parseProfileMacOS(profilePath, result)
      else if (process.platform === 'win32') parseProfileWindows(result)
      else return { ...result, errors: ['Outlook parsing is only supported on Windows and macOS'] }
      // Reached after either reader returns normally. If one throws, this warning is skipped,
      // while whatever the reader had already stored stays in the result.
      warn(
        result,
        'outlook-rules-server-side',
        'Outlook rules are stored server-side and cannot be imported directly',
      )
    } catch (error) {
      result.errors.push(`Failed to parse Outlook profile: ${errorMessage(error)}`)
    }
    return result
  },
}
