import { FLAG_COLOR_META, FLAG_COLORS } from '#main/foundation/flags/flagColors.ts'
import { MailTag } from '#main/foundation/records/MailTag.ts'
import { listSettings } from '#main/search/settings.ts'
import { tagSettings } from '#main/tags/settings.ts'
import { useConfirm } from '#pages/composables/useConfirm.ts'
import { useQuery } from '#pages/composables/useQuery.ts'
import { useSetting } from '#pages/composables/useSetting.ts'
import { t } from '#pages/i18n.ts'

/** Whether a tag goes to all mails of a conversation, also to those in other folders. */
export function tagsWholeConversations(): boolean {
  const grouping = useSetting(listSettings.groupingMode).value
  return grouping === 'thread' || grouping === 'hybrid'
}

export const useTags = () =>
  useQuery(() => window.mailtagAPI.getAllMailTags(), { initial: [], staleOn: ['mail-tags-updated'] })

/** As `ColorChoice` takes them. */
export const tagColors = () =>
  FLAG_COLORS.map(name => ({
    value: FLAG_COLOR_META[name].hex.toLowerCase(),
    label: t(FLAG_COLOR_META[name].labelKey),
  }))

/** New tags take turns through the colors. */
export const nextTagColor = (tagCount: number): string => tagColors()[tagCount % FLAG_COLORS.length]!.value

/** Asks first. Tags that another program made can be hidden in place of being deleted; the main process tells how it went. */
export async function removeTags(tags: readonly MailTag[]): Promise<void> {
  const ids = tags.map(({ id }) => id)
  const canHide = tags.some(MailTag.isFromServer)
  const choice =
    canHide || useSetting(tagSettings.confirmDelete).value
      ? await useConfirm().ask({
          title:
            tags.length === 1
              ? t('mailActions.tags.serverTagRemoval.titleOne', { name: tags[0]!.name })
              : t('tags.deleteMany', { count: tags.length }),
          message: t(canHide ? 'mailActions.tags.serverTagRemoval.message' : 'tags.deleteMessage'),
          confirmLabel: t(canHide ? 'mailActions.tags.serverTagRemoval.deleteEverywhere' : 'common.delete'),
          secondaryLabel: canHide ? t('mailActions.tags.serverTagRemoval.hide') : '',
          variant: 'danger',
        })
      : 'confirm'
  if (choice === 'secondary') await window.mailtagAPI.hideTags(ids)
  else if (choice === 'confirm')
    await (ids.length === 1 ? window.mailtagAPI.deleteTag(ids[0]!) : window.mailtagAPI.deleteTags(ids))
}
