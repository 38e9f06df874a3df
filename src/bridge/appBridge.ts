import type { ByteUnitSystem } from '#main/foundation/format/ByteSize.ts'
import { createCalls, type Transport } from './calls.ts'
import { accountsBridge } from './groups/accounts.ts'
import { actionsBridge } from './groups/actions.ts'
import { appBridge } from './groups/app.ts'
import { attachmentsBridge } from './groups/attachments.ts'
import { authenticityBridge } from './groups/authenticity.ts'
import { automationBridge } from './groups/automation.ts'
import { backupBridge } from './groups/backup.ts'
import { bodiesBridge } from './groups/bodies.ts'
import { calendarBridge } from './groups/calendar.ts'
import { composeBridge } from './groups/compose.ts'
import { connectionsBridge } from './groups/connections.ts'
import { contactsBridge } from './groups/contacts.ts'
import { desktopBridge } from './groups/desktop.ts'
import { foldersBridge } from './groups/folders.ts'
import { intakeBridge } from './groups/intake.ts'
import { integrationsBridge } from './groups/integrations.ts'
import { liveBridge } from './groups/live.ts'
import { migrationBridge } from './groups/migration.ts'
import { mimeBridge } from './groups/mime.ts'
import { openpgpBridge } from './groups/openpgp.ts'
import { queueBridge } from './groups/queue.ts'
import { runtimeBridge } from './groups/runtime.ts'
import { searchBridge } from './groups/search.ts'
import { securityBridge } from './groups/security.ts'
import { sendingBridge } from './groups/sending.ts'
import { smimeBridge } from './groups/smime.ts'
import { syncBridge } from './groups/sync.ts'
import { tagsBridge } from './groups/tags.ts'
import { threadsBridge } from './groups/threads.ts'
import { triageBridge } from './groups/triage.ts'

export interface BridgeHost extends Transport {
  platform: string
  byteUnits: ByteUnitSystem | undefined
  pathOfFile(file: File): Promise<string>
}

/** Everything that the app's pages can reach, by the name of its global object. */
export function createAppBridge(host: BridgeHost) {
  const { calls, generic } = createCalls(host)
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
    mimeBridge(calls),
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
type Merged<List> = List extends [infer First, ...infer Rest] ? First & Merged<Rest> : unknown

/** Several folders may give methods to one group. */
function mergeGroups<List extends Groups[]>(list: [...List]): Merged<List> {
  const merged: Groups = {}
  for (const groups of list) {
    for (const [name, methods] of Object.entries(groups)) merged[name] = { ...merged[name], ...methods }
  }
  return merged as Merged<List>
}

export type AppBridge = ReturnType<typeof createAppBridge>

declare global {
  interface Window extends AppBridge {}
}
