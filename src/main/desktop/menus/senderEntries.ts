/*
 * Gives the message menu its entries about senders: block or unblock them, create a rule, or group
 * the list by sender. The selected mails are reduced to distinct addresses, whose present state
 * decides which way the entries work. Blocking goes sender by sender, collects the states before
 * and after, and passes them on together at the end. Grouping concerns the first sender only.
 */
import { isEmailBlocked, ownAddressMatchedBy } from '#main/contacts/blockedCache.ts'
import { propagateIfBlockChanged, writeBlock } from '#main/contacts/blocking.ts'
import { createContact, getContactByEmail, setContactPreference } from '#main/contacts/store/ContactDAO.ts'
import { guarded } from '#main/foundation/failures.ts'
import { readSetting } from '#main/foundation/settings.ts'
import { isMailingList } from '#main/localCopy/mails/sharedSender.ts'
import { broadcast, sendTo } from '#main/runtime/windowEvents.ts'
import { listSettings } from '#main/search/settings.ts'
import type { Page } from '#platform/types.ts'
import { sendToast } from '../selection/selectionItems.ts'
import type { MenuItems } from './contextMenu.ts'
import { createRuleForSelection } from './createRuleEntries.ts'
import { entry, type MessageMenuContext } from './messageMenuContext.ts'

/**
 * The email is trimmed, in lower case and not empty; the name falls back to the address as it was
 * written.
 */
interface Sender {
  email: string
  name: string
}

export function senderEntries(context: MessageMenuContext): MenuItems {
  // Where blocking is not allowed the list stays empty, which leads to the greyed entry below.
  const senders = context.request.canBlock ? sendersOf(context) : []
  const [first] = senders
  if (!first)
    return [
      { ...entry('blockContact', 'block-contact', () => {}), enabled: false },
      createRuleForSelection(context),
    ]
  // One sender who is not blocked yet makes the entry block: with A blocked and B not, choosing it
  // writes B only. It unblocks only when all are blocked.
  const blocks = !senders.every(({ email }) => isEmailBlocked(email))
  // A sender without a contact counts as not grouped, so the entry offers grouping.
  const groups = !getContactByEmail(first.email)?.preferences.groupBySender
  return [
    entry(blocks ? 'blockContact' : 'unblockContact', 'block-contact', () =>
      setSendersBlocked(senders, blocks, context.page),
    ),
    createRuleForSelection(context),
    readSetting(listSettings.groupingMode) === 'hybrid' &&
      entry(groups ? 'groupBySender' : 'ungroupBySender', null, () =>
        guarded('Grouping by sender failed:', () => setGrouped(first, groups)),
      ),
  ]
}

/** Each once, under the name of their first mail. */
function sendersOf({ representatives }: MessageMenuContext): Sender[] {
  const senders = new Map<string, Sender>()
  for (const { from } of representatives) {
    const address = from[0]?.address.trim() ?? ''
    const email = address.toLowerCase()
    if (email && !senders.has(email)) senders.set(email, { email, name: from[0]?.name.trim() || address })
  }
  return [...senders.values()]
}

/** All in one announcement, which becomes one step of the undo: it is not to free whoever was blocked before. */
async function setSendersBlocked(chosen: Sender[], blocked: boolean, page: Page): Promise<void> {
  const failure = blocked ? 'mainProcess.toast.contactBlockFailed' : 'mainProcess.toast.contactUnblockFailed'
  // When blocking, those already blocked drop out here; when unblocking, all stay.
  const senders = chosen.filter(({ email }) => !blocked || !isEmailBlocked(email))
  const done: string[] = []
  const changes: ReturnType<typeof writeBlock>[] = []
  for (const { email, name } of senders) {
    // The user's own address is refused with a message, and the loop goes on with the others.
    if (blocked && ownAddressMatchedBy({ pattern: email })) {
      sendToast(page, 'error', 'mainProcess.toast.contactsTitle', 'blockedSenders.ownAddress', {
        address: email,
      })
      continue
    }
    // Both signs are needed, " via " in the name and an address known as a mailing list; with only
    // one of them the block goes ahead.
    if (blocked && / via /.test(name) && isMailingList(email)) {
      sendToast(page, 'error', 'mainProcess.toast.contactsTitle', 'blockedSenders.mailingList', {
        address: email,
      })
      continue
    }
    const change = guarded('Changing a block failed:', () => writeBlock(email, blocked, name))
    // A change without a contact is still passed on, though the user is told that it failed.
    if (change) changes.push(change)
    if (change?.contact) done.push(email)
    else sendToast(page, 'error', 'mainProcess.toast.contactsTitle', failure, { email })
  }
  // Runs once, after the loop; refused senders and failed writes have added nothing to it.
  await propagateIfBlockChanged(
    changes.flatMap(({ before }) => before),
    changes.flatMap(({ after }) => after),
  )
  // Of a block the main window tells by itself, and offers to take it back.
  if (!blocked) {
    sendTo(page, 'message-context-no-way-back')
    tellOfUnblock(done, page)
  }
  // Names the refused and failed senders as well, not only those in done.
  broadcast('contact:list-refresh', { emails: senders.map(({ email }) => email) })
}

/** A rule may cover an address that its contact no longer blocks. */
function tellOfUnblock(unblocked: string[], page: Page): void {
  // Asked after the writes, so an address still blocked here is covered by something else. With
  // one free and one covered address, two messages appear.
  const covered = unblocked.filter(isEmailBlocked)
  const free = unblocked.filter(email => !covered.includes(email))
  for (const [type, text, emails] of [
    ['success', 'mainProcess.toast.contactsUnblocked', free],
    ['warning', 'mainProcess.toast.contactsStillBlocked', covered],
  ] as const)
    if (emails.length > 0)
      sendToast(page, type, 'mainProcess.toast.contactsTitle', text, { emails: emails.join(', ') })
}

/** The choice is kept on the sender's contact, so a sender without one gets one. */
function setGrouped(sender: Sender, isGrouped: boolean): void {
  // A deleted contact would bring its block back.
  if (!getContactByEmail(sender.email)) createContact({ ...sender, is_blocked: false })
  // The preference belongs to the contact, so this has to come after its creation.
  setContactPreference(sender.email, 'groupBySender', isGrouped)
  broadcast('contact-group-by-sender-changed')
}
