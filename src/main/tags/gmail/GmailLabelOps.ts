import type { ImapFlow } from 'imapflow'
import { fieldsOf, textOf } from '#main/connections/errorFields.ts'
import { isMailboxAlreadyExistsError, isMissingMailboxError } from '#main/connections/imapErrors.ts'
import { logoutQuietly } from '#main/connections/imapOwnedClient.ts'
import type { LeaseFailureReason } from '#main/connections/leaseErrors.ts'
import { isNetworkError } from '#main/connections/networkErrors.ts'
import { createDedicatedClientResult } from '#main/connections/useImapflow.ts'
import { withMailboxLock } from '#main/connections/withMailboxLock.ts'
import { normalizeLabel } from '../tagNameRules.ts'
import { storeGmailLabels } from './labelCommands.ts'

/** Renaming and deleting Gmail labels, which are folders to IMAP. None of the operations throws. */

export interface LabelOutcome {
  /** "exists": a rename found its target taken. "missing": there is no such label. */
  state: 'done' | 'exists' | 'missing' | 'network-error' | 'failed'
  error?: unknown
}

/** A label that is not there counts as renamed or deleted: it was changed from elsewhere, or never existed. */
export function settled({ state }: LabelOutcome): boolean {
  return state === 'done' || state === 'missing'
}

export async function deleteGmailLabel(client: ImapFlow, label: string): Promise<LabelOutcome> {
  const outcome = await attempt('DELETE', () => client.mailboxDelete(label))
  return outcome.state === 'exists' ? { ...outcome, state: 'failed' } : outcome
}

export async function renameOrMergeGmailLabel(
  client: ImapFlow,
  from: string,
  to: string,
): Promise<LabelOutcome> {
  const outcome = await attempt('RENAME', () => client.mailboxRename(from, to))
  if (outcome.state !== 'exists') return outcome
  if (normalizeLabel(from) !== normalizeLabel(to)) return mergeGmailLabelInto(client, from, to)
  // Two spellings of one label: a merge would delete it, and take it off every mail.
  return { state: 'failed', error: new Error(`RENAME ${from} -> ${to}: Gmail has the label already`) }
}

/** Runs `body` on a connection of its own, tried once: renaming the selected folder would upset the pooled one. */
export async function withLabelClient<T>(
  accountId: number,
  body: (client: ImapFlow) => Promise<T>,
): Promise<{ ok: true; value: T } | { ok: false; cause: LeaseFailureReason; original?: unknown }> {
  const connected = await createDedicatedClientResult(accountId)
  if (!connected.client) return { ok: false, cause: connected.cause, original: connected.original }
  try {
    return { ok: true, value: await body(connected.client) }
  } finally {
    void logoutQuietly(connected.client)
  }
}

async function mergeGmailLabelInto(client: ImapFlow, from: string, to: string): Promise<LabelOutcome> {
  try {
    await withMailboxLock(client, from, async () => {
      if (client.mailbox && client.mailbox.exists > 0) await storeGmailLabels(client, 'all', [to], 'add')
    })
  } catch (error) {
    return outcomeOf(error)
  }
  const deletion = await deleteGmailLabel(client, from)
  return settled(deletion) ? { state: 'done' } : deletion
}

async function attempt(command: string, run: () => Promise<unknown>): Promise<LabelOutcome> {
  try {
    return (await run())
      ? { state: 'done' }
      : { state: 'failed', error: new Error(`${command}: connection not signed in`) }
  } catch (error) {
    return outcomeOf(error)
  }
}

function outcomeOf(error: unknown): LabelOutcome {
  if (isNetworkError(error)) return { state: 'network-error', error }
  if (isMailboxAlreadyExistsError(error)) return { state: 'exists', error }
  return { state: isMissingMailboxError(error) || isUnknownFolderError(error) ? 'missing' : 'failed', error }
}

/** Gmail's answer, without a response code, to a RENAME whose source does not exist. */
function isUnknownFolderError(error: unknown): boolean {
  const { response, responseText } = fieldsOf(error)
  return /unknown (source )?folder/i.test(`${textOf(response)} ${textOf(responseText)}`)
}
