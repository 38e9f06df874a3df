import { accountDisplayName } from '#main/foundation/addresses/accountLabels.ts'
import { useMailAccounts } from '#pages/composables/useMailAccounts.ts'

/** As the sidebar names it: Local Folders have a name in each language. */
export function accountName({ mail_account_id, name }: { mail_account_id: number; name: string }): string {
  const account = useMailAccounts().accounts.value.find(({ id }) => id === mail_account_id)
  return account ? accountDisplayName(account) : name
}
