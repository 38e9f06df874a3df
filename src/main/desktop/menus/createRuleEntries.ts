/*
 * Builds the menu entries that start a new rule from mail. For an address, the choice goes back
 * through the caller's `answers`; for a selection, a click sends the page what it needs to open
 * the rule. In both, `presetsForAddress` decides whether the domain is offered.
 */
import { isDraftsSpecialUse } from '#main/foundation/flags/flagLists.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { getMailForMailPid } from '#main/localCopy/mails/mailsByPid.ts'
import { sendTo } from '#main/runtime/windowEvents.ts'
import { type AddressRole, presetsForAddress, senderDomainOf } from '#main/search/shared/rulePresets.ts'
import type { MenuItem } from '#platform/types.ts'
import type { AddressChoice, CreateRuleRequest } from '../channels.ts'
import { pidsOf } from '../selection/selectionItems.ts'
import { getMenuIcon } from './menuIcons.ts'
import { entry, type MessageMenuContext } from './messageMenuContext.ts'

const PRESET_NAMES = { sender: 'Sender', domain: 'Domain', recipient: 'Recipient' } as const

const namesOf = (address: string) => ({ address, domain: `@${senderDomainOf(address)}` })

export function createRuleForAddress(
  address: string,
  role: AddressRole,
  answers: (choice: AddressChoice) => () => void,
): MenuItem {
  const submenu = presetsForAddress(role, address).map(preset => ({
    label: t(`addressContextMenu.createRuleFrom${PRESET_NAMES[preset]}`, namesOf(address)),
    click: answers(`rule:${preset}`),
  }))
  return { label: t('addressContextMenu.createRule'), icon: getMenuIcon('create-rule'), submenu }
}

/** Only for the mails of one sender in one account, since a rule's conditions must hold together; and never for the user's own. */
export function createRuleForSelection({
  page,
  representatives: items,
}: MessageMenuContext): MenuItem | null {
  const address = onlyOne(items.map(item => item.from[0]?.address.toLowerCase()))
  const mailAccountId = onlyOne(items.map(item => item.mailAccountId))
  const hasOwnMail = items.some(({ mailboxSpecialUse: role }) => role === 'sent' || isDraftsSpecialUse(role))
  if (!address || !mailAccountId || hasOwnMail) return null

  const mailPids = pidsOf(items)
  // May stay undefined, unlike the account: mails from two folders of one account still get the
  // entry.
  const mailboxId = onlyOne(items.map(item => item.mailboxId))
  const item = (preset: CreateRuleRequest['preset'], label: string, visible = true): MenuItem => ({
    label,
    visible,
    click() {
      // Read at the click, not while the menu is built. A mail without a subject sends '', the
      // other presets undefined.
      const subject = preset === 'subject' ? (getMailForMailPid(mailPids[0]!)?.subject ?? '') : undefined
      sendTo(page, 'message-context-open-create-rule', {
        preset,
        address,
        mailAccountId,
        mailPids,
        mailboxId,
        subject,
      })
    },
  })
  // Items that do not fit are hidden, not left out. The subject is offered for one mail alone,
  // because the click reads just the first pid.
  return entry('createRule', 'create-rule', [
    item('sender', t('messageContextMenu.createRuleFromSender', { address })),
    item(
      'domain',
      t('messageContextMenu.createRuleFromDomain', namesOf(address)),
      presetsForAddress('from', address).includes('domain'),
    ),
    item('subject', t('messageContextMenu.createRuleFromSubject'), mailPids.length === 1),
  ])
}

/**
 * The values 7, 7 give 7, while 7, 8 give undefined. So does an empty list, whose set has size 0.
 */
const onlyOne = <T>(values: T[]): T | undefined => (new Set(values).size === 1 ? values[0] : undefined)
