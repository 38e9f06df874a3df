/*
 * Connects the parts of the main process with the pages. Each subsystem describes its requests,
 * messages and hooks as plain data, and `joinSubsystems` walks the list once and registers them. A
 * new subsystem takes effect by being added to that list; importing it is not enough.
 */
import type { MessageName } from '#bridge/channels.ts'
import { accountsSubsystem } from '#main/accounts/subsystem.ts'
import { actionsSubsystem } from '#main/actions/subsystem.ts'
import { attachmentsSubsystem } from '#main/attachments/subsystem.ts'
import { authenticitySubsystem } from '#main/authenticity/subsystem.ts'
import { automationSubsystem } from '#main/automation/subsystem.ts'
import { backupSubsystem } from '#main/backup/subsystem.ts'
import { bodiesSubsystem } from '#main/bodies/subsystem.ts'
import { calendarSubsystem } from '#main/calendar/subsystem.ts'
import { composeSubsystem } from '#main/compose/subsystem.ts'
import { connectionsSubsystem } from '#main/connections/subsystem.ts'
import { contactsSubsystem } from '#main/contacts/subsystem.ts'
import { decryptionSubsystem } from '#main/decryption/subsystem.ts'
import { desktopSubsystem } from '#main/desktop/subsystem.ts'
import { foldersSubsystem } from '#main/folders/subsystem.ts'
import { guarded } from '#main/foundation/failures.ts'
import { intakeSubsystem } from '#main/intake/subsystem.ts'
import { integrationsSubsystem } from '#main/integrations/subsystem.ts'
import { liveSubsystem } from '#main/live/subsystem.ts'
import { migrationSubsystem } from '#main/migration/subsystem.ts'
import { pgpSubsystem } from '#main/openpgp/subsystem.ts'
import { queueSubsystem } from '#main/queue/subsystem.ts'
import { handleRequests, type MessageListener, onMessage, type Subsystem } from '#main/runtime/requests.ts'
import { runtimeSubsystem } from '#main/runtime/subsystem.ts'
import { searchSubsystem } from '#main/search/subsystem.ts'
import { securitySubsystem } from '#main/security/subsystem.ts'
import { sendingSubsystem } from '#main/sending/subsystem.ts'
import { smimeSubsystem } from '#main/smime/subsystem.ts'
import { syncSubsystem } from '#main/sync/subsystem.ts'
import { onWallClockStepBack } from '#main/sync/WallClockStepBack.ts'
import { tagsSubsystem } from '#main/tags/subsystem.ts'
import { threadsSubsystem } from '#main/threads/subsystem.ts'
import { triageSubsystem } from '#main/triage/subsystem.ts'
import { appSubsystem } from './subsystem.ts'

/**
 * A function rather than a constant, so that `securitySubsystem()` runs when the subsystems are
 * joined and not when this module is imported. `Subsystem<object>` drops the individual request
 * types, which lets entries with different channels share one array.
 */
const allSubsystems = (): Subsystem<object>[] => [
  runtimeSubsystem,
  securitySubsystem(),
  accountsSubsystem,
  connectionsSubsystem,
  decryptionSubsystem,
  intakeSubsystem,
  syncSubsystem,
  queueSubsystem,
  threadsSubsystem,
  liveSubsystem,
  searchSubsystem,
  sendingSubsystem,
  pgpSubsystem,
  smimeSubsystem,
  authenticitySubsystem,
  composeSubsystem,
  bodiesSubsystem,
  attachmentsSubsystem,
  foldersSubsystem,
  actionsSubsystem,
  tagsSubsystem,
  triageSubsystem,
  contactsSubsystem,
  automationSubsystem,
  backupSubsystem,
  migrationSubsystem,
  desktopSubsystem,
  integrationsSubsystem,
  calendarSubsystem,
  appSubsystem,
]

/** Lets every folder answer the pages, which exist only once the database is up, and hear what it asks to hear. */
export function joinSubsystems(): void {
  // `messages` may be left out and then counts as empty. The hooks `join` and `onClockStepBack`
  // are optional too.
  for (const { requests, messages = {}, join, onClockStepBack } of allSubsystems()) {
    handleRequests(requests)
    // `Object.entries` widens the names to plain strings, so the casts restore what the type of
    // each subsystem has already checked.
    for (const [channel, listener] of Object.entries(messages))
      onMessage(channel as MessageName, listener as MessageListener<MessageName>)
    if (onClockStepBack) onWallClockStepBack(onClockStepBack)
    // Comes after the subsystem's own requests and messages are registered, but before those of
    // the entries further down the list. A `join` must therefore not count on later subsystems.
    // The call goes through `guarded`, with a text that names the failure.
    if (join) guarded('[startup] joining a subsystem failed:', join)
  }
}
