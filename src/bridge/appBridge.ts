/*
 * Builds the one object whose keys become the globals of a page. `createCalls` turns the host's
 * transport into `calls`, from which each group makes its methods, and into `generic`, the by-name
 * access that goes into `channelAPI`. Naming a channel through `calls` also allows it for
 * `generic`, so running the group functions is what fills the list. The groups are then merged by
 * global name, and the type of the result becomes part of the type of `window`.
 */
import type { ByteUnitSystem } from '#main/foundation/format/ByteSize.ts'
import { createCalls, type Transport } from './calls.ts'
import { actionsBridge } from './groups/mail/actions.ts'
import { attachmentsBridge } from './groups/mail/attachments.ts'
import { automationBridge } from './groups/mail/automation.ts'
import { bodiesBridge } from './groups/mail/bodies.ts'
import { composeBridge } from './groups/mail/compose.ts'
import { decryptionBridge } from './groups/mail/decryption.ts'
import { searchBridge } from './groups/mail/search.ts'
import { sendingBridge } from './groups/mail/sending.ts'
import { tagsBridge } from './groups/mail/tags.ts'
import { threadsBridge } from './groups/mail/threads.ts'
import { triageBridge } from './groups/mail/triage.ts'
import { accountsBridge } from './groups/servers/accounts.ts'
import { connectionsBridge } from './groups/servers/connections.ts'
import { foldersBridge } from './groups/servers/folders.ts'
import { intakeBridge } from './groups/servers/intake.ts'
import { liveBridge } from './groups/servers/live.ts'
import { queueBridge } from './groups/servers/queue.ts'
import { syncBridge } from './groups/servers/sync.ts'
import { calendarBridge } from './groups/services/calendar.ts'
import { contactsBridge } from './groups/services/contacts.ts'
import { integrationsBridge } from './groups/services/integrations.ts'
import { appBridge } from './groups/shell/app.ts'
import { backupBridge } from './groups/shell/backup.ts'
import { desktopBridge } from './groups/shell/desktop.ts'
import { migrationBridge } from './groups/shell/migration.ts'
import { runtimeBridge } from './groups/shell/runtime.ts'
import { authenticityBridge } from './groups/trust/authenticity.ts'
import { openpgpBridge } from './groups/trust/openpgp.ts'
import { securityBridge } from './groups/trust/security.ts'
import { smimeBridge } from './groups/trust/smime.ts'

interface BridgeHost extends Transport {
  platform: string
  byteUnits: ByteUnitSystem | undefined
  pathOfFile(file: File): Promise<string>
}

/** Everything that the app's pages can reach, by the name of its global object. */
export function createAppBridge(host: BridgeHost) {
  // Both halves share one set of allowed channels. `generic` looks into it at the time of a call,
  // so it may be spread below before the groups have added theirs.
  const { calls, generic } = createCalls(host)
  // The order matters only where two groups give the same global a member of the same name: the
  // later one wins.
  return mergeGroups([
    { channelAPI: { platform: host.platform, byteUnits: host.byteUnits, ...generic } },
    accountsBridge(calls),
    actionsBridge(calls),
    appBridge(calls, host.pathOfFile),
    composeBridge(calls),
    attachmentsBridge(calls),
    authenticityBridge(calls),
    bodiesBridge(calls),
    connectionsBridge(calls),
    contactsBridge(calls),
    desktopBridge(calls),
    foldersBridge(calls),
    intakeBridge(calls),
    integrationsBridge(calls),
    calendarBridge(calls),
    decryptionBridge(calls),
    liveBridge(calls),
    openpgpBridge(calls),
    queueBridge(calls),
    runtimeBridge(calls),
    threadsBridge(calls),
    searchBridge(calls),
    securityBridge(calls),
    sendingBridge(calls),
    smimeBridge(calls),
    syncBridge(calls),
    tagsBridge(calls),
    triageBridge(calls),
    backupBridge(calls),
    migrationBridge(calls),
    automationBridge(calls),
  ])
}

type Groups = Record<string, object>
/**
 * Intersects the list from front to back: `[{ a: X }, { a: Y }]` becomes `{ a: X } & { a: Y } &
 * unknown`, so `a` has the members of both. `unknown` ends the recursion because it changes
 * nothing in an intersection.
 */
type Merged<List> = List extends [infer First, ...infer Rest] ? First & Merged<Rest> : unknown

/** Several folders may give methods to one group. */
function mergeGroups<List extends Groups[]>(list: [...List]): Merged<List> {
  const merged: Groups = {}
  for (const groups of list) {
    // Makes a new object each time and leaves those of the groups as they are. For a name's first
    // group `merged[name]` is undefined, which spreads to nothing.
    for (const [name, methods] of Object.entries(groups)) merged[name] = { ...merged[name], ...methods }
  }
  return merged as Merged<List>
}

export type AppBridge = ReturnType<typeof createAppBridge>

declare global {
  // Merges with the DOM's own `Window`, so pages see the globals typed without importing anything
  // from here.
  interface Window extends AppBridge {}
}
