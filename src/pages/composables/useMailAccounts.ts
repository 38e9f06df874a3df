import { computed, ref, shallowReadonly, shallowRef } from 'vue'
import type { AccountRecord } from '#main/accounts/channels.ts'
import type { CounterUpdate } from '#main/actions/channels.ts'
import type { SignInPauseCause } from '#main/connections/AccountSignInGate.ts'

/** Why nothing can be fetched for an account until the user does something about it. */
export type AccountProblem = SignInPauseCause | 'credentials-missing'

const accounts = shallowRef<AccountRecord[]>([])
const isLoaded = ref(false)
const problems = shallowRef<ReadonlyMap<number, AccountProblem>>(new Map())
const foldersById = computed(
  () => new Map(accounts.value.flatMap(({ mailboxes }) => mailboxes.map(folder => [folder.id, folder]))),
)

/** The accounts in the user's order, each with its folders. All of a page's modules share one list. */
export function useMailAccounts() {
  return {
    accounts: shallowReadonly(accounts),
    isLoaded,
    problems: shallowReadonly(problems),
    foldersById,
    loadAccounts,
    adoptCounters,
  }
}

async function loadAccounts(): Promise<void> {
  try {
    // Taken as soon as it is there, or it would overwrite counters that were pushed meanwhile.
    const takeAccounts = async () => (accounts.value = await window.emailAPI.loadMailAccountsFromDB())
    await Promise.all([takeAccounts(), loadProblems()])
    isLoaded.value = true
  } catch (error) {
    console.error('The accounts could not be loaded:', error)
  }
}

function adoptCounters(updates: readonly CounterUpdate[]): void {
  const byId = new Map(updates.map(update => [update.mailboxId, update]))
  accounts.value = accounts.value.map(account => ({
    ...account,
    mailboxes: account.mailboxes.map(folder => {
      const update = byId.get(folder.id)
      return update ? { ...folder, amountMessages: update.messages, amountUnseen: update.unseen } : folder
    }),
  }))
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
