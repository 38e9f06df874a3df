/*
 * Gathers what composing offers to the rest of the app into one subsystem object: a table of
 * requests, a table of messages and a `join` step. The handlers mostly unpack their payload and
 * pass it on to the draft, window, file and insight modules. `join` hooks composing into two
 * events from elsewhere, the loss of a compose renderer and the database's call to forget.
 */
import { openOutgoingFile } from '#main/attachments/handOver/openAttachment.ts'
import { registerDatabaseUser } from '#main/database/databaseUsers.ts'
import type { Subsystem } from '#main/runtime/requests.ts'
import { letSendFinish } from '#main/security/guards/IpcSenderGuard.ts'
import type { ComposeRequests } from './channels.ts'
import { cleanupComposeTempFiles, resizeComposeImages } from './composeWindows/composeFiles.ts'
import { onComposeRendererGone } from './composeWindows/createComposeMailWindow.ts'
import { findSenderForRecipient } from './composeWindows/NewMailSender.ts'
import { pictureMessages } from './drafts/draftPictures.ts'
import { windowDraftProtection } from './drafts/draftProtection.ts'
import { draftRequests } from './drafts/draftRequests.ts'
import { ensureDomainIntelTable } from './insights/domainDns.ts'
import { recipientInsights } from './insights/RecipientIntelligenceService.ts'
import { libraryRequests } from './libraryRequests.ts'
import { forgetAllDraftDebt } from './upload/DraftUploadDebt.ts'
import { forgetUploadStates } from './upload/uploadState.ts'
import { recoverCrashedComposeWindow } from './windows/ComposeCrashRecovery.ts'
import { bringToFront, openComposeWindows } from './windows/DraftWindowRegistry.ts'
import { openComposeWindowFor } from './windows/openComposeWindow.ts'
import { snapshotMessages } from './windows/SessionEndDrafts.ts'

/**
 * The spreads come first, so a key written out below them would replace one of the same name. An
 * image counts as sealed only if the caller says exactly true or its window has draft protection.
 * `emails` that is no array becomes an empty list.
 */
export const composeSubsystem: Subsystem<ComposeRequests> = {
  requests: {
    ...draftRequests,
    ...libraryRequests,
    'open-compose-mail-window': (_event, payload) => openComposeWindowFor(payload),
    'raise-window': ({ page }, which) => {
      // Any value but 'own' picks the last entry of the open compose windows. With none open,
      // `at(-1)` gives undefined and nothing is raised.
      const window = which === 'own' ? page.window : openComposeWindows().at(-1)
      if (window) bringToFront(window)
    },
    'compose:press-keys': ({ page }, keys) => page.press(keys),
    'compose:sender-for-recipient': (_event, address) => findSenderForRecipient(address),
    'resize-compose-images': (event, { files, preset, sealed }) =>
      resizeComposeImages(
        files,
        preset,
        sealed === true || windowDraftProtection(event.page.window) !== null,
      ),
    'cleanup-compose-temp-files': (_event, filePaths) => cleanupComposeTempFiles(filePaths),
    'open-compose-file': ({ page }, { filePath, filename }) => openOutgoingFile(filePath, filename, page),
    'recipient-intel:check': async (_event, { emails, skipDns }) => ({
      insights: await recipientInsights(Array.isArray(emails) ? emails : [], skipDns === true),
    }),
  },
  messages: {
    ...snapshotMessages,
    ...pictureMessages,
    'compose:send-began': ({ page }) => letSendFinish(page),
  },
  // Until this has run, neither the crash recovery nor the `domain_intel_cache` table is
  // registered from here.
  join() {
    onComposeRendererGone(recoverCrashedComposeWindow)
    registerDatabaseUser({
      tables: { domain_intel_cache: ensureDomainIntelTable },
      // Upload debt and upload states are dropped together, so neither outlives the other.
      forget() {
        forgetAllDraftDebt()
        forgetUploadStates()
      },
    })
  },
}
