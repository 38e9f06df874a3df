/*
 * Gathers the app's choices about requests, permissions and remote content in one shared object,
 * which the methods of the session fill. Until they are called, permissions are refused and remote
 * loads give null. Settings of the spell checker go straight to the spelling module instead.
 */
import { spelling } from './spelling.ts'
import type { ResourceRequest, ServedFile, Session } from './types.ts'

type PermissionHandler = Parameters<Session['setPermissionHandler']>[0]
type RemoteLoader = Parameters<Session['setRemoteLoader']>[0]

/** What the app has laid down for the requests and wishes of its pages; the request gate reads it. */
export const sessionRules = {
  filters: [] as ((request: ResourceRequest) => boolean)[],
  origins: new Map<string, (url: URL) => Promise<ServedFile | null>>(),
  mayUse: (() => false) as PermissionHandler,
  loadRemote: (async () => null) as RemoteLoader,
}

export const session: Session = {
  setPermissionHandler(handler) {
    sessionRules.mayUse = handler
  },
  onBeforeRequest(filter) {
    // Filters add up, whereas a new permission handler or remote loader replaces the one before.
    sessionRules.filters.push(filter)
  },
  serve(origin, answer) {
    // A second answer for the same origin replaces the first.
    sessionRules.origins.set(origin, answer)
  },
  setRemoteLoader(loader) {
    sessionRules.loadRemote = loader
  },
  setSpellCheckerEnabled: enabled => spelling.setEnabled(enabled),
  setSpellCheckerLanguages: languages => spelling.setLanguages(languages),
  get availableSpellCheckerLanguages() {
    return spelling.availableLanguages()
  },
}
