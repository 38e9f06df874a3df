import type { ImapFlow } from 'imapflow'
import { buildImapClientAsync } from '#main/connections/imapClientBuilder.ts'
import { isImapConnectionClosed } from '#main/connections/imapErrors.ts'
import { closeQuietly, closeWithGrace, logClientErrors } from '#main/connections/imapOwnedClient.ts'
import { runImapCommandChecked } from '#main/connections/imapStoreOps.ts'
import { isNetworkError } from '#main/connections/networkErrors.ts'
import { errorMessage } from '#main/foundation/failures.ts'
import { canonicalizeCrlf } from '#main/foundation/lineEnds.ts'
import { type EnvelopeFingerprint, fingerprintOfEnvelope } from '#main/identity/envelopeFingerprint.ts'
import { noteAppendedMail } from '#main/identity/knownMails.ts'
import type { ParsedMessage } from '#main/mime/parser/parsedMessage.ts'
import {
  type AppendFloor,
  appendFloorByStatus,
  appendMayHaveLanded,
  type Landing,
  probeAppendLanding,
  raiseAppendFloor,
} from '#main/queue/AppendLanding.ts'
import { withoutStateHeaders } from '../mailFiles/MboxStatus.ts'
import { HeldMails, textImportId } from './ImportDuplicates.ts'

const ATTEMPTS = 2

/** "uncertain": the server's answer was lost, and the folder could not be searched. */
export type AppendOutcome = 'imported' | 'duplicate' | 'uncertain' | 'failed'

/** Null when the account has no way to sign in; throws when the connect fails. The caller must close it. */
export async function openImportAppender(accountId: number, path: string): Promise<ImportAppender | null> {
  const client = await connect(accountId)
  if (!client) return null
  const floor = await appendFloorByStatus(client, path)
  return new ImportAppender({ accountId, path, client, floor, ...(await heldMailsOf(client, path)) })
}

async function connect(accountId: number): Promise<ImapFlow | null> {
  const client = await buildImapClientAsync(accountId)
  if (!client) return null
  logClientErrors(client, 'import-mail')
  try {
    await client.connect()
    return client
  } catch (error) {
    closeQuietly(client)
    throw error
  }
}

async function heldMailsOf(client: ImapFlow, path: string): Promise<Pick<Run, 'held' | 'keywordsAllowed'>> {
  try {
    const { exists, permanentFlags } = await client.mailboxOpen(path)
    const held = new HeldMails()
    const mails = exists > 0 ? client.fetch('1:*', { envelope: true, size: true }, { uid: true }) : []
    for await (const { envelope, size } of mails)
      if (envelope) held.add(fingerprintOfEnvelope(envelope), size)
    return { held, keywordsAllowed: permanentFlags?.has('\\*') ?? false }
  } catch (error) {
    console.warn(
      '[import] could not read the mails of the folder, every mail is appended:',
      errorMessage(error),
    )
    return { keywordsAllowed: false }
  }
}

interface Run {
  accountId: number
  path: string
  /** Null for good once no new connection could be had. */
  client: ImapFlow | null
  floor: AppendFloor | null
  held?: HeldMails
  keywordsAllowed: boolean
}

/** Appends the mails of one import, one at a time, over a connection of its own. */
class ImportAppender {
  readonly #run: Run

  constructor(run: Run) {
    this.#run = run
  }

  /** False where the server stores mails without their tags. */
  get keepsTags(): boolean {
    return this.#run.keywordsAllowed
  }

  async importMessage(
    written: Buffer,
    flags: string[],
    date: Date | undefined,
    parsed: ParsedMessage,
  ): Promise<AppendOutcome> {
    const { client, held, keywordsAllowed } = this.#run
    if (!client) return 'failed'
    // As the server gets it, so that the sizes can be compared.
    const raw = canonicalizeCrlf(written)
    const [fingerprint, size, text] = [fingerprintOfEnvelope(parsed), raw.length, await textImportId(raw)]
    // An export adds the state of each mail to its header.
    if (held?.holds(fingerprint, [size, withoutStateHeaders(raw).length], text)) return 'duplicate'
    noteAppendedMail(this.#run.accountId, { messageId: parsed.messageId, size, receivedAt: date })
    const storable = flags.filter(flag => keywordsAllowed || flag.startsWith('\\'))
    const outcome = await this.#append(raw, storable, date, fingerprint)
    if (outcome === 'imported') held?.add(fingerprint, size, text)
    return outcome
  }

  async close(): Promise<void> {
    if (this.#run.client) await closeWithGrace(this.#run.client)
  }

  async #append(
    raw: Buffer,
    flags: string[],
    date: Date | undefined,
    fingerprint: EnvelopeFingerprint,
  ): Promise<AppendOutcome> {
    for (let attempt = 1; attempt <= ATTEMPTS; attempt++) {
      const client = await this.#connected()
      if (!client) break
      try {
        const append = () => client.append(this.#run.path, raw, flags, date)
        this.#noteLanded(await runImapCommandChecked(client, 'append', undefined, append))
        return 'imported'
      } catch (error) {
        if (appendMayHaveLanded(error)) {
          console.warn(
            '[import] the answer to an APPEND was lost, looking for the mail:',
            errorMessage(error),
          )
          const state = await this.#lookFor(fingerprint)
          if (state !== 'absent') return state === 'landed' ? 'imported' : 'uncertain'
        } else if (attempt === ATTEMPTS || !(isNetworkError(error) || isImapConnectionClosed(client))) {
          console.error('[import] the server did not take the mail:', errorMessage(error))
          break
        }
      }
    }
    return 'failed'
  }

  async #lookFor(fingerprint: EnvelopeFingerprint): Promise<Landing['state']> {
    const { path, floor } = this.#run
    for (let pass = 1; pass <= ATTEMPTS; pass++) {
      const client = await this.#connected()
      if (!client) break
      try {
        await client.mailboxOpen(path)
        const landing = await probeAppendLanding(client, path, { fingerprint, floor })
        if (landing.state === 'landed') this.#noteLanded(landing)
        return landing.state
      } catch (error) {
        console.warn('[import] could not look for a mail whose answer was lost:', errorMessage(error))
        closeQuietly(client)
      }
    }
    return 'unknown'
  }

  #noteLanded({ uid, uidValidity }: { uid?: number; uidValidity?: unknown }): void {
    const run = this.#run
    run.floor = raiseAppendFloor(run.floor, uid, uidValidity)
  }

  async #connected(): Promise<ImapFlow | null> {
    const run = this.#run
    if (!run.client || !isImapConnectionClosed(run.client)) return run.client
    closeQuietly(run.client)
    run.client = await connect(run.accountId).catch(error => {
      console.warn('[import] no new connection for the rest of the import:', errorMessage(error))
      return null
    })
    return run.client
  }
}
