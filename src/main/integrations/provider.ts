import type { MailAddress } from './channels.ts'

/** The facts about one mail that an integration works from. */
export interface ActionContext {
  /** The stored row; null for a mail that a page handed over. */
  mail: { message_id?: string | null; mail_from?: unknown; auth_dmarc_result?: string | null } | null
  /** 0 without a row. */
  mailPid: number
  mailAccountId: number
  mailboxPath: string
  subject: string
  from: readonly MailAddress[]
  to: readonly MailAddress[]
  cc: readonly MailAddress[]
  date: number
  preview: string
  bodyText: string
  bodyHtml: string
  flags: readonly string[]
  size: number
  tags: readonly { id: number; name: string }[]
  attachments: readonly { filename: string; mimeType?: string | null; size: number }[]
}

export interface IntegrationActionResult {
  success: boolean
  error?: string
  /** "item": this one mail was turned away. "target", also when absent: the next mail would fail as well. */
  failureScope?: 'item' | 'target'
  /** The service has not taken notice of the mail, and may do so later. */
  isUnsent?: boolean
  /** The settings keep the mail back: the integration is off, signed out, or lacks a choice. */
  isNotSetUp?: boolean
  /** The work waits in a queue, which counts as success. */
  queued?: boolean
}

export interface IntegrationActionOptions {
  /** Ends the waits between a webhook's attempts. */
  signal?: AbortSignal
}

/** Providers hold no state: each action reads the stored settings when it starts. */
export interface IntegrationProvider {
  name: string
  description: string
  /** The value is what the rule stores: the id of a target, or a record of ids. */
  executeAction(
    value: unknown,
    context: ActionContext,
    options: IntegrationActionOptions,
  ): Promise<IntegrationActionResult>
}

/** A rule's value as a record; a bare text is the id under `mainField`. */
export function actionFields(value: unknown, mainField: string): Record<string, unknown> {
  return typeof value === 'string' ? { [mainField]: value } : Object(value)
}

export function targetFailure(error: string): IntegrationActionResult {
  return { success: false, error, failureScope: 'target' }
}

export function notSetUp(error: string): IntegrationActionResult {
  return { ...targetFailure(error), isNotSetUp: true }
}

export function contextOf(facts: Partial<ActionContext>): ActionContext {
  return {
    mail: null,
    mailPid: 0,
    mailAccountId: 0,
    mailboxPath: '',
    subject: '',
    from: [],
    to: [],
    cc: [],
    date: Date.now(),
    preview: '',
    bodyText: '',
    bodyHtml: '',
    flags: [],
    size: 0,
    tags: [],
    attachments: [],
    ...facts,
  }
}

/** The made-up mail with which the settings try a webhook or a script. */
export function testContext(facts: Partial<ActionContext>): ActionContext {
  return contextOf({
    mailboxPath: 'INBOX',
    subject: 'Test email from Pendravell',
    from: [{ name: 'Test Sender', address: 'sender@example.com' }],
    to: [{ name: 'You', address: 'you@example.com' }],
    ...facts,
  })
}

/** The empty text for a mail without a date. */
export function isoDateOf({ date }: ActionContext): string {
  return (date && new Date(date).toJSON()) || ''
}
