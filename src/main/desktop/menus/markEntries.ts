/*
 * Builds the menu entries for flag, read state, snooze, tags, note and pin. Each builder takes the
 * same context and gives null when its feature is off or does not fit the selection. State is read
 * while the menu is built, for labels and check marks; changes wait for the click, which calls a
 * function for the selection or sends the page a message. Many clicks are wrapped by `marking` or
 * `asking` from the context.
 */
import { actionSettings } from '#main/actions/settings.ts'
import { guarded } from '#main/foundation/failures.ts'
import { FLAG_COLOR_META, getEnabledFlagColors } from '#main/foundation/flags/flagColors.ts'
import { readSetting } from '#main/foundation/settings.ts'
import { formatLocale, t } from '#main/i18n/mainI18n.ts'
import { sendTo } from '#main/runtime/windowEvents.ts'
import { listSettings } from '#main/search/settings.ts'
import { readTagsOfConversations } from '#main/tags/conversationTags.ts'
import { getAllTags } from '#main/tags/MailTagDAO.ts'
import { tagSettings } from '#main/tags/settings.ts'
import { tagStatesByRows } from '#main/tags/shared/tagSelectionState.ts'
import { getNoteForPid } from '#main/triage/NoteDAO.ts'
import { isPinned } from '#main/triage/PinDAO.ts'
import { triageSettings } from '#main/triage/settings.ts'
import { formatSnoozePreview, offeredSnoozePresets } from '#main/triage/shared/snoozePresets.ts'
import type { MenuItem } from '#platform/types.ts'
import { isMovable, pidsOf } from '../selection/selectionItems.ts'
import {
  applyFlagColorForSelection,
  applySeenState,
  applyTagToSelection,
  deleteNoteForMail,
  pinSelection,
} from '../selection/selectionMarks.ts'
import { removeSnoozeForSelection } from '../selection/selectionSnooze.ts'
import { type MenuItems, SEPARATOR } from './contextMenu.ts'
import { getMenuIcon } from './menuIcons.ts'
import { entry, type MessageMenuContext } from './messageMenuContext.ts'

/** The entries that mark mail. One whose state cannot be read is left out, and the menu opens all the same. */
export function markEntries(context: MessageMenuContext): MenuItems {
  // The order of the array is the order in the menu. A builder that throws yields undefined here,
  // which `popUp` filters out like null.
  return [flagEntry, readEntry, snoozeEntry, tagsEntry, noteEntry, pinEntry].map(build =>
    guarded('[menu] an entry could not be built:', () => build(context)),
  )
}

function flagEntry({ page, selection, marking }: MessageMenuContext): MenuItem | null {
  if (!selection.some(item => item.mailboxPath)) return null
  const colors = getEnabledFlagColors(readSetting(actionSettings.disabledFlagColors))
  // Mails without a color add nothing to the set: red, red and none still check red, while red and
  // blue check no color. A color that is disabled in the settings is not found among `colors`, so
  // it is not checked either.
  const carried = new Set(selection.flatMap(item => item.flagColor ?? []))
  const current = carried.size === 1 ? colors.find(color => carried.has(color)) : undefined
  const choices = colors.map(
    (color): MenuItem => ({
      type: 'radio',
      label: t(FLAG_COLOR_META[color].labelKey),
      icon: getMenuIcon('flag', FLAG_COLOR_META[color].hex),
      checked: color === current,
      click: marking('flag', color, 'flag', () => applyFlagColorForSelection(color, selection, page)),
    }),
  )
  // Null stands for no color. The item is offered even when no selected mail has a flag.
  const remove = entry(
    'removeFlag',
    'x',
    marking('flag', null, 'removeFlag', () => applyFlagColorForSelection(null, selection, page)),
  )
  // The icon is set after the spread, so it replaces that of `entry` and shows the shared color,
  // if there is one.
  return {
    ...entry('flag', null, [...choices, SEPARATOR, remove]),
    icon: getMenuIcon('flag', current && FLAG_COLOR_META[current].hex),
  }
}

function readEntry({ request, selection, marking }: MessageMenuContext): MenuItem | null {
  // The request decides, not the selection. If it asks for both, marking as read wins; if for
  // neither, there is no entry.
  if (request.showMarkAsRead)
    return entry(
      'markAsRead',
      'mark-read',
      marking('seen', true, 'markAsRead', () => applySeenState('seen', selection)),
    )
  return request.showMarkAsUnread
    ? entry(
        'markAsUnread',
        'mark-unread',
        marking('seen', false, 'markAsUnread', () => applySeenState('unseen', selection)),
      )
    : null
}

