/*
 * Brings mails into a server folder over a dedicated IMAP connection. Opening it connects and
 * notes the envelope and size of each mail the folder holds. Every mail to import is then compared
 * with these notes, appended if it is new, and noted itself once it has landed. The notes and the
 * current client are shared between calls, and a reconnect replaces the client while the import
 * goes on.
 */
import type { ImapFlow } from 'imapflow'
import { buildImapClientAsync } from '#main/connections/imapClientBuilder.ts'
import { closeQuietly, closeWithGrace, logClientErrors } from '#main/connections/imapOwnedClient.ts'
import { MailboxRoom } from '#main/connections/MailboxRoom.ts'
import { withMailboxLock } from '#main/connections/withMailboxLock.ts'
import { errorMessage } from '#main/foundation/failures.ts'
import { canonicalizeCrlf } from '#main/foundation/lineEnds.ts'
import { fingerprintOfEnvelope } from '#main/identity/envelopeFingerprint.ts'
import type { ParsedMessage } from '#main/mime/parser/parsedMessage.ts'
import { type AppendTarget, appendCheckingLanding } from '#main/queue/checkedAppend.ts'
import { withoutStateHeaders } from '../mailFiles/MboxStatus.ts'
import { HeldMails, textImportId } from './ImportDuplicates.ts'

/** "uncertain": the server's answer was lost, and the folder could not be searched. */
export type AppendOutcome = 'imported' | 'duplicate' | 'uncertain' | 'failed'

/**
 * A mail that landed without its place being known still counts as imported; only a lost answer
 * that could not be checked stays uncertain.
 */
const OUTCOMES = {
  landed: 'imported',
  'landed-unlocated': 'imported',
  unknown: 'uncertain',
  absent: 'failed',
} as const

/** Null when the account has no way to sign in; throws when the connect fails. The caller must close it. */
export async function openImportAppender(accountId: number, path: string): Promise<ImportAppender | null> {
  const client = await connect(accountId)
  return client && new ImportAppender(accountId, path, client, await heldMailsOf(client, path))
}

async function connect(accountId: number): Promise<ImapFlow | null> {
  const client = await buildImapClientAsync(accountId)
  if (!client) return null
  logClientErrors(client, 'import-mail')
  try {
    await client.connect()
    return client
  } catch (error) {
    // The caller never gets to see this client, so it has to be closed here.
    closeQuietly(client)
    throw error
  }
}

interface FolderContent {
  held?: HeldMails
  keywordsAllowed: boolean
}

async function heldMailsOf(client: ImapFlow, path: string): Promise<FolderContent> {
  try {
    const { exists, permanentFlags } = await client.mailboxOpen(path)
    const held = new HeldMails()
    // An empty folder is not asked for a range, as it has no mails to name.
    const mails = exists > 0 ? client.fetch('1:*', { envelope: true, size: true }, { uid: true }) : []
    for await (const { envelope, size } of mails)
      if (envelope) held.add(fingerprintOfEnvelope(envelope), size)
    // In IMAP, "\*" among the permanent flags means that clients may create keywords of their own.
    return { held, keywordsAllowed: permanentFlags?.has('\\*') ?? false }
  } catch (error) {
    console.warn(
      '[import] could not read the mails of the folder, every mail is appended:',
      errorMessage(error),
    )
    // The notes made before the failure are dropped. Without them no mail is taken for a
    // duplicate, and tags are left out.
    return { keywordsAllowed: false }
  }
}

/** Appends the mails of one import, one at a time, over a connection of its own. */
class ImportAppender {
  /** False where the server stores mails without their tags. */
  readonly keepsTags: boolean
  readonly #held: HeldMails | undefined
  readonly #target: AppendTarget
  #client: ImapFlow
  /** Once no new connection could be had. */
  #isCutOff = false

  constructor(accountId: number, path: string, client: ImapFlow, { held, keywordsAllowed }: FolderContent) {
    this.keepsTags = keywordsAllowed
    this.#held = held
    this.#client = client
    this.#target = {
      accountId,
      path,
      // A function rather than the client itself, so that after a reconnect the append goes on
      // with the new one.
      client: () => this.#client,
      reconnect: () => this.#reconnect(),
      lock: withMailboxLock,
      uidsOfOthers: () => new Set(),
      next: null,
      room: new MailboxRoom(),
    }
  }

  async importMessage(
    written: Buffer,
    flags: string[],
    internalDate: Date | undefined,
    parsed: ParsedMessage,
  ): Promise<AppendOutcome> {
    // Once the connection is lost for good or the folder is full, the remaining mails fail at once
    // without a try.
    if (this.#isCutOff || this.#target.room.isFull) return 'failed'
    // As the server gets it, so that the sizes can be compared.
    const source = canonicalizeCrlf(written)
    const [fingerprint, size, text] = [
      fingerprintOfEnvelope(parsed),
      source.length,
      await textImportId(source),
    ]
    // An export adds the state of each mail to its header.
    if (this.#held?.holds(fingerprint, [size, withoutStateHeaders(source).length], text)) return 'duplicate'
    // System flags begin with a backslash and are kept; tags go along only where the server stores
    // them.
    const storable = flags.filter(flag => this.keepsTags || flag.startsWith('\\'))
    const mail = { source, flags: storable, internalDate, envelope: parsed }
    const result = await appendCheckingLanding(this.#target, mail, 'copy')
    if (result.state === 'absent') console.error('[import] the server did not take the mail:', result.error)
    const outcome = OUTCOMES[result.state]
    // Lets a second copy within the same import be recognised. An uncertain or failed mail is not
    // noted, so a later copy is not passed over because of it.
    if (outcome === 'imported') this.#held?.add(fingerprint, size, text)
    return outcome
  }

  close(): Promise<void> {
    return closeWithGrace(this.#client)
  }

  async #reconnect(): Promise<boolean> {
    closeQuietly(this.#client)
    const fresh = await connect(this.#target.accountId).catch(error => {
      console.warn('[import] no new connection for the rest of the import:', errorMessage(error))
      return null
    })
    // If the connect fails, the old closed client stays in place, so `close` still has one to work
    // on, and the cut-off makes later mails fail early.
    this.#client = fresh ?? this.#client
    this.#isCutOff = fresh === null
    return fresh !== null
  }
}
