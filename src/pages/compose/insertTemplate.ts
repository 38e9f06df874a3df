import { parseTemplateVariables } from '#main/compose/shared/templateVariableSyntax.ts'
import type { AddressEntry } from '#main/foundation/addresses/addressHeaders.ts'
import { comparableAddress } from '#main/foundation/addresses/comparableAddress.ts'
import { showDialog } from '#pages/composables/useDialog.ts'
import { useMailAccounts } from '#pages/composables/useMailAccounts.ts'
import { formatLocale } from '#pages/formats.ts'
import { editor, mail, recipients } from './composition.ts'
import { chooseSender, senderSettled } from './opening.ts'
import { identityOf } from './senders.ts'
import TemplateValuesDialog from './TemplateValuesDialog.vue'
import { fillTemplate, knownValues, withWholePlaceholders } from './templateValues.ts'

const SENDER_VARIABLES = ['my_name', 'my_email']

/** Undefined for several at once. Whoever writes to the members of a club is often the only one in "To". */
function greeted(): AddressEntry | undefined {
  const { ownAddresses } = useMailAccounts()
  const isOther = ({ address }: AddressEntry) => !ownAddresses.value.has(comparableAddress(address))
  const inTo = mail.to.filter(isOther)
  const others = inTo.length > 0 ? inTo : recipients.value.filter(isOther)
  return others.length > 1 ? undefined : (others[0] ?? mail.to[0])
}

/** Puts a template at the caret, after asking for the values that are not known. */
export async function insertTemplate({
  name,
  content_html,
}: {
  name: string
  content_html: string
}): Promise<void> {
  const html = withWholePlaceholders(content_html)
  const variables = parseTemplateVariables(html)
  const namesSender = variables.some(key => SENDER_VARIABLES.includes(key))
  if (namesSender) await senderSettled()
  const { fromName = '', fromAddress = '' } = identityOf(mail.from) ?? {}
  const known = knownValues({
    recipient: greeted(),
    sender: { name: fromName, address: fromAddress },
    subject: mail.subject,
    locale: formatLocale(),
  })
  const missing = variables.filter(key => !known.get(key))
  const asked =
    missing.length > 0
      ? await showDialog<[string, string][]>(TemplateValuesDialog, { title: name, keys: missing })
      : []
  // The dialog is still in front of the editor.
  await new Promise(requestAnimationFrame)
  if (!asked) return
  // The text would go on naming the one before.
  if (namesSender) chooseSender(mail.from)
  editor.value?.insert(fillTemplate(html, new Map([...known, ...asked])))
}
