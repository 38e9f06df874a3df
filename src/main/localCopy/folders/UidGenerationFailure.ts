// What the offline queue stores as the last error of an action whose uids name other mails by now. Such an
// action has ended: it can only be discarded, and it holds nothing up.

const UID_GENERATION_FAILURE_PREFIX = 'uidvalidity:'
const MAILBOX_SWITCH_FAILURE_PREFIX = 'uidvalidity:switch:'

/** The server renumbered the folder. */
export function uidGenerationFailure(path: string): string {
  return `${UID_GENERATION_FAILURE_PREFIX} ${path}`
}

/** The account was pointed at another mailbox. */
export function mailboxSwitchFailure(path: string): string {
  return `${MAILBOX_SWITCH_FAILURE_PREFIX} ${path}`
}

/** The last error of the actions that waited behind a refused one. */
export const UID_GENERATION_DEPENDENCY =
  'dependency: predecessor refused, its folder was renumbered on the server'
export const MAILBOX_SWITCH_DEPENDENCY =
  'dependency: predecessor refused, its account was pointed at another mailbox'
