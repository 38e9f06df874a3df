import type { MailAddress } from '../channels.ts'
import { type ActionContext, isoDateOf } from '../provider.ts'

const NUMERIC_VARIABLES = ['account_id']

export function renderTemplate(template: string, context: ActionContext, ruleName: string): string {
  const [sender] = context.from
  return renderJsonTemplate(template, {
    subject: context.subject,
    from: addressList(context.from),
    from_name: sender?.name || sender?.address || '',
    to: addressList(context.to),
    cc: addressList(context.cc),
    date: isoDateOf(context),
    preview: context.preview,
    tags: context.tags.map(({ name }) => name).join(', '),
    mailbox: context.mailboxPath,
    account_id: String(context.mailAccountId || ''),
    rule_name: ruleName,
  })
}

function addressList(list: readonly MailAddress[]): string {
  return list.map(({ name, address }) => (name ? `${name} <${address ?? ''}>` : (address ?? ''))).join(', ')
}

/**
 * Fills the `{{name}}` placeholders so that no value can change the template's structure: inside
 * a string a value is escaped, outside it becomes one whole JSON value.
 */
function renderJsonTemplate(template: string, values: Record<string, string>): string {
  let isInString = false
  // Besides the placeholders, the pattern takes every escape and quotation mark, to know where it is.
  return template.replace(/(\\?)\{\{(\w+)\}\}|\\[\\"]|"/g, (token, backslash: string, name?: string) => {
    if (token === '"') isInString = !isInString
    if (name === undefined) return token
    const value = (Object.hasOwn(values, name) && values[name]) || ''
    // A lone backslash in front is doubled, or it would swallow the value's first character.
    if (isInString) return backslash + backslash + JSON.stringify(value).slice(1, -1)
    if (!NUMERIC_VARIABLES.includes(name)) return backslash + JSON.stringify(value)
    return backslash + (/^\d+$/.test(value) ? value : 'null')
  })
}
