/*
 * Gives a user script the mail in one of two forms, a flat map of environment strings or one JSON
 * text. Both shorten the preview, to 500 and 1000. The environment form also strips NULs and
 * bounds its texts and lists, while the JSON keeps address records and tag ids as structures.
 */
import { cutAt } from '#main/foundation/cutText.ts'
import { type ActionContext, isoDateOf } from '../provider.ts'

/** The two forms in which a script can be given the mail. Neither holds its body. */

const ENV_VALUE_LIMIT = 16_000
const ENV_PREVIEW_LIMIT = 500
const JSON_PREVIEW_LIMIT = 1000

export function buildEnvVars(context: ActionContext): Record<string, string> {
  // Only the first sender is passed on; an empty `from` gives empty strings.
  const [sender] = context.from
  return {
    ZV_SUBJECT: envValue(context.subject),
    ZV_FROM: envValue(sender?.address),
    ZV_FROM_NAME: envValue(sender?.name),
    ZV_TO: envList(context.to.map(({ address }) => address)),
    ZV_CC: envList(context.cc.map(({ address }) => address)),
    ZV_DATE: isoDateOf(context),
    ZV_MAILBOX: envValue(context.mailboxPath),
    ZV_MAIL_PID: String(context.mailPid),
    ZV_ACCOUNT_ID: String(context.mailAccountId),
    ZV_TAGS: envList(context.tags.map(({ name }) => name)),
    ZV_PREVIEW: envValue(context.preview, ENV_PREVIEW_LIMIT),
    ZV_HAS_ATTACHMENTS: context.attachments.length > 0 ? '1' : '0',
    ZV_ATTACHMENT_COUNT: String(context.attachments.length),
  }
}

/** A NUL would keep the process from starting. */
function envValue(value: string | null | undefined, limit = ENV_VALUE_LIMIT): string {
  return cutAt((value ?? '').replaceAll('\0', ''), limit)
}

/** A list that is too long ends with a whole entry. */
function envList(entries: (string | null | undefined)[]): string {
  // Joined without a limit first, so that the comparison below can tell whether anything was cut.
  // With a limit of 10, `a@x,b@y,c@z` is cut to `a@x,b@y,c@` and ends as `a@x,b@y`.
  const whole = envValue(entries.join(','), Infinity)
  const cut = envValue(whole)
  // A single entry over the limit has no comma to fall back to and stays cut in the middle.
  const lastComma = cut.lastIndexOf(',')
  return cut !== whole && lastComma > 0 ? cut.slice(0, lastComma) : cut
}

export function buildStdinJson(context: ActionContext): string {
  const { mailPid, subject, from, to, cc, mailboxPath, mailAccountId, flags, size } = context
  // A key with `undefined` is dropped from the text, so an attachment without a type has no
  // `mimeType`, while a missing date is written as null.
  return JSON.stringify({
    mailPid,
    subject,
    from,
    to,
    cc,
    date: isoDateOf(context) || null,
    preview: cutAt(context.preview, JSON_PREVIEW_LIMIT),
    mailboxPath,
    mailAccountId,
    tags: context.tags.map(({ id, name }) => ({ id, name })),
    attachments: context.attachments.map(file => ({
      filename: file.filename,
      mimeType: file.mimeType ?? undefined,
      size: file.size,
    })),
    flags,
    size,
  })
}
