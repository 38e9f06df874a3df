/*
 * Builds the context menu of the mails selected in a list and shows it on the page that asked. The
 * request is first read into one context, which the group builders share; each returns its
 * entries, or none when they don't apply. Apart from saving a mail as a file, the entries built
 * here do no work themselves but send an event to the page. Once the menu has closed, the page is
 * told which rows it was for.
 */
import { saveMailAsEml } from '#main/backup/mailSource.ts'
import { isDraftsSpecialUse } from '#main/foundation/flags/flagLists.ts'
import { getMailForMailPid } from '#main/localCopy/mails/mailsByPid.ts'
import type { Handlers } from '#main/runtime/requests.ts'
import { sendTo } from '#main/runtime/windowEvents.ts'
import type { Page } from '#platform/types.ts'
import type { DesktopEvents, MessageMenuRequest, SelectionItem } from '../channels.ts'
import { isMovable, pidsOf, sendToast } from '../selection/selectionItems.ts'
import { type MenuItems, popUp, SEPARATOR } from './contextMenu.ts'
import { markEntries } from './markEntries.ts'
import { entry, type MessageMenuContext, readMessageMenuRequest } from './messageMenuContext.ts'
import { senderEntries } from './senderEntries.ts'

export const messageMenuRequests = {
  'show-message-context-menu': async ({ page }, request) => {
    const context = await readMessageMenuRequest(page, JSON.parse(request) as MessageMenuRequest)
    const ofRows = [answerEntries, markEntries, senderEntries, moveEntries, fileEntries]
    // A menu for a whole view has no single row to answer or save, so it gets the reading and
    // moving groups only.
    const groups = context.request.isWholeView ? [readEntries, moveEntries] : ofRows
    // With nothing selected the list is empty, but the closing event below is still sent. A group
    // without entries still adds its separator.
    const items = context.selection.length > 0 ? groups.flatMap(group => [...group(context), SEPARATOR]) : []
    // The handler does not wait for the menu; the event follows whenever it closes.
    void popUp(page, items).then(() => sendTo(page, 'message-context-menu-closed', rowPidsOf(context)))
  },
} satisfies Handlers

/**
 * The rows the page named win, even as an empty list; only a missing list falls back to the whole
 * selection.
 */
const rowPidsOf = ({ request, selection }: MessageMenuContext) => request.selectedPids ?? pidsOf(selection)

/**
 * Looked up when an entry is chosen, and empty if the mail is no longer found.
 */
const subjectOf = (pid: number) => getMailForMailPid(pid)?.subject ?? ''

function answerEntries({ page, target }: MessageMenuContext): MenuItems {
  if (!target) return []
  const { pid, mailAccountId } = target
  // compose('reply') only makes the click handler; nothing is sent until the entry is chosen.
  const compose = (type: 'reply' | 'replyall' | 'forward') => () =>
    sendTo(page, 'message-context-compose', { pid, mailAccountId, type })
  // Redirect needs a uid above zero and a mailbox other than drafts; otherwise false stands in its
  // place.
  return [
    entry('open', 'open', () => sendTo(page, 'message-context-open-thread', { pid })),
    entry('reply', 'reply', compose('reply')),
    entry('replyAll', 'reply-all', compose('replyall')),
    entry('forward', 'forward', compose('forward')),
    target.uid > 0 &&
      !isDraftsSpecialUse(target.mailboxSpecialUse) &&
      entry('redirect', 'redirect', () =>
        sendTo(page, 'message-context-open-redirect', { ...target, subject: subjectOf(pid) }),
      ),
  ]
}

/**
 * Taken in three steps: the context, then the action, then the click. The event carries the
 * representatives, not the set to be moved.
 */
const pageAction =
  ({ page, representatives }: MessageMenuContext) =>
  (action: Parameters<DesktopEvents['message-context-run-mail-action']>[0]['action']) =>
  () =>
    sendTo(page, 'message-context-run-mail-action', { action, selection: representatives })

/** Of everything in a view, some mails may be read and others not. */
function readEntries(context: MessageMenuContext): MenuItems {
  const inPage = pageAction(context)
  return [
    entry('markAsRead', 'mark-read', inPage('mark-read')),
    entry('markAsUnread', 'mark-unread', inPage('mark-unread')),
  ]
}

function moveEntries(context: MessageMenuContext): MenuItems {
  const { page, request, moveSet, asking } = context
  // One movable mail is enough to offer the entry, though the whole set is sent along: 1 of 5 will
  // do.
  const canMove = moveSet.some(isMovable)
  const inPage = pageAction(context)
  // Entries for other folders are left out when they don't apply, while junk and archive stay and
  // are greyed. Only an explicit false greys them; a missing flag leaves them enabled.
  return [
    request.canMoveToInbox && entry('moveToInbox', 'inbox', inPage('move-to-inbox')),
    canMove &&
      entry(
        'moveToMailbox',
        'move-to-mailbox',
        asking(() =>
          sendTo(page, 'message-context-open-move-to-mailbox', {
            items: moveSet,
            rowPids: rowPidsOf(context),
          }),
        ),
      ),
    canMove &&
      !request.isWholeView &&
      entry(
        'copyToMailbox',
        'copy-to-mailbox',
        asking(() => sendTo(page, 'message-context-open-copy-to-mailbox', moveSet)),
      ),
    {
      ...entry('moveToJunk', 'move-to-junk', inPage('move-to-junk')),
      enabled: request.canMoveToJunk !== false,
    },
    {
      ...entry('moveToArchive', 'move-to-archive', inPage('move-to-archive')),
      enabled: request.canArchive !== false,
    },
    entry('delete', 'delete', inPage('delete')),
  ]
}

function fileEntries({ page, target }: MessageMenuContext): MenuItems {
  if (!target) return []
  return [
    entry('saveAs', 'save-as', () => saveAsFile(target, page)),
    entry('print', 'print', () => sendTo(page, 'message-context-print', { pid: target.pid })),
  ]
}

async function saveAsFile({ pid, messageId }: SelectionItem, page: Page): Promise<void> {
  const result = await saveMailAsEml({ pid, subject: subjectOf(pid), message_id: messageId })
  // Only a result that carries an error is reported; a failure without one passes silently.
  if (!result.success && 'error' in result)
    sendToast(page, 'error', 'mainProcess.toast.errorTitle', 'mainProcess.toast.saveMailFailed')
}
