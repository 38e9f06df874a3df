/*
 * Builds mails and the answers that a page would get about them from the main process.
 * `mailAnswers` keeps the caller's array, not a copy, and searches it anew at each request, which
 * is why changes made by a test show up in the next answer. Conversations go through
 * `storedConversation`, which turns mails into rows of plain column values.
 */
import { Mail } from '#main/foundation/records/Mail.ts'
import type { ListOrder, ListTab } from '#main/search/channels.ts'
import type { StoredConversation } from '#main/threads/channels.ts'
import { CONVERSATION_COLUMNS } from '#main/threads/shared/ConversationMail.ts'
import type { Answers } from './openPages.ts'

/**
 * Months count from zero: 14 May 2025, 10:00 UTC. `listMail(3)` is dated three minutes earlier,
 * 09:57.
 */
const NEWEST = Date.UTC(2025, 4, 14, 10)

/** "Sender N" writes "Subject N"; the higher the pid, the older the mail. */
export function listMail(pid: number, columns: Record<string, unknown> = {}): Mail {
  return new Mail({
    pid,
    uid: pid,
    message_id: `${pid}@example.test`,
    mailbox_id: '1-INBOX',
    mail_account_id: 1,
    subject: `Subject ${pid}`,
    mail_from: [{ name: `Sender ${pid}`, address: `sender${pid}@example.test` }],
    mail_preview: 'The first words',
    mail_body: '<p>The first words</p>',
    date: NEWEST - pid * 60_000,
    flags: ['seen'],
    size: 1000,
    ...columns,
  })
}

export function storedConversation(mails: Mail[]): StoredConversation {
  // The spread comes first, so that the values below replace the mail's own: flags become JSON
  // text, and booleans become 0 or 1.
  const columnsOf = (mail: Mail): Record<string, unknown> => ({
    ...mail,
    time: mail.date.getTime(),
    is_seen: Number(mail.isSeen),
    flags: JSON.stringify([...mail.flags]),
    senders: JSON.stringify(mail.mail_from),
    reply_to: JSON.stringify(mail.mail_replyto),
    is_reaction: Number(mail.is_reaction),
    tag_list: JSON.stringify(mail.tags),
  })
  // A row has no column names, only positions in the order of `CONVERSATION_COLUMNS`. A missing
  // value becomes null to keep its place.
  const rows = mails
    .map(columnsOf)
    .map(columns => CONVERSATION_COLUMNS.map(column => columns[column] ?? null))
  return { mails: JSON.stringify(rows), events: [] }
}

/** What the main process answers about these mails; a test may change them and the list while the page is open. */
export function mailAnswers(mails: Mail[]): Answers {
  // Makes a handler for one kind of view. `filter` returns a new array, so sorting leaves the
  // test's own order alone. The newest mail comes first unless "oldest" is asked for, and the page
  // is cut after sorting: offset 50 with limit 50 gives the 51st to the 100th mail.
  const pageOf =
    (isInView: (mail: Mail, view: string) => boolean) =>
    (view: string, offset = 0, limit = 1000, order?: ListOrder, tab?: ListTab) =>
      mails
        .filter(mail => isInView(mail, view) && (tab !== 'unread' || !mail.isSeen))
        .sort((a, b) => (order === 'oldest' ? -1 : 1) * (b.date.getTime() - a.date.getTime()))
        .slice(offset, offset + limit)
  return {
    'get-mails-for-mailboxid-paged': pageOf((mail, id) => mail.mailbox_id === id),
    'get-mails-for-virtual-mailbox-paged': pageOf((mail, role) =>
      mail.mailbox_id.toLowerCase().endsWith(`-${role}`),
    ),
    'get-mail-for-mailpid': pid => mails.find(mail => mail.pid === pid),
    'get-mails-for-mailpids': pids => mails.filter(mail => pids.includes(mail.pid)),
    'get-list-mails': pids => mails.filter(mail => pids.includes(mail.pid)),
    'get-open-mails': pids => mails.filter(mail => pids.includes(mail.pid)),
    'get-conversation': pid => {
      const { thread_id: id } = mails.find(mail => mail.pid === pid)!
      // A mail without a thread is a conversation of its own; without the check on `id`, all mails
      // lacking a thread would be joined into one.
      return storedConversation(mails.filter(mail => mail.pid === pid || (id && mail.thread_id === id)))
    },
    'get-attachments-for-mailpid': () => [],
    'bulk-scope-action:newest-pid': () => Math.max(...mails.map(({ pid }) => pid)),
    'group-selection:members': ({ keys, excludePids }) => ({
      rows: mails
        .filter(mail => keys.includes(mail.thread_id ?? '') && !excludePids?.includes(mail.pid))
        .map(mail => ({ ...mail, gkey: mail.thread_id! })),
      truncated: false,
    }),
  }
}
