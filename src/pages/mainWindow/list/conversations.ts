import { shallowRef, triggerRef } from 'vue'
import { LRUCache } from '#main/foundation/LRUCache.ts'
import type { MailSummary } from '#pages/mailCommands/MailSummary.ts'
import { type MailGroup, mergeCachedThreadMails } from './grouping.ts'
import { shownQuery } from './listState.ts'

const CONVERSATIONS_KEPT = 50

/** Whole conversations by thread id, with their mails of every folder. */
const fullThreadMailsCache = shallowRef(new LRUCache<string, readonly MailSummary[]>(CONVERSATIONS_KEPT))

/** For whoever has loaded a conversation: its row then also knows the messages in other folders. */
export function rememberConversation(copies: readonly MailSummary[]): void {
  const mails = copies.filter(mail => !mail.is_reaction)
  const threadId = mails[0]?.thread_id
  if (!threadId) return
  fullThreadMailsCache.value.set(threadId, mails)
  triggerRef(fullThreadMailsCache)
}

/** Forgets the conversations that hold one of the mails, since those have changed. */
export function forgetConversations(pids: { has(pid: number): boolean }): void {
  const cache = fullThreadMailsCache.value
  const stale = [...cache.entries()].filter(([, mails]) => mails.some(({ pid }) => pids.has(pid)))
  for (const [threadId] of stale) cache.delete(threadId)
  if (stale.length > 0) triggerRef(fullThreadMailsCache)
}

/** The mails that a row speaks for. Only the list of a real folder takes in those of other folders. */
export function displayedMails({ key, mails }: MailGroup): readonly MailSummary[] {
  const scope = shownQuery.value?.view.scope
  const conversation = fullThreadMailsCache.value.peek(key)
  return conversation && scope?.kind === 'mailbox'
    ? mergeCachedThreadMails(mails, conversation, scope.mailboxId)
    : mails
}
