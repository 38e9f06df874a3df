import { createComposeMailWindow } from '#main/compose/composeWindows/createComposeMailWindow.ts'
import { isLeaving } from '#main/runtime/exitState.ts'
import { mainWindowShown } from '#main/runtime/mainWindowState.ts'
import { handleMailtoUrl } from './MailtoLink.ts'
import { createMailtoInbox } from './MailtoLinkInbox.ts'

export const mailtoInbox = createMailtoInbox({
  open: url => handleMailtoUrl(url, createComposeMailWindow),
  isLeaving,
})

/** They wait for the main window, which would otherwise come up over the compose windows. */
export function releaseMailtoLinks(): void {
  void mainWindowShown().then(mailtoInbox.release)
}
