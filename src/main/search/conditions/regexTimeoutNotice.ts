/*
 * Reports a pattern that ran out of time, in the console and as a toast. The set of reported
 * patterns lasts as long as the process.
 */
import { t } from '#main/i18n/mainI18n.ts'
import { broadcast } from '#main/runtime/MainProcessHelper.ts'
import { onRegexTimeout, REGEX_TIME_LIMIT_MS } from './timedRegex.ts'

const MAX_SHOWN_PATTERN_LENGTH = 80

const announced = new Set<string>()

/** Tells the user once for each pattern that a mail was left out. A second call changes nothing. */
export function installRegexTimeoutNotice(): void {
  onRegexTimeout(announce)
}

function announce(pattern: string): void {
  if (announced.has(pattern)) return
  // Noted before anything is sent, so a failing broadcast does not lead to a second report.
  announced.add(pattern)
  console.warn(
    `[automation] a regular expression (${pattern.length} characters) took longer than ${REGEX_TIME_LIMIT_MS} ms on a mail; the mail was left out`,
  )
  // At most 80 characters and an ellipsis reach the toast.
  const shown =
    pattern.length > MAX_SHOWN_PATTERN_LENGTH ? `${pattern.slice(0, MAX_SHOWN_PATTERN_LENGTH)}…` : pattern
  broadcast('show-toast', {
    type: 'warning',
    title: t('automationDefinitions.regex.timeoutTitle'),
    message: t('automationDefinitions.regex.timeoutMessage', { pattern: shown }),
  })
}
