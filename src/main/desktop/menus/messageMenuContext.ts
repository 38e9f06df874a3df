import { guarded } from '#main/foundation/failures.ts'
import { type KeyEnding, t } from '#main/i18n/mainI18n.ts'
import { sendTo } from '#main/runtime/windowEvents.ts'
import type { MenuItem, Page } from '#platform/types.ts'
import type { MailMark, MarkState, MessageMenuRequest, SelectionItem } from '../channels.ts'
import { requestGroupExpansionConfirm } from '../selection/groupExpansionConfirm.ts'
import { pidsOf, readSelection } from '../selection/selectionItems.ts'
import { readAssignedTags } from './assignedTags.ts'
import { getMenuIcon, type MenuIconName } from './menuIcons.ts'

/** What one message menu is about. Its items act on this, whatever the page shows by then. */
export interface MessageMenuContext {
  page: Page
  request: MessageMenuRequest
  selection: SelectionItem[]
  moveSet: SelectionItem[]
  /** The mails whose senders count. */
  representatives: SelectionItem[]
  /** Set when the menu is for exactly one row. */
  target: SelectionItem | undefined
  /** By mail; null when they can't be read. */
  assignedTags: ReadonlyMap<number, number[]> | null
  /** Wraps an action that would also take mails which the list has not loaded: the user is asked first. */
  asking(action: () => unknown): () => Promise<void>
  /** The same for one that marks the mails, which the page can take back. */
  marking(
    mark: MailMark,
    to: MarkState,
    label: KeyEnding<'messageContextMenu.'>,
    action: () => unknown,
  ): () => Promise<void>
}

export async function readMessageMenuRequest(
  page: Page,
  request: MessageMenuRequest,
): Promise<MessageMenuContext> {
  const selection = readSelection(request.selectionDetails)
  const assignedTags = await guarded(
    '[menu] the tags could not be read:',
    () => readAssignedTags(pidsOf(selection)),
    null,
  )
  const those = (pids: number[] = []) => {
    const wanted = new Set(pids)
    const items = selection.filter(({ pid }) => wanted.has(pid))
    return items.length > 0 ? items : selection
  }
  const representatives = those(request.selectedPids)
  const count = Math.floor(Number(request.senderExpansion?.count)) || 0
  const asking = (action: () => unknown) => async () => {
    if (count <= 0 || (await requestGroupExpansionConfirm({ ...request.senderExpansion, count }, page)))
      await action()
  }
  return {
    page,
    request,
    selection,
    moveSet: those(request.movePids),
    representatives,
    target:
      (request.rowCount ?? selection.length) === 1 && representatives.length === 1
        ? representatives[0]
        : undefined,
    assignedTags,
    asking,
    marking: (mark, to, label, action) =>
      asking(() => {
        sendTo(page, 'message-context-marks', { mark, to, label: labelOf(label) })
        return action()
      }),
  }
}

function labelOf(label: KeyEnding<'messageContextMenu.'>): string {
  const key: string = `messageContextMenu.${label}`
  return t(key)
}

/** An item of the message menu; a list makes it a submenu. */
export function entry(
  label: KeyEnding<'messageContextMenu.'>,
  icon: MenuIconName | null,
  does: (() => unknown) | MenuItem[],
): MenuItem {
  return {
    label: labelOf(label),
    icon: icon ? getMenuIcon(icon) : undefined,
    ...(Array.isArray(does) ? { submenu: does } : { click: does }),
  }
}
