import { createComposeMailWindow } from '#main/compose/composeWindows/createComposeMailWindow.ts'
import { isLeaving } from '#main/runtime/exitState.ts'
import { getMainWindow } from '#main/runtime/MainProcessHelper.ts'
import { mainWindowReveal } from '#main/runtime/mainWindowState.ts'
import { handleMailtoUrl } from './MailtoLink.ts'
import { createMailtoInbox } from './MailtoLinkInbox.ts'

export const mailtoInbox = createMailtoInbox({
  open: url => handleMailtoUrl(url, createComposeMailWindow),
  isLeaving,
})

/** Once the main window has shown or closed: it would otherwise come up over the compose windows. */
export function releaseMailtoLinks(): void {
  const window = getMainWindow()
  if (!window || mainWindowReveal.revealed) return mailtoInbox.release()
  window.once('show', mailtoInbox.release)
  window.once('closed', mailtoInbox.release)
}
