/*
 * Handles dragging in the sidebar: mails onto folders or views, and rows to another place in their
 * list. startDrag records what is dragged in one variable of the module, since the page's own
 * handlers can read it there at any moment of the drag. While the pointer is over a row, dropOn
 * works out from that record what a drop would do, and the same answer decides whether the row
 * accepts, how it looks and what runs. The record is cleared on drop and again on dragend, which
 * also comes when a drag is called off.
 */
import { ref, shallowRef } from 'vue'
import type { FolderRecord } from '#main/accounts/channels.ts'
import { attempt } from '#pages/composables/attempt.ts'
import { holdsMail } from '#pages/folders/folderTree.ts'
import { t } from '#pages/i18n.ts'
import { file, moveTargetTo } from '#pages/mailCommands/filing.ts'
import { canMoveTo } from '#pages/mailCommands/moveMails.ts'
import { allLieIn, type CommandTarget } from '#pages/mailCommands/target.ts'
import { addUndoStep } from '#pages/mailCommands/undoSteps.ts'
import { shiftFolder, topLevelPlace } from './folderCommands.ts'
import type { SidebarEntry } from './sections.ts'

/** Mails, or a row of the sidebar. */
type Dragged = {
  /**
   * Set when mails are dragged; dropOn tests for them before it looks at a moved row.
   */
  mails?: CommandTarget
  folder?: FolderRecord
  order?: SidebarEntry['order']
  name?: string
}

/** A hand that slips so far while it clicks has dragged nothing, though the browser then sends no click. */
const SLIP_PX = 8

/** It stays in the page: nothing of a mail is handed to whatever program the pointer passes. */
const dragged = shallowRef<Dragged | null>(null)

export function startDrag(event: DragEvent, what: Dragged): void {
  dragged.value = what
  event.dataTransfer!.effectAllowed = 'move'
  event.dataTransfer!.setData('application/x-pendravell', '')
  const { target, clientX, clientY } = event
  // Remembered at the start, because by the end of the drag the pointer may be over another
  // element.
  const pressed = document.elementFromPoint(clientX, clientY)
  const ended = (end: DragEvent) => {
    dragged.value = null
    // A slip of 3 px across and 4 px down is 5 px, below 8, and becomes a click on the element
    // first pressed. The drag event doubles as the click's options, so held modifier keys and the
    // position carry over.
    if (Math.hypot(end.clientX - clientX, end.clientY - clientY) < SLIP_PX)
      pressed?.dispatchEvent(new MouseEvent('click', end))
  }
  target!.addEventListener('dragend', ended as (event: Event) => void, { once: true })
}

/** What a drop on the row would do, and how the row shows that. */
function dropOn({ folder, view, order }: SidebarEntry): { look: string; run(): unknown } | null {
  const { mails, folder: moved, order: shifted, name } = dragged.value ?? {}
  // With mails over a folder row the answer is final either way: a folder that cannot take them
  // does not fall through to the role check below.
  if (mails && folder) {
    const run = () => moveTargetTo(mails, folder)
    return holdsMail(folder) && canMoveTo(mails, folder) ? { look: 'takes-mail', run } : null
  }
  const role = view?.role
  // Reached with mails just for rows that have no folder, such as a combined view. Mails that
  // already all lie in that role have nowhere to go.
  if (mails && (role === 'archive' || role === 'junk' || role === 'trash') && !allLieIn(role, mails))
    return { look: 'takes-mail', run: () => file(mails, role) }

  // Both rows must belong to the same list. Dragging place 3 onto place 1 calls shift with 1 - 3 =
  // -2.
  if (shifted && shifted.list === order?.list) return shift(name, order.place - shifted.place, shifted.shift)
  // Folders change places within the top level of one account. A target in another account, or a
  // subfolder with place -1, takes nothing.
  if (!moved || folder?.mail_account_id !== moved.mail_account_id || topLevelPlace(folder) < 0) return null
  return shift(name, topLevelPlace(folder) - topLevelPlace(moved), by => shiftFolder(moved, by))
}

function shift(name = '', by: number, run: (by: number) => unknown): ReturnType<typeof dropOn> {
  // A row dropped onto itself does nothing and shows nothing.
  if (by === 0) return null
  return {
    look: by > 0 ? 'takes-folder below' : 'takes-folder',
    // The undo step is added after the move has succeeded, so a failed move leaves none behind.
    // Undoing runs the same move with the sign turned: +2 is taken back by -2.
    async run() {
      await run(by)
      // Few drag a folder on purpose.
      addUndoStep(t('sidebar.newPlace', { name }), async () => run(-by))
    },
  }
}

/** For one row. */
export function useDrops() {
  const isHovered = ref(false)

  function dragAttributes(entry: SidebarEntry) {
    const { folder, order, depth } = entry
    const accept = (event: DragEvent) => {
      // Without preventDefault on dragenter and dragover the browser refuses the drop, so
      // returning early is how a row declines.
      if (!dropOn(entry)) return
      event.preventDefault()
      isHovered.value = true
    }
    return {
      class: isHovered.value ? dropOn(entry)?.look : undefined,
      draggable: order !== undefined || (folder !== undefined && depth === 0),
      onDragstart: (event: DragEvent) => startDrag(event, { folder, order, name: entry.label() }),
      onDragenter: accept,
      onDragover: accept,
      onDragleave() {
        // Moving onto a child element of the row fires this as well; the next dragover, which the
        // browser keeps sending, sets the mark again.
        isHovered.value = false
      },
      onDrop(event: DragEvent) {
        // Has to be worked out before the record is cleared, since dropOn reads it. The returned
        // run keeps hold of the values it needs.
        const drop = dropOn(entry)
        event.preventDefault()
        dragged.value = null
        isHovered.value = false
        if (drop) void attempt(drop.run)
      },
    }
  }
  return { dragAttributes }
}
