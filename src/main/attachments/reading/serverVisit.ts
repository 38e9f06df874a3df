import type { FetchMessageObject, ImapFlow } from 'imapflow'
import { isTransientFetchFailure } from '#main/connections/imapErrors.ts'
import { selectedUidValidity } from '#main/connections/imapMailbox.ts'
import { closeWithGrace } from '#main/connections/imapOwnedClient.ts'
import { useImapflow } from '#main/connections/useImapflow.ts'
import { withMailboxLock } from '#main/connections/withMailboxLock.ts'
import { guarded } from '#main/foundation/failures.ts'
import { checkEnvelopeIdentity } from '#main/identity/envelopeIdentity.ts'
import type { StructureNode } from '#main/mime/content/EmbeddedMessageFilter.ts'
import { smallPartReader } from './AttachmentPartDownload.ts'
import { asOnServer, isOnServer, resolveAccountId, type ServerPlace } from './readRows.ts'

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

/**
 * Runs `work` for each row whose mail the server still has, over one connection of its own for each account,
 * so that a large download holds up nothing else. Returns those whose mail is not there any more. Never rejects: what
 * fails is logged and passed over.
 */
export async function visitOnServer<Row extends VisitedRow>(
  rows: readonly Row[],
  caller: string,
  work: (row: Row, mail: OpenMail) => Promise<void>,
): Promise<Row[]> {
  const gone: Row[] = []
  for (const [accountId, ofAccount] of Map.groupBy(asOnServer(rows).filter(isOnServer), resolveAccountId)) {
    await guarded(`${caller}: connection failed for account ${accountId}:`, async () => {
      const connected = await useImapflow().createDedicatedClientResult(accountId)
      if (!connected.client) {
        return console.warn(`${caller}: no connection to account ${accountId}:`, connected.original)
      }
      const { client } = connected
      try {
        for (const [folder, ofFolder] of Map.groupBy(ofAccount, row => row.mailbox_path!)) {
          await guarded(`${caller}: folder failed:`, () =>
            visitFolder(client, folder, ofFolder, caller, work, gone),
          )
        }
      } finally {
        void closeWithGrace(client)
      }
    })
  }
  return gone
}

async function visitFolder<Row extends VisitedRow>(
  client: ImapFlow,
  folder: string,
  rows: Row[],
  caller: string,
  work: (row: Row, mail: OpenMail) => Promise<void>,
  gone: Row[],
): Promise<void> {
  await withMailboxLock(client, folder, async () => {
    // Not by uid: two rows may share one for a while, and only one of them is that mail.
    for (const ofMail of Map.groupBy(rows, row => row.pid).values()) {
      const { uid } = ofMail[0]!
      try {
        const mail = await openMail(client, ofMail)
        if (!mail) {
          console.warn(`${caller}: uid=${uid} is no longer the stored mail`)
          gone.push(...ofMail)
        } else for (const row of ofMail) await guarded(`${caller} error:`, () => work(row, mail))
      } catch (error) {
        if (isTransientFetchFailure(client, error)) throw error
        console.error(`${caller}: the server refuses uid=${uid}:`, error)
      }
    }
  })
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
