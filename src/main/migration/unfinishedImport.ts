import { readNote, writeNote } from '#main/database/notebook.ts'
import type { MigrationOptions } from './importResults.ts'
import type { ClientId } from './shared/clients.ts'

const IMPORT = 'unfinished_import'
const PLACE = 'unfinished_import_place'

/** What is left of an import. When the app ends before it, the next start offers to go on. */
export interface UnfinishedImport {
  client: ClientId
  profilePath: string
  options: MigrationOptions
}

/** The last mail of a folder that came in. The user may have moved or deleted it since, so it must not come again. */
export interface ReachedPlace {
  folderId: string
  endOffset: number
  contentId: string
}

/** Passwords and tokens are kept with their accounts alone. */
export function noteUnfinishedImport({ client, profilePath, options }: UnfinishedImport): void {
  const { accountPasswords, accountSmtpPasswords, accountOAuthTokens, ...kept } = options
  writeNote(IMPORT, JSON.stringify({ client, profilePath, options: kept }))
}

export function unfinishedImport(): UnfinishedImport | undefined {
  const note = readNote(IMPORT)
  return note ? JSON.parse(note) : undefined
}

export function forgetUnfinishedImport(): void {
  for (const note of [IMPORT, PLACE]) writeNote(note, null)
}

export const noteReachedPlace = (place: ReachedPlace) => writeNote(PLACE, JSON.stringify(place))

export function reachedPlaceIn(folderId: string): ReachedPlace | undefined {
  const place: ReachedPlace | undefined = JSON.parse(readNote(PLACE) ?? 'null') ?? undefined
  return place?.folderId === folderId ? place : undefined
}
