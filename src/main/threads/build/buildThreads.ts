import { namedIdsOf, SYNTHETIC_MESSAGE_ID_SUFFIX } from '../joinRules.ts'
import type { Container, Row, Tick } from './containers.ts'
import {
  gatherMessages,
  joinRepliesToMissingMails,
  linkNamedParents,
  linkReferenceChains,
} from './headerLinks.ts'
import { joinByScore, joinBySubject, orphanedReplies, Trees } from './subjectFallbacks.ts'

/** A row of `mails` as stored. */
export interface BuildMail {
  pid: number
  uid: number | null
  message_id: string | null
  in_reply_to: string | null
  mail_references: string | null
  date: number | null
  mailbox_id: string
  subject: string | null
  mail_from: string | null
  mail_to: string | null
  mail_cc: string | null
}

export interface BuildInput {
  mailAccountId: number
  /** Newest first, equal dates by pid. Of the copies of one message the tree names the first. */
  mails: readonly BuildMail[]
  /** The addresses of every account and alias of the user. */
  ownAddresses?: string[]
  sentMailboxIds?: string[]
  /** Reactions, bounces and read receipts. */
  reportPids?: number[]
  /** What had come to another address of the user's before. */
  secondDeliveryPids?: number[]
}

export interface ThreadNode {
  mail_pid: number
  parent_mail_pid: number | null
  depth: number
  sort_order: number
}

export interface BuiltThread {
  thread_id: string
  root_uid: number
  /** Messages, not rows. */
  number_of_mails: number
  created_at: number
  /** Every row, earliest first. */
  mail_pids: number[]
  thread_messages: ThreadNode[]
}

/** What the build repaired in its copy of the rows, to be stored. */
interface Repairs {
  cleanedReferences: { pid: number; cleaned_refs: string[] | null }[]
  generatedMessageIds: { pid: number; generated_message_id: string }[]
}

export interface BuildResult extends Repairs {
  threads: BuiltThread[]
  stats: {
    missingParentMatches: number
    subjectBasedMatches: number
    heuristicMatches: number
    subjectSplits: number
  }
}

/** Forms all conversations of one account. A pure function of its input; no step compares every mail with every other. */
export function buildThreads(input: BuildInput, tick: Tick = () => {}): BuildResult {
  const repairs: Repairs = { cleanedReferences: [], generatedMessageIds: [] }
  const secondDeliveries = new Set(input.secondDeliveryPids)
  const rows = input.mails.map(mail => {
    tick(0)
    return readRow(mail, secondDeliveries.has(mail.pid), repairs)
  })
  const messages = gatherMessages(rows, new Set(input.reportPids), tick)
  const { containers } = messages

  linkNamedParents(messages, tick)
  linkReferenceChains(messages, tick)
  const subjectSplits = containers.filter(container => container.isTopicStart).length
  const missingParentMatches = joinRepliesToMissingMails(messages, tick)

  const orphans = orphanedReplies(containers)
  const trees = new Trees(containers, input.ownAddresses ?? [], input.sentMailboxIds ?? [], tick)
  const subjectBasedMatches = joinBySubject(containers, orphans, trees, tick)
  const heuristicMatches = joinByScore(containers, orphans, trees, tick)

  return {
    ...repairs,
    threads: containers
      .filter(container => !container.parent)
      .map(root => threadOf(input.mailAccountId, root, tick)),
    stats: { missingParentMatches, subjectBasedMatches, heuristicMatches, subjectSplits },
  }
}

function readRow(mail: BuildMail, isSecondDelivery: boolean, repairs: Repairs): Row {
  const { pid } = mail
  const messageId = mail.message_id || generateSyntheticMessageId(mail)
  if (!mail.message_id) repairs.generatedMessageIds.push({ pid, generated_message_id: messageId })

  const { isClean, ...named } = namedIdsOf(messageId, mail, isSecondDelivery)
  if (!isClean)
    repairs.cleanedReferences.push({
      pid,
      cleaned_refs: named.references.length > 0 ? named.references : null,
    })

  return {
    pid,
    uid: mail.uid ?? 0,
    date: Number(mail.date) || 0,
    messageId,
    mailboxId: mail.mailbox_id,
    subject: mail.subject,
    ...named,
    from: mail.mail_from,
    to: mail.mail_to,
    cc: mail.mail_cc,
  }
}

function generateSyntheticMessageId({ pid, date, subject, mail_from }: BuildMail): string {
  const text = `${pid}-${date}-${subject ?? ''}-${mail_from ?? ''}`
  let hash = 0
  for (let index = 0; index < text.length; index++) hash = (Math.imul(31, hash) + text.charCodeAt(index)) | 0
  return `synthetic-${pid}-${date}-${Math.abs(hash).toString(16)}${SYNTHETIC_MESSAGE_ID_SUFFIX}`
}

/** The id comes from the root, `root_uid` and `created_at` from the earliest row, which may be a reply. */
function threadOf(accountId: number, root: Container, tick: Tick): BuiltThread {
  const rows = root.rowsOfTree().sort((a, b) => a.date - b.date)
  const walk = [{ container: root, depth: 0 }]
  for (const { container, depth } of walk) {
    tick(8)
    container.children.sort((a, b) => a.first.date - b.first.date)
    for (const child of container.children) walk.push({ container: child, depth: depth + 1 })
  }
  return {
    thread_id: `${accountId}:${root.id}`,
    root_uid: rows[0]!.uid,
    number_of_mails: walk.length,
    created_at: rows[0]!.date,
    mail_pids: rows.map(row => row.pid),
    thread_messages: walk.map(({ container, depth }, sort_order) => ({
      mail_pid: container.first.pid,
      parent_mail_pid: container.parent?.first.pid ?? null,
      depth,
      sort_order,
    })),
  }
}
