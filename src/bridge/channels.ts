/*
 * Joins the channel types of the main process's folders into three maps, one for each kind of
 * traffic: requests with an answer, messages without one, and events pushed to the page. The keys
 * are channel names and the values function types, from which `createCalls` derives the arguments
 * and answers of its methods. All of it is types and vanishes at run time, so the bridge loads no
 * code of the main process through these imports. For the same reason a name here opens no
 * channel: a group has to name it through `Calls` as well. Two folders that declare one channel
 * with different types fail to compile.
 */
import type { AccountEvents, AccountRequests } from '#main/accounts/channels.ts'
import type { ActionEvents, ActionRequests } from '#main/actions/channels.ts'
import type { AppEvents, AppMessages, AppRequests } from '#main/app/channels.ts'
import type { AttachmentEvents, AttachmentRequests } from '#main/attachments/channels.ts'
import type { AuthenticityEvents, AuthenticityRequests } from '#main/authenticity/channels.ts'
import type { AutomationEvents, AutomationRequests } from '#main/automation/channels.ts'
import type { BackupEvents, BackupRequests } from '#main/backup/channels.ts'
import type { BodyEvents, BodyRequests } from '#main/bodies/channels.ts'
import type { CalendarRequests } from '#main/calendar/channels.ts'
import type { ComposeEvents, ComposeMessages, ComposeRequests } from '#main/compose/channels.ts'
import type { ConnectionEvents, ConnectionRequests } from '#main/connections/channels.ts'
import type { ContactEvents, ContactRequests } from '#main/contacts/channels.ts'
import type { DecryptionEvents, DecryptionRequests } from '#main/decryption/channels.ts'
import type { DesktopEvents, DesktopRequests } from '#main/desktop/channels.ts'
import type { FolderEvents, FolderRequests } from '#main/folders/channels.ts'
import type { IntakeEvents, IntakeRequests } from '#main/intake/channels.ts'
import type { IntegrationEvents, IntegrationRequests } from '#main/integrations/channels.ts'
import type { LiveEvents, LiveRequests } from '#main/live/channels.ts'
import type { MigrationEvents, MigrationRequests } from '#main/migration/channels.ts'
import type { PgpEvents, PgpRequests } from '#main/openpgp/channels.ts'
import type { QueueEvents, QueueRequests } from '#main/queue/channels.ts'
import type { RuntimeEvents, RuntimeRequests } from '#main/runtime/channels.ts'
import type { SearchEvents, SearchRequests } from '#main/search/channels.ts'
import type { SecurityEvents, SecurityMessages, SecurityRequests } from '#main/security/channels.ts'
import type { SendingEvents, SendingRequests } from '#main/sending/channels.ts'
import type { SmimeEvents, SmimeRequests } from '#main/smime/channels.ts'
import type { SyncEvents, SyncRequests } from '#main/sync/channels.ts'
import type { TagEvents, TagRequests } from '#main/tags/channels.ts'
import type { ThreadEvents, ThreadRequests } from '#main/threads/channels.ts'
import type { TriageEvents, TriageRequests } from '#main/triage/channels.ts'

/** Every request that a page may make: the arguments it sends and the answer it gets. */
export interface Requests
  extends AccountRequests,
    ActionRequests,
    AppRequests,
    BackupRequests,
    ComposeRequests,
    AttachmentRequests,
    AutomationRequests,
    AuthenticityRequests,
    BodyRequests,
    ConnectionRequests,
    ContactRequests,
    DesktopRequests,
    FolderRequests,
    IntakeRequests,
    IntegrationRequests,
    CalendarRequests,
    MigrationRequests,
    DecryptionRequests,
    LiveRequests,
    PgpRequests,
    QueueRequests,
    RuntimeRequests,
    ThreadRequests,
    SearchRequests,
    SecurityRequests,
    SendingRequests,
    SmimeRequests,
    SyncRequests,
    TagRequests,
    TriageRequests {}

/** Every fire-and-forget message of a page. */
export interface Messages extends AppMessages, ComposeMessages, SecurityMessages {}

/** Every event that the main process pushes; a function's arguments are the payload. */
export interface Events
  extends AccountEvents,
    ActionEvents,
    AuthenticityEvents,
    AppEvents,
    BackupEvents,
    ComposeEvents,
    AttachmentEvents,
    AutomationEvents,
    BodyEvents,
    ConnectionEvents,
    ContactEvents,
    DesktopEvents,
    FolderEvents,
    IntakeEvents,
    IntegrationEvents,
    MigrationEvents,
    DecryptionEvents,
    LiveEvents,
    PgpEvents,
    QueueEvents,
    RuntimeEvents,
    ThreadEvents,
    SearchEvents,
    SecurityEvents,
    SendingEvents,
    SmimeEvents,
    SyncEvents,
    TagEvents,
    TriageEvents {}

/**
 * The union of all request channels. It bounds `Calls.request` and the generic `invoke`, so a
 * misspelled channel in a group is a type error and not a call that is refused or unanswered at
 * run time.
 */
export type RequestName = keyof Requests
/**
 * Kept apart from the requests, so that `message` and the generic `send` do not accept a channel
 * whose caller should wait for an answer. Only three folders declare any.
 */
export type MessageName = keyof Messages
/**
 * For `subscription` and the generic `on`. There `Events[C]` serves whole as the type of the
 * callback, while requests are taken apart into parameters and answer.
 */
export type EventName = keyof Events
