/*
 * Connects the page to the desktop around it: context menus, the unread badge, windows, file
 * pickers and toasts. Much of it runs by channel name alone, through the long lists given to
 * allow, and only the rest gets methods in contextMenuAPI, badgeAPI and windowAPI. Most of those
 * methods are bound requests. The thread window's init subscription is also wrapped in
 * keepingEarlyPayload before the page gets it.
 */
import type { FileId } from '#main/attachments/channels.ts'
import type { Calls } from '../../calls.ts'
import { keepingEarlyPayload } from '../../listening.ts'

export function desktopBridge({ request, subscription, allow }: Calls) {
  // The channels are spread over three calls only for grouping; which call a name stands in makes
  // no difference to the returned object.
  allow('clipboard-write', 'navigate-settings-page')
  // Mostly requests to show a menu or to fetch something, such as sound options or the changelog.
  // A name must match the channel used elsewhere letter for letter, as these are plain strings.
  allow(
    'open-save-folder',
    'set-editor-context',
    'show-mail-body-context-menu',
    'show-message-context-menu',
    'show-mailbox-context-menu',
    'show-saved-search-context-menu',
    'show-smart-folder-context-menu',
    'show-tag-context-menu',
    'message-context-apply-snooze',
    'message-context-move-selection',
    'message-context-copy-selection',
    'group-selection:confirm-expansion',
    'sound:get-options',
    'sound:preview',
    'changelog:get-all',
    'changelog:get-since',
    'changelog:parse',
    'third-party-licenses:get-all',
  )
  // Many of these names come in families, such as an action and a closed channel for the
  // saved-search, smart-folder and tag menus. When a menu of that kind is added, each of its
  // channels needs its own entry, since no pattern or prefix is used here.
  allow(
    'badge:count-changed',
    'offer-undo',
    'print-selected-mail',
    'open-imap-migration-wizard',
    'open-changelog-modal',
    'open-licenses-modal',
    'open-shortcuts-overlay',
    'edit-link-in-editor',
    'remove-link-in-editor',
    'clear-formatting-in-editor',
    'attachment-context-menu-closed',
    'message-context-open-thread',
    'message-context-compose',
    'message-context-open-redirect',
    'message-context-open-snooze-custom',
    'message-context-snooze',
    'message-context-open-move-to-mailbox',
    'message-context-open-copy-to-mailbox',
    'message-context-open-tags-management',
    'message-context-open-note-modal',
    'message-context-open-create-rule',
    'message-context-run-mail-action',
    'message-context-marks',
    'message-context-no-way-back',
    'message-context-tag',
    'message-context-print',
    'message-context-menu-closed',
    'group-selection:confirm-expansion-request',
    'open-new-mailbox-modal',
    'open-rename-mailbox-modal',
    'reset-mailbox-order-requested',
    'context-menu-closed',
    'saved-search-context-menu-action',
    'saved-search-context-menu-closed',
    'smart-folder-context-menu-action',
    'smart-folder-context-menu-closed',
    'tag-context-menu-action',
    'tag-context-menu-closed',
  )

  // Bound outside the returned object because the method below has to reshape its arguments before
  // it sends.
  const showAttachmentMenu = request('show-attachment-context-menu')

  return {
    contextMenuAPI: {
      showAddressContextMenu: request('show-address-context-menu'),
      // Turns two positional arguments into the one object that is sent. With busy left out, the
      // request carries the id and busy: false, so the receiver gets a definite boolean from such
      // a call.
      showAttachmentContextMenu: (attachmentId: FileId, busy = false) =>
        showAttachmentMenu({ attachmentId, busy }),
    },
    badgeAPI: { getCount: request('badge:count'), refreshUnreadCount: request('badge:refresh') },
    windowAPI: {
      openThreadWindow: request('open-thread-window'),
      getPresentMailPid: request('get-present-mail-pid'),
      onThreadWindowInit: keepingEarlyPayload(subscription('init-thread-window-data')),
      printMail: request('print-mail'),
      chooseFiles: request('choose-files'),
      chooseImageFiles: request('choose-image-files'),
      saveDroppedFiles: request('save-dropped-files'),
      openSettingsWindow: request('open-settings-window'),
      openMailAccountSetupWindow: request('open-mailaccount-setup-window'),
      openUrlInSystemBrowser: request('open-url-in-system-browser'),
      offerUndoInMain: request('offer-undo-in-main'),
      showToastInMain: request('show-toast-in-main'),
      getOSLocale: request('app:get-locale'),
    },
  }
}
