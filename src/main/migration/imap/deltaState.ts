// What earlier runs between two servers have done, in one file for each pair.

import { existsSync, mkdirSync, readFileSync, rmSync } from 'node:fs'
import { writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { mailboxIdentityOf } from '#main/accounts/MailboxSwitch.ts'
import { guarded } from '#main/foundation/failures.ts'
import { isRecord } from '#main/foundation/isRecord.ts'
import { moveFileSync } from '#main/foundation/moveFile.ts'
import { parseRowJsonArray } from '#main/foundation/rowShaping.ts'
import type { AppendFloor } from '#main/queue/AppendLanding.ts'
import { app } from '#platform/app.ts'
import { namesIn } from '../detection/fileProbes.ts'
import { loginOf } from './endpoints.ts'
import type {
  FailedMail,
  ImapMigrationConfig,
  MigrationEndpoint,
  MigrationFolderMapping,
} from './imapModel.ts'

/** For each folder: once the source has renumbered it, a mail that is not among them is copied again. */
const MAX_MESSAGE_IDS = 1_000_000
const MAX_UNCONFIRMED = 1_000

export interface DeltaFolderState {
  lastUidValidity: number
  /** Every mail up to this UID was copied, skipped or listed as failed. */
  lastMigratedUid: number
  migratedMessageIds: string[]
  destinationPath: string
  /** Mails whose APPEND broke off, so that the destination may hold them. */
  unconfirmedMessageIds?: string[]
  unconfirmedFloors?: Record<string, AppendFloor>
  failedMails?: FailedMail[]
  /** From here on the destination may hold copies that this entry does not know: their run was killed. */
  unrecordedFrom?: AppendFloor
  /** How many mails no run has come to yet. */
  notReached?: number
}

export interface DeltaState {
  folders: Record<string, DeltaFolderState>
}

/** By the key of a mail: the floor under which its last APPEND went out. */
export type Unconfirmed = Map<string, AppendFloor | null>

export interface FolderRun {
  uidValidity: number
  cursor: number
  copiedMessageIds: string[]
  unconfirmed: Unconfirmed
  failedMails: FailedMail[]
  unrecordedFrom?: AppendFloor
  notReached?: number
}

type Pair = Pick<ImapMigrationConfig, 'source' | 'destination'>
type Paths = Pick<MigrationFolderMapping, 'sourcePath' | 'destinationPath'>

const stateFolder = () => join(app.getPath('userData'), 'imap-migration-state')

function fileOf({ source, destination }: Pair): string {
  const keyOf = ({ mode, accountId, host, username }: MigrationEndpoint) =>
    (mode === 'existing' ? `account-${accountId}` : `${host}_${username}`).replace(/[^\w.-]/g, '_')
  return join(stateFolder(), `${keyOf(source)}__${keyOf(destination)}.json`)
}

/** Whose mail the two accounts hold; empty where that cannot be told, or the file's name tells it. */
function mailboxesOf({ source, destination }: Pair): string[] {
  return [source, destination].map(side => (side.mode === 'existing' ? mailboxIdentityOf(loginOf(side)) : ''))
}

/**
 * Empty when there is no file, or it holds no state, or it tells of another mailbox: an account can be pointed
 * elsewhere, and after a restored backup its id may name another one. Its mails would pass for copied.
 * Throws when the disk refuses the file: all that earlier runs have copied would be copied once more.
 */
export function loadDeltaState(pair: Pair): DeltaState {
  const text = existsSync(fileOf(pair)) ? readFileSync(fileOf(pair), 'utf8') : '{}'
  const read = () => {
    const { folders, mailboxes } = Object(JSON.parse(text))
    const known = parseRowJsonArray(mailboxes)
    const isOfOthers = mailboxesOf(pair).some((now, side) => now && known[side] && known[side] !== now)
    return isOfOthers ? {} : folders
  }
  const folders = guarded('[ImapMigrationDelta] Failed to load delta state:', (): unknown => read())
  // Without a prototype: a folder may be called "constructor".
  return { folders: Object.assign(Object.create(null), isRecord(folders) ? folders : {}) }
}

/** Folder by folder: the state of a large mailbox has many megabytes, and is saved before each folder. */
export async function saveDeltaState(pair: Pair, { folders }: DeltaState): Promise<void> {
  await guarded('[ImapMigrationDelta] Failed to save delta state:', async () => {
    const file = fileOf(pair)
    mkdirSync(dirname(file), { recursive: true })
    const parts = Object.entries(folders).map(
      ([key, folder], at) => `${at ? ',' : ''}\n    ${JSON.stringify(key)}: ${textOf(folder)}`,
    )
    const end = `\n  },\n  "lastRun": ${Date.now()},\n  "mailboxes": ${JSON.stringify(mailboxesOf(pair))}\n}`
    await writeFile(`${file}.tmp`, ['{\n  "folders": {', ...parts, end], { mode: 0o600, flush: true })
    moveFileSync(`${file}.tmp`, file)
  })
}

const texts = new WeakMap<DeltaFolderState, string>()

/** An entry is replaced and never changed, so its text holds. */
function textOf(folder: DeltaFolderState): string {
  const text = texts.get(folder) ?? JSON.stringify(folder, null, 2).replaceAll('\n', '\n    ')
  texts.set(folder, text)
  return text
}

function filesOfAccount(accountId: number): string[] {
  const key = `account-${accountId}`
  return namesIn(stateFolder())
    .filter(name => (name.startsWith(`${key}__`) && name.endsWith('.json')) || name.endsWith(`__${key}.json`))
    .map(name => join(stateFolder(), name))
}

export function deleteDeltaStatesForAccount(accountId: number): void {
  for (const file of filesOfAccount(accountId))
    guarded('[ImapMigrationDelta] Failed to remove delta state:', () => rmSync(file))
}

/** Those that a run from or into the account has failed to copy, or has not come to. */
export function countMailsNotCopied(accountId: number): number {
  const leftIn = (file: string) => {
    const folders: DeltaFolderState[] = Object.values(Object(JSON.parse(readFileSync(file, 'utf8')).folders))
    return folders.reduce(
      (sum, { notReached = 0, failedMails = [] }) => sum + notReached + failedMails.length,
      0,
    )
  }
  return filesOfAccount(accountId).reduce(
    (sum, file) => sum + guarded('[ImapMigrationDelta] Failed to read delta state:', () => leftIn(file), 0),
    0,
  )
}

const deltaKeyOf = ({ sourcePath, destinationPath }: Paths) =>
  sourcePath === destinationPath ? sourcePath : `${sourcePath}\n${destinationPath}`

export function folderStateOf({ folders }: DeltaState, paths: Paths): DeltaFolderState {
  const { destinationPath } = paths
  const unknown = { lastUidValidity: 0, lastMigratedUid: 0, migratedMessageIds: [], destinationPath }
  return folders[deltaKeyOf(paths)] ?? unknown
}

/** The cursor never moves back under one UIDVALIDITY; the Message-IDs outlast a new one. */
export function recordFolderRun(state: DeltaState, paths: Paths, run: FolderRun): void {
  const before = folderStateOf(state, paths)
  const hasMoved = run.cursor > 0 || run.copiedMessageIds.length > 0
  const keepsCursor = !hasMoved || before.lastUidValidity === run.uidValidity
  const unconfirmed = [...run.unconfirmed].slice(-MAX_UNCONFIRMED)
  const floors = unconfirmed.flatMap(([key, floor]) => (floor ? [[key, floor] as const] : []))
  const failedMails = run.failedMails.toSorted(
    (a, b) => (a.uidValidity ?? 0) - (b.uidValidity ?? 0) || a.uid - b.uid,
  )
  state.folders[deltaKeyOf(paths)] = {
    lastUidValidity: keepsCursor ? before.lastUidValidity : run.uidValidity,
    lastMigratedUid: Math.max(keepsCursor ? before.lastMigratedUid : 0, run.cursor),
    migratedMessageIds: [...new Set([...before.migratedMessageIds, ...run.copiedMessageIds])].slice(
      -MAX_MESSAGE_IDS,
    ),
    destinationPath: before.destinationPath,
    ...(unconfirmed.length > 0 && { unconfirmedMessageIds: unconfirmed.map(([key]) => key) }),
    ...(floors.length > 0 && { unconfirmedFloors: Object.fromEntries(floors) }),
    ...(failedMails.length > 0 && { failedMails }),
    unrecordedFrom: run.unrecordedFrom,
    ...(run.notReached && { notReached: run.notReached }),
  }
}

/**
 * Notes what lies ahead, should the run end early. When it copies everything once more, what earlier ones have copied
 * must not count as done for the run that goes on behind it.
 */
export function planRun(state: DeltaState, { deltaMode, folderMappings }: ImapMigrationConfig): void {
  for (const mapping of folderMappings) {
    const known = folderStateOf(state, mapping)
    if (deltaMode && (isKnown(known) || mapping.retryMails)) continue
    const before = deltaMode ? known : { ...known, lastMigratedUid: 0, migratedMessageIds: [] }
    state.folders[deltaKeyOf(mapping)] = { ...before, notReached: mapping.sourceMessageCount }
  }
}

/** Whether a run has come to the folder. */
export const isKnown = ({ lastUidValidity }: DeltaFolderState) => lastUidValidity > 0

/** Where earlier runs took the folders of the source. Into another folder, all their mails would be copied again. */
export function earlierTargets({ folders }: DeltaState): [sourcePath: string, destinationPath: string][] {
  return Object.entries(folders).map(([key, { destinationPath }]) => [
    key.split('\n', 1)[0]!,
    destinationPath,
  ])
}

export const failedMailKey = ({ uid, uidValidity = 0 }: FailedMail) => `${uidValidity}:${uid}`

export const failedMailsFor = (state: DeltaState, paths: Paths) =>
  folderStateOf(state, paths).failedMails ?? []

export function pendingFailedCount(state: DeltaState, mappings: MigrationFolderMapping[]): number {
  return mappings.reduce(
    (sum, mapping) => sum + (mapping.enabled ? failedMailsFor(state, mapping).length : 0),
    0,
  )
}
