import { openModalChild } from '#main/runtime/modalChildWindow.ts'
import { sendTo } from '#main/runtime/windowEvents.ts'
import { displays, roomIn } from '#platform/displays.ts'
import type { AppWindow } from '#platform/types.ts'

const MAX_WIDTH = 1_100
const MAX_HEIGHT = 800

/** There is never more than one. */
let mailAccountSetupWindow: AppWindow | null = null

/** Opens the account set-up over its parent, whose size it follows. */
export function createMailAccountSetupWindow(parent: AppWindow): void {
  if (mailAccountSetupWindow) {
    mailAccountSetupWindow.focus()
    return
  }
  const stopFollowing = parent.on('resize', followParent)
  mailAccountSetupWindow = openModalChild({
    parent,
    route: 'setup-mailaccount',
    options: { ...sizeWithin(parent), minWidth: 600, minHeight: 400, title: 'Pendravell' },
    label: 'MailAccountSetup',
    onClosed: () => {
      stopFollowing()
      mailAccountSetupWindow = null
      if (!parent.isDestroyed()) sendTo(parent.page, 'refresh-all-mail-data-from-db')
    },
  })

  function followParent(): void {
    const window = mailAccountSetupWindow
    if (!window || window.isDestroyed()) return
    const { width, height } = sizeWithin(parent)
    const bounds = window.getBounds()
    if (bounds.width === width && bounds.height === height) return
    const room = roomIn(displays.matching(bounds).workArea)
    window.setBounds({
      x: Math.round(room.x + (room.width - width) / 2),
      y: Math.round(room.y + (room.height - height) / 2),
      width,
      height,
    })
  }
}

function sizeWithin(parent: AppWindow): { width: number; height: number } {
  const bounds = parent.getBounds()
  const room = roomIn(displays.matching(bounds).workArea)
  return {
    width: Math.min(MAX_WIDTH, bounds.width, room.width),
    height: Math.min(MAX_HEIGHT, bounds.height, room.height),
  }
}
