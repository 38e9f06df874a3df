import type { ImapFlow } from 'imapflow'
import { runImapCommandOrThrow } from '#main/connections/imapStoreOps.ts'
import type { SentCopyProvider } from '#main/connections/providerProfile.ts'
import { serverSentCopyProvider } from '#main/connections/providerProfile.ts'
import { withOwnClient } from '#main/connections/useImapflow.ts'
import { findBySpecialUse } from '#main/localCopy/folders/MailboxDAO.ts'

type SentAppendResult =
  | { outcome: 'appended' | 'no-sent-folder' }
  | { outcome: 'failed'; error: unknown }
  | { outcome: 'skipped-server-copy'; provider: SentCopyProvider }

interface SentAppendOptions {
  /** Also where the provider files its own copy: for a mail whose copy never turned up. */
  ignoreServerCopy?: boolean
  /** When SMTP took the mail. A retry hours later still files the copy under that time. */
  sentAt?: number | null
}

export async function appendRawMailToSentFolderDetailed(
  raw: Buffer | string,
  accountId: number,
  { ignoreServerCopy = false, sentAt }: SentAppendOptions = {},
): Promise<SentAppendResult> {
  const provider = ignoreServerCopy ? null : serverSentCopyProvider(accountId)
  if (provider) return { outcome: 'skipped-server-copy', provider }
  const sent = findBySpecialUse(accountId, 'sent')
  if (!sent) {
    console.error('Could not found sent folder')
    return { outcome: 'no-sent-folder' }
  }
  try {
    await appendRawMailToMailboxOrThrow(
      raw,
      accountId,
      sent.path,
      new Date(sentAt && sentAt > 0 ? sentAt : Date.now()),
    )
    return { outcome: 'appended' }
  } catch (error) {
    return { outcome: 'failed', error }
  }
}

/** Appends a read mail over a connection of its own. The error tells a lost connection from a refusal. */
async function appendRawMailToMailboxOrThrow(
  raw: Buffer | string,
  accountId: number,
  path: string,
  internalDate = new Date(),
): Promise<void> {
  const append = (client: ImapFlow) =>
    runImapCommandOrThrow(client, 'append', undefined, () =>
      client.append(path, raw, ['\\Seen'], internalDate),
    )
  await withOwnClient(accountId, append, ({ cause, original }) => {
    throw original ?? new Error(`appendRawMailToMailbox: no IMAP client for account ${accountId} (${cause})`)
  })
}
