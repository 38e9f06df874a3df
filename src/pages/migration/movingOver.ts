import { computed, reactive } from 'vue'
import { errorMessage } from '#main/foundation/failures.ts'
import type { OfferedClient } from '#main/migration/channels.ts'
import type { ProfileScanResult } from '#main/migration/importModel.ts'
import type { MigrationProgress, MigrationSessionResult } from '#main/migration/importResults.ts'
import { isImportableState } from '#main/migration/shared/clients.ts'
import { t } from '#pages/i18n.ts'
import { type AccountForm, accountOptionsOf, formOf, testAccounts } from './accountForms.ts'

export const KINDS = ['accounts', 'mailFolders', 'rules', 'signatures', 'tags'] as const
export type Kind = (typeof KINDS)[number]

const atTheStart = () => ({
  step: 'program' as 'program' | 'items' | 'accounts' | 'running' | 'result',
  /** Null until they were looked for. */
  clients: null as OfferedClient[] | null,
  profileIndex: -1,
  scan: null as ProfileScanResult | null,
  /**
   * As "kind id". Everything comes along unless the user takes it out, except a signature from a file elsewhere and an
   * account that would perhaps bring a mailbox a second time.
   */
  leftOut: new Set<string>(),
  skipIncompatibleRules: false,
  forms: [] as AccountForm[],
  hasFailedTest: false,
  progress: null as MigrationProgress | null,
  result: null as MigrationSessionResult | null,
  isBusy: false,
  problem: '',
})

/** Outside the dialog, which may give way to the lock or to another one while an import runs. */
export const wizard = reactive(atTheStart())

export const profiles = computed(() => wizard.clients?.flatMap(client => client.profiles) ?? [])

export const chosenIds = (kind: Kind) =>
  (wizard.scan?.[kind] ?? []).map(({ id }) => id).filter(id => !wizard.leftOut.has(`${kind} ${id}`))

export const chosenForms = computed(() =>
  wizard.forms.filter(({ account }) => chosenIds('accounts').includes(account.id)),
)

export function choose(kind: Kind, id: string, isChosen: boolean): void {
  wizard.leftOut[isChosen ? 'delete' : 'add'](`${kind} ${id}`)
}

let timesForgotten = 0

/** Also drops the passwords. */
export function forgetWizard(): void {
  timesForgotten++
  Object.assign(wizard, atTheStart())
}

/** What the work returns goes into the wizard, unless that was closed meanwhile. */
async function busyWith(work: () => Promise<Partial<typeof wizard>>): Promise<boolean> {
  const begunAt = timesForgotten
  Object.assign(wizard, { isBusy: true, problem: '' })
  const changes = await work().catch(error => ({
    problem: t('movingOver.failed', { error: errorMessage(error) }),
  }))
  if (timesForgotten !== begunAt) return false
  Object.assign(wizard, { isBusy: false, ...changes })
  return !wizard.problem
}

export function detect(): Promise<boolean> {
  return busyWith(async () => {
    const clients = await window.migrationAPI.detectClients()
    const found = clients.flatMap(client => client.profiles)
    const usable = found.filter(({ dataState }) => isImportableState(dataState))
    const proposed = usable.find(({ isDefault }) => isDefault) ?? usable[0]
    return { clients, profileIndex: proposed ? found.indexOf(proposed) : -1 }
  })
}

export function scanProfile(): Promise<boolean> {
  return busyWith(async () => {
    const { client, path } = profiles.value[wizard.profileIndex]!
    const scan = await window.migrationAPI.scanProfile(client, path)
    const leftOut = new Set([
      ...scan.signatures.flatMap(({ id, outsideFile }) => (outsideFile ? `signatures ${id}` : [])),
      ...scan.accounts.flatMap(({ id, isPerhapsHere }) => (isPerhapsHere ? `accounts ${id}` : [])),
    ])
    return { step: 'items', scan, leftOut, forms: scan.accounts.map(formOf), hasFailedTest: false }
  })
}

export async function testAndImport(): Promise<void> {
  const forms = chosenForms.value.filter(({ account }) => !account.isOAuth)
  const isTested = await busyWith(async () => {
    await testAccounts(forms)
    return { hasFailedTest: forms.some(form => !form.hasPassed) }
  })
  if (isTested && !wizard.hasFailedTest) await runImport()
}

export async function runImport(): Promise<void> {
  const { step } = wizard
  const { client, path } = profiles.value[wizard.profileIndex]!
  const stopFollowing = window.migrationAPI.onProgress(progress => {
    if (progress.phase === 'importing') wizard.progress = progress
  })
  wizard.step = 'running'
  const hasRun = await busyWith(async () => ({
    step: 'result',
    result: await window.migrationAPI.execute(client, path, {
      importAccounts: true,
      importRules: true,
      importSignatures: true,
      importTags: true,
      selectedAccountIds: chosenIds('accounts'),
      selectedRuleIds: chosenIds('rules'),
      selectedSignatureIds: chosenIds('signatures'),
      selectedTagIds: chosenIds('tags'),
      selectedMailFolderIds: chosenIds('mailFolders'),
      skipOAuthAccounts: false,
      skipIncompatibleRules: wizard.skipIncompatibleRules,
      ...accountOptionsOf(chosenForms.value),
    }),
  }))
  stopFollowing()
  if (!hasRun) wizard.step = step
}
