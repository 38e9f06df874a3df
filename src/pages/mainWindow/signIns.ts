/*
 * Watches the accounts for sign-in problems and keeps one error notice per account for as long as
 * its problem lasts. A map of what has been told keeps the same problem from being announced at
 * each change, and drives the clean-up once the problem is gone. The button in a notice leads to
 * mendAccount, which chooses between a small password dialog and the account's settings.
 */
import { defineAsyncComponent, watch } from 'vue'
import type { AccountRecord } from '#main/accounts/channels.ts'
import { accountAddressLabel, signInExpiredToastKey } from '#main/foundation/addresses/accountLabels.ts'
import { sendingPausedToastKey } from '#main/sending/shared/noticeKeys.ts'
import { attempt } from '#pages/composables/attempt.ts'
import { problemText } from '#pages/composables/problemText.ts'
import { showDialog } from '#pages/composables/useDialog.ts'
import { type AccountProblem, useMailAccounts } from '#pages/composables/useMailAccounts.ts'
import { useToast } from '#pages/composables/useToast.ts'
import { t } from '#pages/i18n.ts'

const PasswordDialog = defineAsyncComponent(() => import('#pages/accountSetup/PasswordDialog.vue'))

/** Tells at once of every account whose sign-in stopped working, with the way on, until it works again. */
export function followSignIns(): void {
  const toast = useToast()
  const { accounts, problems } = useMailAccounts()
  // The problem last announced for each account id. An account is in here exactly while its notice
  // may still need removing.
  const told = new Map<number, AccountProblem>()

  function tell(account: AccountRecord, problem: AccountProblem): void {
    // A rejected password can be typed anew; other problems call for the whole sign-in.
    const way = problem === 'auth-rejected' ? 'enterPassword' : 'signInAgain'
    const notice = {
      title: problemText(problem),
      message: accountAddressLabel(account, accounts.value),
      action: {
        label: t(`settings.accounts.${way}`),
        callback: () => void attempt(() => mendAccount(account.id)),
        keepOpen: true,
      },
    }
    // The key depends on the account alone, so a second problem of the same account shares the key
    // of the first.
    const key = signInExpiredToastKey(account.id)
    // The main process may have told of it already, without the way on.
    toast.update(toast.add({ type: 'error', key, timeoutMs: 0, ...notice }), notice)
  }

  // Accounts are watched as well, because a problem may be known before its account is in the
  // list; it is then told when the account appears.
  watch([problems, accounts], ([problems, accounts]) => {
    for (const account of accounts) {
      const problem = problems.get(account.id)
      // Tells again when the kind of problem changes, but not when the watcher merely runs again
      // with the same one.
      if (problem && told.get(account.id) !== problem) tell(account, problem)
      if (problem) told.set(account.id, problem)
    }
    // Deleting from a Map while going through its keys is allowed and skips none of the rest.
    for (const id of told.keys()) {
      if (problems.has(id)) continue
      told.delete(id)
      // Once the sign-in works, the notice that sending was paused has lost its cause too. The
      // keys are built here, since the id in the loop below is a toast's and hides the account's.
      const ended = [signInExpiredToastKey(id), sendingPausedToastKey(id)]
      for (const { id } of toast.toasts.filter(({ key = '' }) => ended.includes(key))) toast.remove(id)
    }
  })
}

/** Leads to the one field that is wrong, or to the account's sign-in where it takes more than that. */
export async function mendAccount(accountId: number): Promise<void> {
  const isRefused = useMailAccounts().problems.value.get(accountId) === 'auth-rejected'
  // The credentials are asked about just after a rejected password, as no other problem can lead
  // to the dialog.
  const summary = isRefused ? await window.emailAPI.getMailAccountCredentialsSummary(accountId) : undefined
  // One password field is enough where the account shares a single password and does not use
  // OAuth. With separate passwords, or no summary, the settings open.
  if (summary?.sharesPassword && !summary.usesOAuth) return showDialog(PasswordDialog, { summary })
  await window.windowAPI.openSettingsWindow(`accounts/${accountId}`)
}