function snoozeEntry({ page, selection, moveSet, asking }: MessageMenuContext): MenuItem | null {
  const eligible = selection.filter(isMovable)
  if (!readSetting(triageSettings.snoozeEnabled) || eligible.length === 0) return null
  const snoozed = eligible.filter(item => item.pendingSnoozeId !== null)
  const remove = entry('removeSnooze', null, () => removeSnoozeForSelection(selection, page))
  // Of three movable mails, three snoozed leave just the removal, without a submenu. With one
  // snoozed, the submenu shows the removal below the presets; with none, it is hidden there.
  if (snoozed.length === eligible.length) return remove

  // The time in the label is worked out as the menu is built, while the page is sent the name of
  // the preset and not that time.
  const presets = offeredSnoozePresets().map(({ preset, label, at }) => ({
    label: `${t(label)} (${formatSnoozePreview(at, formatLocale())})`,
    click: asking(() => sendTo(page, 'message-context-snooze', { preset })),
  }))
  const custom = entry(
    'snoozeCustom',
    null,
    asking(() => sendTo(page, 'message-context-open-snooze-custom', moveSet)),
  )
  return entry('snooze', 'snooze', [
    ...presets,
    SEPARATOR,
    custom,
    SEPARATOR,
    { ...remove, visible: snoozed.length > 0 },
  ])
}

function tagsEntry({ page, request, selection, assignedTags, asking }: MessageMenuContext): MenuItem | null {
  // Without the tags that were read beforehand, the entry is left out; unchecked boxes would claim
  // that the mails have none.
  if (!readSetting(tagSettings.enabled) || !assignedTags) return null
  // A mail without tags may be missing from the map, hence the empty list.
  const states = tagStatesByRows(pidsOf(selection), pid => assignedTags.get(pid) ?? [], request.unitPids)
  const tags = getAllTags().map(({ id, name, color_hex }): MenuItem => {
    // Any state other than 'on' shows as unchecked, and the click below then adds the tag; it
    // removes the tag just when the box was checked.
    const checked = states.get(id) === 'on'
    return {
      type: 'checkbox',
      label: name,
      icon: getMenuIcon('tag', color_hex ? `#${color_hex}` : undefined),
      checked,
      click: asking(async () => {
        // Must be read before the tag is applied, since it records the old state for an undo. If
        // reading fails, the empty list goes to the page and the tag is applied all the same.
        const read = () => readTagsOfConversations(pidsOf(selection))
        const before = await guarded('[menu] a tag will have no undo:', read, [])
        sendTo(page, 'message-context-tag', { tagId: id, before })
        await applyTagToSelection(id, !checked, selection, request.conversationPids ?? [])
      }),
    }
  })
  return entry('tags', 'tag', [
    ...tags,
    SEPARATOR,
    entry('manageTags', null, () => sendTo(page, 'message-context-open-tags-management')),
  ])
}

function noteEntry({ page, selection, target }: MessageMenuContext): MenuItem | null {
  // The target goes before the selection. With several mails selected and no target, there is no
  // single mail for a note, and the entry is left out.
  const pid = (target ?? (selection.length === 1 ? selection[0] : undefined))?.pid
  if (!readSetting(triageSettings.notesEnabled) || pid === undefined) return null
  const edit = () => sendTo(page, 'message-context-open-note-modal', { pid })
  // A note of nothing but spaces counts as none, so the menu offers to add one.
  return getNoteForPid(pid)?.note?.trim()
    ? entry('note', 'note', [
        entry('editNote', null, edit),
        entry('deleteNote', null, () => deleteNoteForMail(pid, page)),
      ])
    : entry('addNote', 'note', edit)
}

function pinEntry({ page, selection, representatives, marking }: MessageMenuContext): MenuItem | null {
  if (!readSetting(listSettings.pinToTopEnabled)) return null
  // With two of three pinned, the entry says 'pinToTop' and pins the whole selection; it turns
  // into 'unpin' once all are pinned. The state comes from the representatives, while the click
  // acts on the selection.
  const areAllPinned = pidsOf(representatives).every(isPinned)
  const label = areAllPinned ? 'unpin' : 'pinToTop'
  return entry(
    label,
    'pin',
    marking('pin', !areAllPinned, label, () => pinSelection(selection, !areAllPinned, page)),
  )
}
