// On macOS the other programs' folders open only with Full Disk Access, which takes a restart of the app. The next
// start offers to go on, if the grant has helped.
import { basename } from 'node:path'
import { guarded } from '#main/foundation/failures.ts'
import { settings } from '#main/foundation/settings.ts'
import type { Handlers } from '#main/runtime/requests.ts'
import { getMainWindow, sendTo } from '#main/runtime/windowEvents.ts'
import { opener } from '#platform/opener.ts'
import type { FdaResume } from './channels.ts'
import { detectAllClients } from './detection/ClientDetector.ts'

const FDA_MARKER_KEY = 'migration.fdaPrompt'
const FDA_MARKER_MAX_AGE_MS = 86_400_000
const PANES = ['Privacy_AllFiles', 'Privacy'].map(
  pane => `x-apple.systempreferences:com.apple.preference.security?${pane}`,
)

let pendingFdaResume: FdaResume | null = null

/** macOS grants access to the program that started the app: a terminal, or else Node.js itself. */
export function nameInPrivacySettings(): string {
  const terminal = process.env.TERM_PROGRAM
  if (terminal === 'Apple_Terminal') return 'Terminal'
  return terminal?.replace(/\.app$/, '') || basename(process.execPath)
}

export const fullDiskAccessRequests = {
  'migration:name-in-privacy-settings': () => nameInPrivacySettings(),
  'migration:open-full-disk-access-settings': async () => {
    if (process.platform !== 'darwin') return false
    guarded('[Migration] Could not record the FDA prompt marker:', () => {
      const blockedClients = detectAllClients().flatMap(({ client, permissionBlocked }) =>
        permissionBlocked ? client : [],
      )
      if (blockedClients.length > 0)
        settings().set(FDA_MARKER_KEY, { requestedAt: Date.now(), blockedClients })
    })
    for (const pane of PANES) {
      if (
        await guarded('[Migration] Failed to open System Settings:', () =>
          opener.openExternal(pane).then(() => true),
        )
      )
        return true
    }
    return false
  },
  'migration:get-pending-fda-resume': () => {
    const hint = pendingFdaResume
    pendingFdaResume = null
    return hint
  },
} satisfies Handlers

export function checkFdaResumeAfterRestart(): void {
  if (!settings().has(FDA_MARKER_KEY)) return
  const { requestedAt, blockedClients } = Object(settings().get(FDA_MARKER_KEY))
  settings().delete(FDA_MARKER_KEY)
  if (
    process.platform !== 'darwin' ||
    typeof requestedAt !== 'number' ||
    Date.now() - requestedAt > FDA_MARKER_MAX_AGE_MS
  )
    return
  const blocked: unknown[] = Array.isArray(blockedClients) ? blockedClients : []
  const clients = detectAllClients()
    .filter(({ client, importable }) => importable && (blocked.length === 0 || blocked.includes(client)))
    .map(({ client }) => client)
  if (clients.length === 0) return
  pendingFdaResume = { clients }
  // A page that is still loading asks for the hint by itself.
  const page = getMainWindow()?.page
  if (page && !page.isLoading()) sendTo(page, 'migration:fda-resume-available', pendingFdaResume)
}
