/*
 * Gathers the request handlers of the desktop features into a single map and connects those
 * features to modules that must not be asked for them directly. The handlers answer calls by name;
 * `join` instead hands functions, the store and event listeners to the app, the dialogs and the
 * notification modules, which call back later.
 */
import { t } from '#main/i18n/mainI18n.ts'
import type { Subsystem } from '#main/runtime/requests.ts'
import { store } from '#main/runtime/Store.ts'
import { provideClickedMailOpener } from '#main/runtime/SystemNotifications.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { app } from '#platform/app.ts'
import { dialogs } from '#platform/dialogs.ts'
import { badgeRequests } from './badge/UnreadBadge.ts'
import { changelogRequests } from './changelog/ChangelogParser.ts'
import type { DesktopRequests } from './channels.ts'
import { openMailOfNotification } from './createThreadWindow.ts'
import { filePickerRequests } from './filePickers.ts'
import { windowRequests } from './IPC-WindowAPI.ts'
import { licenseRequests } from './licenses.ts'
import { editorMenuRequests, registerEditorContextMenu } from './menus/editorMenu.ts'
import { messageMenuRequests } from './menus/messageMenu.ts'
import { readingMenuRequests } from './menus/readingMenus.ts'
import { sidebarMenuRequests } from './menus/sidebarMenus.ts'
import { openReplyComposeFromNotification, sendInlineReply } from './notifications/inlineReply.ts'
import { provideNoticeReplies } from './notifications/noticeBursts.ts'
import { printRequests } from './printing/printWindow.ts'
import { groupExpansionRequests } from './selection/groupExpansionConfirm.ts'
import { selectionMoveRequests } from './selection/selectionMoves.ts'
import { selectionSnoozeRequests } from './selection/selectionSnooze.ts'
import { soundRequests } from './sounds.ts'

/**
 * Where two spread maps share a key the later one silently wins, so each request name has to be
 * unique across them.
 */
export const desktopSubsystem: Subsystem<DesktopRequests> = {
  requests: {
    ...windowRequests,
    ...filePickerRequests,
    ...printRequests,
    ...editorMenuRequests,
    ...readingMenuRequests,
    ...messageMenuRequests,
    ...sidebarMenuRequests,
    ...selectionSnoozeRequests,
    ...selectionMoveRequests,
    ...groupExpansionRequests,
    ...badgeRequests,
    ...soundRequests,
    ...changelogRequests,
    ...licenseRequests,
  },
  // The callbacks registered here only run once something happens, so nothing is opened or sent
  // during the call itself.
  join() {
    app.on('page-created', registerEditorContextMenu)
    provideClickedMailOpener(openMailOfNotification)
    // `t` runs inside the callback, so the toast is worded when the file dialog turns out to be
    // missing, not when the subsystem joins.
    dialogs.whenFileDialogIsMissing(() =>
      broadcast('show-toast', {
        type: 'error',
        title: t('mainProcess.fileDialog.missing'),
        message: t('mainProcess.fileDialog.missingHelp'),
        timeoutMs: 0,
      }),
    )
    dialogs.keepLastFoldersIn(store)
    // Passed as a function for the same reason: the label is looked up when it is asked for.
    dialogs.serveFileFields(() => t('backup.mailImport.chooseFiles'))
    provideNoticeReplies({ openWindow: openReplyComposeFromNotification, send: sendInlineReply })
  },
}
