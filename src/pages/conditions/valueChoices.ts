/*
 * Supplies the entries of inputs whose value is picked from a list. Setting up starts loading the
 * accounts if they are not there yet; the returned function then looks up the choices by component
 * at each call. Because it reads reactive accounts, folders and tags, a template that calls it is
 * rendered again once they arrive.
 */
import { computed } from 'vue'
import { accountDisplayName } from '#main/foundation/addresses/accountLabels.ts'
import { FLAG_COLORS } from '#main/foundation/flags/flagColors.ts'
import type { ValueDefinition } from '#main/search/shared/catalogue.ts'
import { useMailAccounts } from '#pages/composables/useMailAccounts.ts'
import { folderPathLabel, folderTree, holdsMail } from '#pages/folders/folderTree.ts'
import { t } from '#pages/i18n.ts'
import { useTags } from '#pages/tags/tagActions.ts'
import { labelText } from './conditionDrafts.ts'

export interface Choice {
  value: string | number
  label: string
}

/** Gives the choices of an input, or nothing for one that is typed into. */
export function useValueChoices(): (definition: ValueDefinition) => Choice[] | undefined {
  const { accounts, isLoaded, loadAccounts } = useMailAccounts()
  if (!isLoaded.value) void loadAccounts()
  const { data: tags } = useTags()
  const folders = computed(() =>
    accounts.value.flatMap(account => {
      // Folders of two accounts can have the same path, so from two accounts on the label starts
      // with the account, as in "Work: Inbox".
      const prefix = accounts.value.length > 1 ? `${accountDisplayName(account)}: ` : ''
      return folderTree(account)
        .filter(({ folder }) => holdsMail(folder))
        .map(({ folder }) => ({ value: folder.id, label: prefix + folderPathLabel(folder) }))
    }),
  )

  return ({ component, componentProps }) => {
    // An input for one value and its variant for several share their choices: mailbox-multi is
    // looked up as mailbox.
    switch (component.replace('-multi', '')) {
      case 'mailbox':
        return folders.value
      case 'account':
        return accounts.value.map(account => ({ value: account.id, label: accountDisplayName(account) }))
      case 'tag':
        return tags.value.map(({ id, name }) => ({ value: id, label: name }))
      case 'color':
        return FLAG_COLORS.map(value => ({ value, label: t(`automationDefinitions.options.${value}`) }))
      default:
        return componentProps?.options?.map(({ value, label }) => ({ value, label: labelText(label) }))
    }
  }
}
