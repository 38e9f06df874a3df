import { setting } from '#main/foundation/settings.ts'

export const runtimeSettings = {
  /** The empty text follows the system. */
  language: setting('language', ''),
  debugLogs: setting('logging.enableDebugLogs', false),
  spellcheckEnabled: setting('compose.spellcheckEnabled', true),
  /** None chosen follows the app's language. */
  spellcheckLanguages: setting<string[]>('compose.spellcheckLanguages', []),
  /** That the user has added to the dictionary. */
  ownWords: setting<string[]>('compose.ownWords', []),
}
