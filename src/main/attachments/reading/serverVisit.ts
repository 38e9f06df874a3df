import { setTimeout as sleep } from 'node:timers/promises'
import type { FetchMessageObject, ImapFlow } from 'imapflow'
import { isTransientFetchFailure } from '#main/connections/imapErrors.ts'
import { selectedUidValidity } from '#main/connections/imapMailbox.ts'
import { closeWithGrace } from '#main/connections/imapOwnedClient.ts'
import { networkMonitor } from '#main/connections/NetworkMonitor.ts'
import { isNetworkError, logConnectionFailure } from '#main/connections/networkErrors.ts'
import { createDedicatedClientResult } from '#main/connections/useImapflow.ts'
import { withMailboxLock } from '#main/connections/withMailboxLock.ts'
import { checkEnvelopeIdentity } from '#main/identity/envelopeIdentity.ts'
import type { StructureNode } from '#main/mime/content/EmbeddedMessageFilter.ts'
import { isLeaving } from '#main/runtime/exitState.ts'
import { smallPartReader } from './AttachmentPartDownload.ts'
import { asOnServer, isOnServer, resolveAccountId, type ServerPlace } from './readRows.ts'
import { type Transfer, tellProgress } from './transfers.ts'

/** A mail on its server, while its folder is selected and locked. */
export interface OpenMail {
  client: ImapFlow
  uid: number
  structure: StructureNode
  /** See `smallPartReader`. */
  smallPart?: ReturnType<typeof smallPartReader>
  /** For a mail whose parts the server cannot tell apart. */
  wholeMessage?: () => Promise<Buffer | undefined>
}

type VisitedRow = ServerPlace & { part_id?: string | null }

/** A line on which nothing has come for so long is dead, as in a tunnel. */
const SILENCE_MS = 30_000
/** So many new connections in a row may bring nothing of what has begun to come. */
const FRUITLESS_VISITS = 8
const LONGEST_PAUSE_MS = 10_000
const NETWORK_LOOK_MS = 500

interface Visit<Row> {
  caller: string
  work: (row: Row, mail: OpenMail) => Promise<void>
  /** Whose turn has not come to its end. */
  open: Set<Row>
  /** Whose mail is not there any more. */
  gone: Row[]
}

/**
 * Runs `work` for each row whose mail the server still has, over one connection of its own for each account,
 * so that a large download holds up nothing else. Returns those whose mail is not there any more. Never rejects: what
 * fails is logged and passed over.
 *
 * Where the line breaks, `work` runs again for the row over another one, and what has begun to come, as its transfer
 * tells, waits for the network.
 */
export async function visitOnServer<Row extends VisitedRow>(
  rows: readonly Row[],
  caller: string,
  work: Visit<Row>['work'],
  transferFor: (row: Row) => Transfer | undefined = () => undefined,
): Promise<Row[]> {
  const visit: Visit<Row> = { caller, work, open: new Set(asOnServer(rows).filter(isOnServer)), gone: [] }
  const begun = () =>
    [...visit.open].flatMap(row => transferFor(row) ?? []).filter(({ received }) => received > 0)
  const received = () => begun().reduce((sum, transfer) => sum + transfer.received, 0)
  for (let fruitless = 0; visit.open.size > 0; ) {
    const before = { size: visit.open.size, received: received() }
    await visitAccounts(visit)
    for (const row of visit.open) if (transferFor(row)?.isStopped) visit.open.delete(row)
    fruitless = visit.open.size < before.size || received() > before.received ? 0 : fruitless + 1
    if (visit.open.size === 0 || fruitless >= (begun().length > 0 ? FRUITLESS_VISITS : 2)) break
    for (const transfer of begun()) tellProgress(transfer, true)
    await sleep(Math.min(250 * 2 ** fruitless, LONGEST_PAUSE_MS))
    if (!(await lineReturns(begun()))) break
  }
  return visit.gone
}

