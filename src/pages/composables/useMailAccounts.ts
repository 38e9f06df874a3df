import { computed, ref, shallowReadonly, shallowRef } from 'vue'
import type { AccountRecord, FolderRecord } from '#main/accounts/channels.ts'
import type { CounterUpdate } from '#main/actions/channels.ts'
import type { MailAccountAlias } from '#main/compose/channels.ts'
import type { SignInPauseCause } from '#main/connections/AccountSignInGate.ts'
import { comparableAddress } from '#main/foundation/addresses/comparableAddress.ts'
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
/** Without those that keep their mail on this computer. */
const serverAccounts = computed(() => accounts.value.filter(({ account_type }) => account_type !== 'local'))
const aliases = shallowRef<readonly MailAccountAlias[]>([])
const ownByAccount = computed(() => {
  const own = [
    ...serverAccounts.value.map(({ id, email_address }) => ({ id, email_address })),
    ...aliases.value.map(({ mail_account_id, email_address }) => ({ id: mail_account_id, email_address })),
  ]
  return new Map([...Map.groupBy(own, ({ id }) => id)].map(([id, entries]) => [id, addressesIn(entries)]))
})
/** As `comparableAddress` gives them. */
const ownAddresses = computed(() => new Set([...ownByAccount.value.values()].flatMap(own => [...own])))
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
    serverAccounts,
    aliases: shallowReadonly(aliases),
    ownAddresses,
    ownAddressesIn,
    isLoaded,
    problems: shallowReadonly(problems),
    foldersById,
    loadAccounts,
    adoptCounters,
  }
}

const addressesIn = (entries: readonly { email_address?: string | null }[]) =>
  new Set(entries.flatMap(({ email_address }) => comparableAddress(email_address) || []))

/**
 * Those that mean the user in a mail of the account: two people may share the app. Local Folders hold the mail of all
 * accounts.
 */
function ownAddressesIn(accountId: number): ReadonlySet<string> {
  return ownByAccount.value.get(accountId) ?? ownAddresses.value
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
  adoptCounters(
    fresh.flatMap(({ mailboxes }) =>
      mailboxes.map(({ id, amountMessages, amountUnseen }) => ({
        mailboxId: id,
        messages: amountMessages,
        unseen: amountUnseen,
      })),
    ),
  )
  records.value = keepUnchanged(
    records.value,
    fresh.map(account => ({
      ...account,
      mailboxes: [...keepUnchanged(foldersOf.get(account.id) ?? [], account.mailboxes.map(withOwnCounts))],
    })),
  )
}

/** Its counts are reactive by themselves: a new one reaches what shows it, and no list of folders is made again. */
function withOwnCounts(folder: FolderRecord): FolderRecord {
  const messages = ref(folder.amountMessages)
  const unseen = ref(folder.amountUnseen)
  return {
    ...folder,
    get amountMessages() {
      return messages.value
    },
    set amountMessages(count) {
      messages.value = count
    },
    get amountUnseen() {
      return unseen.value
    },
    set amountUnseen(count) {
      unseen.value = count
    },
  }
}

function adoptCounters(updates: readonly Pick<CounterUpdate, 'mailboxId' | 'messages' | 'unseen'>[]): void {
  for (const { mailboxId, messages, unseen } of updates) {
    const folder = foldersById.value.get(mailboxId)
    if (folder) Object.assign(folder, { amountMessages: messages, amountUnseen: unseen })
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
