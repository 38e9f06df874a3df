import { ref, shallowReadonly, shallowRef } from 'vue'
import type { AccountRecord } from '#main/accounts/channels.ts'
import type { SignInPauseCause } from '#main/connections/AccountSignInGate.ts'

/** Why nothing can be fetched for an account until the user does something about it. */
export type AccountProblem = SignInPauseCause | 'credentials-missing'

const accounts = shallowRef<AccountRecord[]>([])
const isLoaded = ref(false)
const problems = shallowRef<ReadonlyMap<number, AccountProblem>>(new Map())

/** The accounts in the user's order, each with its folders. All of a page's modules share one list. */
export function useMailAccounts() {
  return { accounts: shallowReadonly(accounts), isLoaded, problems: shallowReadonly(problems), loadAccounts }
}

async function loadAccounts(): Promise<void> {
  try {
    const [loaded] = await Promise.all([window.emailAPI.loadMailAccountsFromDB(), loadProblems()])
    accounts.value = loaded
    isLoaded.value = true
  } catch (error) {
    console.error('The accounts could not be loaded:', error)
  }
}

async function loadProblems(): Promise<void> {
  const [pauses, withoutCredentials] = await Promise.all([
    window.emailAPI.getMailAccountSignInPauses(),
    window.emailAPI.getMailAccountsWithoutCredentials(),
  ])
  problems.value = new Map<number, AccountProblem>([
    ...pauses.map(({ accountId, cause }) => [accountId, cause] as const),
    ...withoutCredentials.map(id => [id, 'credentials-missing'] as const),
  ])
}

/** Loads the list and keeps it as the main process has it; for the window that shows accounts, once. */
export function followMailAccounts(): Promise<void> {
  window.emailAPI.onTriggerRefreshAllMailDataFromDB(() => void loadAccounts())
  window.channelAPI.on('mail-account:sign-in-pauses-changed', () => void loadProblems())
  // The event above reaches the main window only; the other windows look when the user comes back to them.
  window.addEventListener('focus', () => void loadAccounts())
  return loadAccounts()
}
