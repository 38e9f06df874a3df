/*
 * Turns the per-folder results of emptying trash or junk into a single translated notice. Results
 * are grouped by outcome, and an outcome other than 'emptied' becomes one line with the accounts
 * it concerns. Whether such lines exist, and whether any folder was emptied, decides between info,
 * success and warning.
 */
import type { Translator } from '#main/queue/shared/moveRefusal.ts'
import type { EmptiedFolder, EmptyFolderRole } from '../channels.ts'

const EMPTIED_KEYS = {
  trash: { one: 'mailList.emptyFolder.trashEmptied', all: 'mailList.emptyFolder.allTrashEmptied' },
  junk: { one: 'mailList.emptyFolder.junkEmptied', all: 'mailList.emptyFolder.allJunkEmptied' },
} as const

const REASON_KEYS = {
  'not-permitted': 'mailList.emptyFolder.reasonNotPermitted',
  renumbered: 'mailList.emptyFolder.reasonRenumbered',
  busy: 'mailList.emptyFolder.reasonBusy',
  'sign-in': 'mailList.emptyFolder.reasonSignIn',
  failed: 'mailList.emptyFolder.reasonFailed',
} as const

export function isEmptyFolderRole(role: unknown): role is EmptyFolderRole {
  return role === 'trash' || role === 'junk'
}

/** One notice for all the folders of an emptying; `grouped` when it was All Trash or All Junk. */
export function emptyFolderNotice(
  role: EmptyFolderRole,
  grouped: boolean,
  { results }: { results: readonly EmptiedFolder[] },
  t: Translator,
): { type: 'info' | 'success' | 'warning'; title?: string; message: string } {
  if (results.length === 0) return { type: 'info', message: t('mailList.emptyFolder.nothingToEmpty', {}) }
  // Groups keep the order in which outcomes first occur: two 'busy' folders and one 'failed' give
  // two lines, not three.
  const byOutcome = Map.groupBy(results, folder => folder.outcome)
  const lines = [...byOutcome].flatMap(([outcome, folders]) => {
    // The set names an account once even when several of its folders share the outcome; an empty
    // name gives way to the id.
    const names = new Set(folders.map(folder => folder.accountName || String(folder.accountId)))
    return outcome === 'emptied' ? [] : [t(REASON_KEYS[outcome], { accounts: [...names].join(', ') })]
  })
  // Results are not empty here, so no lines means that each folder was emptied.
  if (lines.length === 0)
    return { type: 'success', message: t(EMPTIED_KEYS[role][grouped ? 'all' : 'one'], {}) }
  const title = byOutcome.has('emptied')
    ? 'mailList.emptyFolder.partlyEmptiedTitle'
    : 'mailList.emptyFolder.nothingDeletedTitle'
  return { type: 'warning', title: t(title, {}), message: lines.join('\n') }
}
