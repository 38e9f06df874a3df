// One server migration runs at a time. The last one is remembered until the app ends, with the passwords that were
// typed for it, so that a wizard that opens again can go on without ever being handed them. One that has not copied
// everything is remembered beyond that, without them.

import { mailboxIdentityOf } from '#main/accounts/MailboxSwitch.ts'
import { readNote, writeNote } from '#main/database/notebook.ts'
import { errorMessage, guarded } from '#main/foundation/failures.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { findAll } from '#main/localCopy/accounts/MailAccountDAO.ts'
import { isLeaving } from '#main/runtime/exitState.ts'
import type { Handlers } from '#main/runtime/requests.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import type { MigrationStart } from '../channels.ts'
import { activeMigration, migrationDebts, setActiveMigration } from './activeMigration.ts'
import { earlierTargets, failedMailsFor, loadDeltaState, pendingFailedCount } from './deltaState.ts'
import { loginOf, validateConnection } from './endpoints.ts'
import type {
  ImapMigrationConfig,
  ImapMigrationResult,
  MigrationEndpoint,
  RememberedMigration,
} from './imapModel.ts'
import { MigrationSession } from './MigrationSession.ts'
import { runMigration } from './runMigration.ts'

const UNFINISHED = 'unfinished_server_copy'
const USUAL_PORTS = new Set([143, 993])

let lastSession: { config: ImapMigrationConfig; result: ImapMigrationResult | null } | null = null
/** A run waits for the cancelled one before it, whose state it must find saved. */
let lastRunEnded: Promise<unknown> = Promise.resolve()

export const imapMigrationRequests = {
  'imap-migrate:list-accounts': listAccounts,
  'imap-migrate:validate-connection': (_event, endpoint) => validateConnection(withSessionSecrets(endpoint)),
  'imap-migrate:start': (_event, config) => startMigration(config, whole => whole),
  'imap-migrate:retry-failed': (_event, config) => startMigration(config, buildRetryConfig),
  'imap-migrate:cancel': cancelMigration,
  'imap-migrate:session': getMigrationSession,
  'imap-migrate:dismiss': () => {
    if (activeMigration()) return false
    lastSession = null
    writeNote(UNFINISHED, null)
    return true
  },
  'imap-migrate:earlier-targets': (_event, source, destination) =>
    earlierTargets(loadDeltaState({ source, destination })),
  'imap-migrate:pending-failed': (_event, source, destination, mappings) =>
    guarded(
      '[IPC-ImapMigration] pending-failed error:',
      () => pendingFailedCount(loadDeltaState({ source, destination }), mappings ?? []),
      0,
    ),
} satisfies Handlers

/** For the shut-down: the run saves how far it came, so that the next need not read those mails again. */
export async function stopImapMigration(): Promise<void> {
  cancelMigration()
  await lastRunEnded
}

/** Returns once the run has saved how far it came. */
export async function endMigrationOf(accountId: number): Promise<void> {
  if (migrationDebts().some(debt => debt.accountIds.includes(accountId))) await stopImapMigration()
}

function cancelMigration(): boolean {
  activeMigration()?.cancel()
  return activeMigration() !== null
}

function listAccounts() {
  return findAll()
    .filter(({ account_type }) => account_type !== 'local')
    .map(({ id, internal_name, name, email_address, provider }) => ({
      id,
      name: internal_name || name,
      email: email_address,
      provider: provider ?? '',
    }))
}

