/*
 * Turns the mail accounts and their aliases into senders that a mail can be written from. A
 * selection string stands for one account or alias, and is resolved against the current lists at
 * each call, so callers must expect null. The list of offers and the reply's sender both hand out
 * such strings.
 */
import {
  type AnsweredMail,
  determineReplyIdentity,
  fromSelectionValueForAccount,
  fromSelectionValueForAlias,
  resolveFromSelection,
  type SenderIdentity,
} from '#main/foundation/addresses/senderIdentity.ts'
import { useMailAccounts } from '#pages/composables/useMailAccounts.ts'

export const { aliases, loadAccounts: loadSenders } = useMailAccounts()
export const sendingAccounts = useMailAccounts().serverAccounts

export const identityOf = (selection: string | null | undefined): SenderIdentity | null =>
  resolveFromSelection(selection, sendingAccounts.value, aliases.value)

/** An account that the user has hidden is offered only while it is chosen. */
const offeredAccounts = (chosenId?: number) =>
  sendingAccounts.value.filter(({ id, hide_from_compose }) => !hide_from_compose || id === chosenId)

/** Each account followed by its aliases. */
export function offeredSenders(chosen = ''): (SenderIdentity & { selection: string })[] {
  // While the choice resolves to mailAccountId 2, a hidden account 2 is offered with all its
  // aliases. The `!` below relies on selections built from the same lists that identityOf reads.
  return offeredAccounts(identityOf(chosen)?.mailAccountId)
    .flatMap(({ id }) => [
      fromSelectionValueForAccount(id),
      ...aliases.value
        .filter(alias => alias.mail_account_id === id)
        .map(alias => fromSelectionValueForAlias(alias.id)),
    ])
    .map(selection => ({ ...identityOf(selection)!, selection }))
}

export const senderOfReply = (mail: AnsweredMail): string | undefined =>
  determineReplyIdentity(mail, sendingAccounts.value, aliases.value)?.selection

/**
 * For display: the mail itself goes out with the identity's fromHeader.
 */
export const senderLabel = ({ fromName, fromAddress }: SenderIdentity): string =>
  fromName ? `${fromName} <${fromAddress}>` : fromAddress
