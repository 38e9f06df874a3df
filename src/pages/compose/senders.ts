import { computed } from 'vue'
import {
  fromSelectionValueForAccount,
  fromSelectionValueForAlias,
  resolveFromSelection,
  type SenderIdentity,
} from '#main/foundation/addresses/senderIdentity.ts'
import { useMailAccounts } from '#pages/composables/useMailAccounts.ts'

export const { aliases, loadAccounts: loadSenders } = useMailAccounts()
export const sendingAccounts = computed(() =>
  useMailAccounts().accounts.value.filter(({ account_type }) => account_type !== 'local'),
)

export const identityOf = (selection: string | null | undefined): SenderIdentity | null =>
  resolveFromSelection(selection, sendingAccounts.value, aliases.value)

/** Each account followed by its aliases. An account that the user has hidden is listed only while it is chosen. */
export function offeredSenders(chosen = ''): (SenderIdentity & { selection: string })[] {
  const chosenAccountId = identityOf(chosen)?.mailAccountId
  return sendingAccounts.value
    .filter(({ id, hide_from_compose }) => !hide_from_compose || id === chosenAccountId)
    .flatMap(({ id }) => [
      fromSelectionValueForAccount(id),
      ...aliases.value
        .filter(alias => alias.mail_account_id === id)
        .map(alias => fromSelectionValueForAlias(alias.id)),
    ])
    .map(selection => ({ ...identityOf(selection)!, selection }))
}

export const senderLabel = ({ fromName, fromAddress }: SenderIdentity): string =>
  fromName ? `${fromName} <${fromAddress}>` : fromAddress