function startMigration(
  given: ImapMigrationConfig,
  partToRun: (config: ImapMigrationConfig) => ImapMigrationConfig,
): MigrationStart {
  try {
    if (activeMigration()?.cancelled === false) throw new Error(t('imapMigration.errors.alreadyRunning'))
    const config = {
      ...given,
      source: withSessionSecrets(given.source),
      destination: withSessionSecrets(given.destination),
    }
    if (!config.source || !config.destination) throw new Error(t('imapMigration.errors.invalidEndpoint'))
    if (copiesIntoItself(config)) throw new Error(t('serverMigration.intoItself'))
    const session = new MigrationSession(partToRun(config))
    const remembered: typeof lastSession = { config, result: null }
    setActiveMigration(session)
    lastSession = remembered
    writeNote(UNFINISHED, JSON.stringify(withoutPasswords(config)))
    session.emitProgress()
    lastRunEnded = lastRunEnded.then(async () => {
      const result = await guarded(
        '[ImapMigration] Fatal error:',
        () => runMigration(session, config.folderMappings),
        null,
      )
      remembered.result = result
      // Who stops it knows that there is more.
      if ((result?.success || session.cancelled) && !isLeaving() && lastSession === remembered)
        writeNote(UNFINISHED, null)
      if (activeMigration() === session) setActiveMigration(null)
      if (result) broadcast('imap-migrate:complete', result)
    })
    return { ok: true, sessionId: session.progress.sessionId }
  } catch (error) {
    return { ok: false, error: errorMessage(error) }
  }
}

function copiesIntoItself({ source, destination, folderMappings }: ImapMigrationConfig): boolean {
  return (
    isSameMailbox(loginOf(source), loginOf(destination)) &&
    folderMappings.some(
      ({ enabled, sourcePath, destinationPath }) => enabled && sourcePath === destinationPath,
    )
  )
}

/** At an unusual port there can be another server, such as the bridge to a provider. */
function isSameMailbox(...sides: [ReturnType<typeof loginOf>, ReturnType<typeof loginOf>]): boolean {
  const [identity, other] = sides.map(mailboxIdentityOf)
  const ports = new Set(sides.map(side => Number(side?.incoming_port)))
  return Boolean(identity) && identity === other && (ports.size === 1 || ports.isSubsetOf(USUAL_PORTS))
}

/** From the saved state, not from the list of errors, which is bounded and knows one run only. */
function buildRetryConfig(config: ImapMigrationConfig): ImapMigrationConfig {
  const state = loadDeltaState(config)
  const folderMappings = config.folderMappings.flatMap(mapping => {
    const retryMails = failedMailsFor(state, mapping)
    return retryMails.length > 0 ? { ...mapping, retryMails, sourceMessageCount: retryMails.length } : []
  })
  return { ...config, deltaMode: true, folderMappings }
}

function getMigrationSession(): RememberedMigration | null {
  if (!lastSession) {
    const config: ImapMigrationConfig | null = JSON.parse(readNote(UNFINISHED) ?? 'null')
    // Either account may have been removed since.
    const canGoOn = config && loginOf(config.source) && loginOf(config.destination)
    return canGoOn ? { progress: null, result: null, config } : null
  }
  const { config, result } = lastSession
  const running = activeMigration()
  return { progress: running && { ...running.progress }, result, config: withoutPasswords(config) }
}

function withoutPasswords(config: ImapMigrationConfig): ImapMigrationConfig {
  const withoutPassword = ({ password: _, ...endpoint }: MigrationEndpoint) => endpoint
  return {
    ...config,
    source: withoutPassword(config.source),
    destination: withoutPassword(config.destination),
  }
}

/** A remembered password is lent only for the same server, user and encryption: it could otherwise go elsewhere, or in the clear. */
function withSessionSecrets(endpoint: MigrationEndpoint): MigrationEndpoint {
  if (endpoint?.mode !== 'manual' || endpoint.password || !lastSession) return endpoint
  const { source, destination } = lastSession.config
  const lender = [source, destination].find(
    known => known.password && serverKeyOf(known) === serverKeyOf(endpoint),
  )
  return { ...endpoint, password: lender?.password }
}

function serverKeyOf({
  mode,
  host,
  port,
  username,
  secure = true,
  starttls = false,
}: MigrationEndpoint): string {
  return JSON.stringify([mode, host?.trim().toLowerCase(), Number(port), username?.trim(), secure, starttls])
}
