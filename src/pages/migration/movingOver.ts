import { computed, reactive, ref } from 'vue'
import { errorMessage } from '#main/foundation/failures.ts'
import type { OfferedClient } from '#main/migration/channels.ts'
import type { ProfileScanResult } from '#main/migration/importModel.ts'
import type { MigrationProgress, MigrationSessionResult } from '#main/migration/importResults.ts'
import { isImportableState } from '#main/migration/shared/clients.ts'
import { useToast } from '#pages/composables/useToast.ts'
import { counted } from '#pages/formats.ts'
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
  /** As "kind id". Everything comes along unless the user takes it out, except an account that is here already. */
  leftOut: new Set<string>(),
  skipIncompatibleRules: false,
  forms: [] as AccountForm[],
  hasFailedTest: false,
  progress: null as MigrationProgress | null,
  result: null as MigrationSessionResult | null,
  isBusy: false,
  problem: '',
})

/** Outside the dialog, which the user may close while an import runs. */
export const wizard = reactive(atTheStart())
export const isWizardShown = ref(false)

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
    const leftOut = new Set(scan.accounts.flatMap(({ id, isHere }) => (isHere ? `accounts ${id}` : [])))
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
  const { client, path } = profiles.value[wizard.profileIndex]!
  await follow(async () => {
    const { microsoft } = await window.channelAPI.invoke('app:get-build-offers')
    return window.migrationAPI.execute(client, path, {
      importAccounts: true,
      importRules: true,
      importSignatures: true,
      importTags: true,
      selectedAccountIds: chosenIds('accounts'),
      selectedRuleIds: chosenIds('rules'),
      selectedSignatureIds: chosenIds('signatures'),
      selectedTagIds: chosenIds('tags'),
      selectedMailFolderIds: chosenIds('mailFolders'),
      // Microsoft's are the only ones that come here with such a sign-in.
      skipOAuthAccounts: !microsoft,
      skipIncompatibleRules: wizard.skipIncompatibleRules,
      ...accountOptionsOf(chosenForms.value),
    })
  })
}

export const goOnWithImport = () => follow(() => window.migrationAPI.goOn())

async function follow(run: () => Promise<MigrationSessionResult>): Promise<void> {
  const { step } = wizard
  const stopFollowing = window.migrationAPI.onProgress(progress => {
    if (progress.phase !== 'importing') return
    wizard.progress = progress
    useToast().update(runningToast, { message: runningText() })
  })
  wizard.step = 'running'
  const hasRun = await busyWith(async () => ({ step: 'result', result: await run() }))
  stopFollowing()
  useToast().remove(runningToast)
  if (!hasRun) wizard.step = step
  if (!isWizardShown.value) tellEnd()
}

const openAgain = () => ({
  label: t('smimeSettings.details'),
  callback: () => void window.migrationAPI.openWizard(),
})

let runningToast = 0

/** For a user who has closed the dialog meanwhile. */
export function tellOfRunningImport(): void {
  const message = runningText()
  runningToast = useToast().add({
    type: 'info',
    title: t('movingOver.title'),
    message,
    timeoutMs: 0,
    action: openAgain(),
  })
}

function runningText(): string {
  const { mails } = wizard.progress ?? {}
  return mails ? counted('backup.mailImport.read', mails.processed) : t('movingOver.importing')
}

function tellEnd(): void {
  const { summary } = wizard.result ?? {}
  const isWhole =
    summary &&
    summary.mailFoldersImported === summary.mailFoldersSelected &&
    summary.accountsImported === summary.accountsSelected
  useToast().add({
    type: isWhole ? 'success' : 'warning',
    title: t('movingOver.title'),
    message: isWhole ? t('notifications.importCompleteTitle') : t('movingOver.notDone'),
    timeoutMs: 0,
    action: openAgain(),
  })
}
