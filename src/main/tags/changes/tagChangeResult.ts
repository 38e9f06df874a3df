import { readNote, writeNote } from '#main/database/notebook.ts'
import { accountDisplayName } from '#main/foundation/addresses/accountLabels.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { findAccount } from '#main/localCopy/accounts/MailAccountDAO.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'

/** How the server side ended for one mail. */
export type MailTagState = 'synced' | 'local-only' | 'queued' | 'not-routable' | 'failed' | 'not-permitted'

/** Each mail that the caller named stands in one of the six lists from `syncedPids` on. */
export interface ApplyTagResult {
  /** The change is saved on this device, whatever the server said. */
  localApplied: boolean
  serverState: MailTagState | 'partial'
  /** The rows that really changed, other folder copies included. */
  changedPids: number[]
  syncedPids: number[]
  /** Mails that are on no server. */
  localOnlyPids: number[]
  enqueuedPids: number[]
  /** Mails without an account or a folder. */
  notRoutablePids: number[]
  failedPids: number[]
  /** Mails whose folder refuses the keyword but takes one that the change replaces. */
  notPermittedPids: number[]
  localFailure?: 'busy' | 'error'
}

export function resultOf(states: ReadonlyMap<number, MailTagState>): ApplyTagResult {
  const pidsIn = (state: MailTagState) => [...states.keys()].filter(pid => states.get(pid) === state)
  const [first = 'synced', second] = new Set(states.values())
  return {
    localApplied: false,
    serverState: second ? 'partial' : first,
    changedPids: [],
    syncedPids: pidsIn('synced'),
    localOnlyPids: pidsIn('local-only'),
    enqueuedPids: pidsIn('queued'),
    notRoutablePids: pidsIn('not-routable'),
    failedPids: pidsIn('failed'),
    notPermittedPids: pidsIn('not-permitted'),
  }
}

export function failedResult(pids: Iterable<number>): ApplyTagResult {
  return { ...resultOf(new Map()), serverState: 'failed', failedPids: [...new Set(pids)] }
}

/** One toast for the most pressing of what did not reach the server. */
export function toastForResult(tag: string, result: ApplyTagResult, total: number, readOnly: number): void {
  const kinds = [
    ['tagSyncQueued', result.enqueuedPids.length],
    [
      'tagSyncFailed',
      result.failedPids.length || result.notPermittedPids.length || result.notRoutablePids.length,
    ],
    ['tagSyncLocalOnly', result.localOnlyPids.length + readOnly],
  ] as const
  const [kind, count = 0] = kinds.find(([, count]) => count > 0) ?? []
  if (!kind) return
  const message = t(`mailActions.toasts.${kind}${count === 1 ? 'One' : 'Many'}`, { tag, count, total })
  showToast(kind === 'tagSyncFailed' ? 'error' : 'info', message)
}

const TOLD = 'accounts_told_that_tags_stay_here'

/** Nothing is left to do where a server takes no keywords, but the user's other devices will not see the tags. */
export function tellOnceThatTagsStayHere(accountId: number): void {
  const told: number[] = JSON.parse(readNote(TOLD) ?? '[]')
  if (told.includes(accountId)) return
  writeNote(TOLD, JSON.stringify([...told, accountId]))
  const account = accountDisplayName(findAccount(accountId) ?? {})
  showToast('info', t('mailActions.toasts.onlyHereByServer', { account }))
}

export function toastForLocalFailure(tag: string, count: number): void {
  showToast('error', t(`mailActions.toasts.tagSaveFailed${count === 1 ? 'One' : 'Many'}`, { tag, count }))
}

export function toastForMailsWithoutId(): void {
  showToast('error', t('mailActions.toasts.tagNoIdentity'))
}

function showToast(type: 'info' | 'error', message: string): void {
  broadcast('show-toast', { type, title: t('mailActions.toasts.tagSyncTitle'), message })
}
