/*
 * Joins the store's and the spellchecker's request maps into one; on equal keys the latter wins.
 */
import type { RuntimeRequests } from './channels.ts'
import { storeRequests } from './IPC-Store.ts'
import type { Subsystem } from './requests.ts'
import { spellcheckRequests } from './SpellcheckSession.ts'

export const runtimeSubsystem: Subsystem<RuntimeRequests> = {
  requests: { ...storeRequests, ...spellcheckRequests },
}