async function lineReturns(begun: readonly Transfer[]): Promise<boolean> {
  await networkMonitor.checkNow()
  while (!networkMonitor.isOnline && begun.some(({ isStopped }) => !isStopped) && !isLeaving())
    await sleep(NETWORK_LOOK_MS)
  return networkMonitor.isOnline && !isLeaving()
}

async function visitAccounts<Row extends VisitedRow>(visit: Visit<Row>): Promise<void> {
  const { caller, open } = visit
  for (const [accountId, rows] of Map.groupBy(open, resolveAccountId)) {
    const connected = await createDedicatedClientResult(accountId)
    if (!connected.client) {
      console.warn(`${caller}: no connection to account ${accountId}:`, connected.original)
      if (!isNetworkError(connected.original)) for (const row of rows) open.delete(row)
      continue
    }
    const { client } = connected
    Object(client).socket?.setTimeout(SILENCE_MS)
    try {
      for (const [folder, ofFolder] of Map.groupBy(rows, row => row.mailbox_path!))
        await visitFolder(client, folder, ofFolder, visit)
    } catch (error) {
      logConnectionFailure(`${caller}: the connection to account ${accountId} ended:`, error)
    } finally {
      void closeWithGrace(client)
    }
  }
}

/** Throws when the connection goes. */
function visitFolder<Row extends VisitedRow>(
  client: ImapFlow,
  folder: string,
  rows: readonly Row[],
  { caller, work, open, gone }: Visit<Row>,
): Promise<void> {
  const settle = async (settled: readonly Row[], what: string, step: () => Promise<void>) => {
    try {
      await step()
    } catch (error) {
      if (isTransientFetchFailure(client, error)) throw error
      console.error(`${caller}: the server refuses ${what}:`, error)
    }
    for (const row of settled) open.delete(row)
  }
  const visitMail = async (ofMail: Row[]) => {
    const { uid } = ofMail[0]!
    const mail = await openMail(client, ofMail)
    if (mail) for (const row of ofMail) await settle([row], `a part of uid=${uid}`, () => work(row, mail))
    else {
      console.warn(`${caller}: uid=${uid} is no longer the stored mail`)
      gone.push(...ofMail)
    }
  }
  return settle(rows, 'the folder', () =>
    withMailboxLock(client, folder, async () => {
      // Not by uid: two rows may share one for a while, and only one of them is that mail.
      for (const ofMail of Map.groupBy(rows, row => row.pid).values())
        await settle(ofMail, `uid=${ofMail[0]!.uid}`, () => visitMail(ofMail))
    }),
  )
}

async function openMail(client: ImapFlow, rows: VisitedRow[]): Promise<OpenMail | null> {
  const place = rows[0]!
  const { uid } = place
  const message =
    (await client.fetchOne(String(uid), { envelope: true, bodyStructure: true }, { uid: true })) || null
  if (!message?.bodyStructure || !isStoredMail(place, message, selectedUidValidity(client))) return null
  const structure = message.bodyStructure
  const partIds = rows.flatMap(({ part_id }) => part_id ?? [])
  let source: Promise<Buffer | undefined> | undefined
  return {
    client,
    uid,
    structure,
    smallPart: smallPartReader(client, uid, structure, partIds),
    wholeMessage: () => (source ??= fetchSource(client, uid)),
  }
}

async function fetchSource(client: ImapFlow, uid: number): Promise<Buffer | undefined> {
  const message = await client.fetchOne(String(uid), { source: true }, { uid: true })
  return message ? message.source : undefined
}

/** Whether the UID still names the stored mail: another mail's content must not be shown, let alone kept. */
export function isStoredMail(
  place: ServerPlace,
  fetched: FetchMessageObject,
  uidValidity: bigint | undefined,
): boolean {
  if (place.uid_validity && uidValidity && Number(uidValidity) !== place.uid_validity) return false
  return checkEnvelopeIdentity(place.mail_identity, fetched.envelope) !== 'mismatch'
}
