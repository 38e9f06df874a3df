import type { Mail, MailAddress } from '#main/foundation/records/Mail.ts'

/** Null is "undecided": the mail cannot answer the condition here. It must never be taken for false. */
export type Verdict = boolean | null

/** What conditions read. A builder may compute a costly field on its first read. */
export interface ConditionFacts {
  mail: { flag_color: string | null }
  mailAccountId: number
  mailboxId: string
  size: number
  date: number
  subject: string
  bodyKnown?: boolean
  bodyText: string
  /** One target on each line. */
  bodyLinks: string
  from: MailAddress[]
  to: MailAddress[]
  cc: MailAddress[]
  bcc: MailAddress[]
  replyTo: MailAddress[]
  tags: { id: number; name: string }[]
  /** Files only, without the pictures of the text. */
  attachments: { filename: string; mimeType?: string; size: number }[]
  pgpStatus: string | null
  pgpSignatureValid: boolean | null
  pgpSignatureState: string | null
  pgpSignatureReasons: string | null
  smimeStatus: string | null
  smimeSignatureValid: boolean | null
  smimeSignatureKind?: string | null
  cryptoContentStatus: string | null
  /** The stored markup. */
  note: string | null
  /** These three leave their conditions undecided when they are missing. */
  threadMailCount?: number
  headers?: string
  isSnoozed?: boolean
}

/** One stored mail as rules judge it and as integrations receive it. */
export interface RuleEvaluationContext extends ConditionFacts {
  mail: Mail
  mailPid: number
  mailboxPath: string
  mailboxSpecialUse: string | null
  mailUid: number | null
  flags: string[]
  bodyKnown: boolean
  bodyHtml: string
  preview: string
}
