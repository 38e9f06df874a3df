/*
 * Builds what a page needs to write mails: drafts, the compose window, signatures, aliases,
 * snippets and templates. Most methods hand their arguments straight to a channel, and a few
 * gather positional arguments into one object first. The window methods are built separately
 * because they also need `message` and `subscription`. Their opening payload is wrapped while the
 * bridge is being built, ahead of any call from the page.
 */
import type { ComposePayload, ResizePreset } from '#main/compose/channels.ts'
import type { Calls } from '../../calls.ts'
import { keepingEarlyPayload } from '../../listening.ts'

export function composeBridge(calls: Calls) {
  const { request, allow } = calls
  allow('draft-sync:changed', 'draft-sync:retry-all', 'draft-sync:unsynced-count', 'recipient-intel:check')
  const setDefault = request('set-default-signature-for-mailaccount')
  return {
    emailAPI: {
      saveDraftMail: request('save-draft-mail'),
      updateDraftMail: request('update-draft-mail'),
      deleteDraftMail: request('delete-draft-mail'),
      discardDraftMail: request('discard-draft-mail'),
      flushDraftUpload: request('flush-draft-upload'),
      noteUnsentAtQuit: request('draft:unsent-at-quit'),
      getDraftAttachmentsForPrefill: request('get-draft-attachments-for-prefill'),
      senderForRecipient: request('compose:sender-for-recipient'),
    },
    windowAPI: windowMethods(calls),
    signatureAPI: {
      list: request('list-signatures'),
      upsert: request('create-or-update-signature'),
      remove: request('delete-signature'),
      // The page passes two values in order and the channel gets one object: `(4, 9)` becomes `{
      // mail_account_id: 4, signature_id: 9 }`. A null signature is passed on as null and not
      // dropped.
      setDefaultForMailAccount: (mail_account_id: number, signature_id: number | null) =>
        setDefault({ mail_account_id, signature_id }),
      deleteAll: request('signatures:delete-all'),
    },
    aliasAPI: {
      list: request('list-aliases'),
      upsert: request('create-or-update-alias'),
      remove: request('delete-alias'),
    },
    snippetAPI: {
      list: request('list-snippets'),
      upsert: request('create-or-update-snippet'),
      remove: request('delete-snippet'),
      toggleFavorite: request('toggle-favorite-snippet'),
      findByTrigger: request('find-snippet-by-trigger'),
      deleteAll: request('snippets:delete-all'),
    },
    templateAPI: {
      list: request('list-templates'),
      upsert: request('create-or-update-template'),
      remove: request('delete-template'),
      toggleFavorite: request('toggle-favorite-template'),
      deleteAll: request('templates:delete-all'),
    },
  }
}

/**
 * Gets the whole `calls` object from `composeBridge`, as it draws on three kinds of call:
 * `request` for answers, `message` for the picture, snapshot and send notices, and `subscription`
 * for what the main process pushes.
 */
function windowMethods({ request, message, subscription }: Calls) {
  // The wrapper has to be made here, once, and not inside `onInitData`. A payload can come before
  // the page registers its callback, and a wrapper made at that later point would not have existed
  // to keep it.
  const initData = keepingEarlyPayload(subscription('init-compose-mail-data'))
  const resize = request('resize-compose-images')

  return {
    openComposeMailWindow: request('open-compose-mail-window'),
    raiseWindow: request('raise-window'),
    pressKeys: request('compose:press-keys'),
    resizeComposeImages: (
      files: { filePath: string; filename?: string }[],
      preset: ResizePreset,
      sealed?: boolean,
    ) => resize({ files, preset, sealed: sealed === true }),
    cleanupComposeTempFiles: request('cleanup-compose-temp-files'),
    openComposeFile: request('open-compose-file'),
    handOverPicture: message('compose:picture'),
    setSessionEndSnapshot: message('compose:session-end-snapshot'),
    clearSessionEndSnapshot: message('compose:session-end-snapshot:clear'),
    noteSendBegan: message('compose:send-began'),

    /** What this compose window was opened with. */
    onInitData(callback: (payload: ComposePayload) => void): void {
      // The result of registering is dropped, so the page gets no handle with which to stop
      // listening.
      initData(callback)
    },

    /** The session may end: the page hands over a snapshot at once. If it fails to, the last one stays. */
    onSessionEndSnapshotNow: subscription('compose:session-end-snapshot:now'),
  }
}
