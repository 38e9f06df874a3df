import { computed, ref, shallowReadonly, shallowRef } from 'vue'
import type { AccountRecord, FolderRecord } from '#main/accounts/channels.ts'
import type { CounterUpdate } from '#main/actions/channels.ts'
import type { MailAccountAlias } from '#main/compose/channels.ts'
import type { SignInPauseCause } from '#main/connections/AccountSignInGate.ts'
import { t } from '#pages/i18n.ts'
import { keepUnchanged } from './unchangedRecords.ts'

/** Why nothing can be fetched for an account until the user does something about it. */
export type AccountProblem = SignInPauseCause | 'credentials-missing'

/** As the main process names the account that keeps its mail on this computer. */
const LOCAL_FOLDERS = 'Local Folders'

const records = shallowRef<readonly AccountRecord[]>([])
const accounts = computed(() =>
  records.value.map(account =>
    account.account_type === 'local' && account.internal_name === LOCAL_FOLDERS
      ? { ...account, internal_name: t('newMailboxModal.local') }
      : account,
  ),
)
const aliases = shallowRef<readonly MailAccountAlias[]>([])
/** In lower case. */
const ownAddresses = computed(
  () =>
    new Set([...accounts.value, ...aliases.value].map(entry => entry.email_address?.trim().toLowerCase())),
)
const isLoaded = ref(false)
/** Of what the records hold beside the counts; unknown after the first load. */
let version: string | undefined
const problems = shallowRef<ReadonlyMap<number, AccountProblem>>(new Map())
const foldersById = computed(
  () => new Map(accounts.value.flatMap(({ mailboxes }) => mailboxes.map(folder => [folder.id, folder]))),
)

/** The accounts in the user's order, each with its folders. All of a page's modules share one list. */
export function useMailAccounts() {
  return {
    accounts: shallowReadonly(accounts),
    aliases: shallowReadonly(aliases),
    ownAddresses,
    isLoaded,
    problems: shallowReadonly(problems),
    foldersById,
    loadAccounts,
    adoptCounters,
  }
}

async function loadAccounts(): Promise<void> {
  try {
    await Promise.all([takeAccounts(), loadProblems()])
    isLoaded.value = true
  } catch (error) {
    console.error('The accounts could not be loaded:', error)
  }
}

/** A sync asks every few seconds, and mostly a few counts are all that is new. */
async function takeAccounts(): Promise<void> {
  // What comes is taken at once, or it would overwrite counters that were pushed meanwhile.
  const now = isLoaded.value ? await window.emailAPI.getFolderCounts() : undefined
  if (now && now.version === version) return adoptCounters(now.counts)
  const [loaded, ofSenders] = await Promise.all([
    window.emailAPI.loadMailAccountsFromDB(),
    window.aliasAPI.list(),
  ])
  takeRecords(loaded)
  aliases.value = ofSenders
  version = now?.version
}

function takeRecords(fresh: readonly AccountRecord[]): void {
  const foldersOf = new Map(records.value.map(({ id, mailboxes }) => [id, mailboxes]))
  records.value = keepUnchanged(
    records.value,
    fresh.map(account => ({
      ...account,
      mailboxes: [...keepUnchanged(foldersOf.get(account.id) ?? [], account.mailboxes)],
    })),
  )
}

/** Only what changed becomes a new record, so that nothing else is drawn again. */
function adoptCounters(updates: readonly Pick<CounterUpdate, 'mailboxId' | 'messages' | 'unseen'>[]): void {
  const byId = new Map(updates.map(update => [update.mailboxId, update]))
  const isStale = ({ id, amountMessages, amountUnseen }: FolderRecord) => {
    const update = byId.get(id)
    return update !== undefined && (update.messages !== amountMessages || update.unseen !== amountUnseen)
  }
  if (!accounts.value.some(account => account.mailboxes.some(isStale))) return
  const renew = (folder: FolderRecord): FolderRecord => {
    const { messages, unseen } = byId.get(folder.id)!
    return { ...folder, amountMessages: messages, amountUnseen: unseen }
  }
  records.value = records.value.map(account => {
    if (!account.mailboxes.some(isStale)) return account
    return {
      ...account,
      mailboxes: account.mailboxes.map(folder => (isStale(folder) ? renew(folder) : folder)),
    }
  })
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
