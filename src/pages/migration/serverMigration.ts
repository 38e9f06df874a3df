import { computed, onScopeDispose, reactive, ref, shallowRef, watch } from 'vue'
import { providerAt } from '#main/accounts/shared/mailProviders.ts'
import { errorMessage, guarded } from '#main/foundation/failures.ts'
import type { MigrationStart } from '#main/migration/channels.ts'
import type {
  ImapMigrationConfig,
  ImapMigrationProgress,
  ImapMigrationResult,
  ListedFolders,
  MigrationEndpoint,
  MigrationFolderMapping,
  ServerRefusal,
} from '#main/migration/imap/imapModel.ts'
import {
  emptyServer,
  endpointOf,
  fieldsOf,
  refusalText,
  type ServerFields,
} from '#pages/accountSetup/serverForm.ts'
import { useQuery } from '#pages/composables/useQuery.ts'
import { proposeMappings } from './folderMappings.ts'

/** In place of an account's id: the server is typed in. */
export const OTHER_SERVER = 0

interface SideForm {
  accountId: number
  server: ServerFields
  /** The main process has the password from the last run, so the field may stay empty. */
  isRemembered: boolean
  problem: string
}

const emptySide = (): SideForm => ({
  accountId: OTHER_SERVER,
  server: emptyServer('incoming'),
  isRemembered: false,
  problem: '',
})

function endpointOfSide({ accountId, server }: SideForm): MigrationEndpoint {
  if (accountId !== OTHER_SERVER) return { mode: 'existing', accountId }
  return {
    mode: 'manual',
    ...endpointOf(server),
    username: server.username.trim(),
    password: server.password,
  }
}

function sideOfEndpoint(
  { accountId, host = '', port = 0, username = '', secure = true, starttls = false }: MigrationEndpoint,
  isRemembered: boolean,
): SideForm {
  if (accountId) return { ...emptySide(), accountId }
  return {
    ...emptySide(),
    server: { ...fieldsOf({ host, port, secure, starttls }), username, password: '' },
    isRemembered,
  }
}

function problemOf({ error, isOfPassword }: ServerRefusal, host: string): string {
  return isOfPassword ? refusalText(providerAt(host), { ok: false, error }) : error
}

/** The migration runs in the main process; the wizard joins one that is running or has ended. */
export function useServerMigration() {
  const api = window.imapMigrationAPI
  const step = ref<'loading' | 'servers' | 'folders' | 'running' | 'result'>('loading')
  const sides = reactive({ source: emptySide(), destination: emptySide() })
  const mappings = ref<MigrationFolderMapping[]>([])
  const options = reactive({ deltaMode: true, batchSize: 50, maxRetries: 3 })
  const progress = shallowRef<ImapMigrationProgress | null>(null)
  const result = shallowRef<ImapMigrationResult | null>(null)
  const isBusy = ref(false)
  const problem = ref('')
  watch(step, () => (problem.value = ''))

  const config = computed<ImapMigrationConfig>(() => ({
    source: endpointOfSide(sides.source),
    destination: endpointOfSide(sides.destination),
    folderMappings: mappings.value.map(mapping => ({
      ...mapping,
      destinationPath: mapping.destinationPath.trim() || mapping.sourcePath,
    })),
    ...options,
  }))
  const { data: pendingFailed } = useQuery(
    async () =>
      step.value === 'folders'
        ? api.getPendingFailed(config.value.source, config.value.destination, config.value.folderMappings)
        : 0,
    { initial: 0 },
  )

  async function rejoin(): Promise<void> {
    const session = await api.getSession()
    if (session) {
      const { source, destination, folderMappings, ...chosen } = session.config
      const isOfThisStart = Boolean(session.progress ?? session.result)
      sides.source = sideOfEndpoint(source, isOfThisStart)
      sides.destination = sideOfEndpoint(destination, isOfThisStart)
      Object.assign(options, chosen)
      mappings.value = folderMappings
      progress.value = session.progress
      result.value = session.result
    } else {
      const [first] = await guarded('The accounts could not be listed:', () => api.listAccounts(), [])
      if (first) sides.source.accountId = first.id
    }
    step.value = session?.progress ? 'running' : session?.result ? 'result' : 'servers'
  }

  async function foldersOf(side: SideForm): Promise<ListedFolders | null> {
    const answer = await api.validateConnection(endpointOfSide(side))
    side.problem = answer.ok ? '' : problemOf(answer, side.server.host)
    return answer.ok ? answer : null
  }

  async function connect(): Promise<void> {
    isBusy.value = true
    problem.value = ''
    const [sources, destinations] = await Promise.all([foldersOf(sides.source), foldersOf(sides.destination)])
    const targets = await api
      .getEarlierTargets(endpointOfSide(sides.source), endpointOfSide(sides.destination))
      .catch(error => {
        problem.value = errorMessage(error)
      })
    isBusy.value = false
    if (!sources || !destinations || !targets) return
    const earlier = new Map(targets)
    const ticks = new Map(earlier.size > 0 ? mappings.value.map(one => [one.sourcePath, one.enabled]) : [])
    mappings.value = proposeMappings(sources, destinations).map(proposed => ({
      ...proposed,
      destinationPath: earlier.get(proposed.sourcePath) ?? proposed.destinationPath,
      enabled: ticks.get(proposed.sourcePath) ?? proposed.enabled,
    }))
    step.value = 'folders'
  }

  async function begin(request: (config: ImapMigrationConfig) => Promise<MigrationStart>): Promise<void> {
    const answer = await request(config.value)
    if (answer.ok) await rejoin()
    else problem.value = answer.error
  }

  onScopeDispose(api.onProgress(reported => (progress.value = reported)))
  onScopeDispose(api.onComplete(() => void rejoin()))
  void rejoin()

  return {
    step,
    sides,
    mappings,
    options,
    progress,
    result,
    isBusy,
    problem,
    pendingFailed,
    connect,
    start: () => begin(api.start),
    retryFailed: () => begin(api.retryFailed),
  }
}
