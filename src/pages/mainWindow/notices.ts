/*
 * Turns state that the main process reports into toasts about updates, security and deleted
 * folders. Update states run through one handler that opens, rewrites or withdraws a single sticky
 * toast, while the security notices are asked for once, one after the other. Both rest on a helper
 * that watches the shared toast list to learn when the user has closed a notice, so that the main
 * process can be told. Reports of orphaned references are subscribed to separately and become
 * plain toasts with nothing to report back.
 */
import { watch } from 'vue'
import type { UpdateMessage, UpdateSnapshot } from '#main/app/updates/updateState.ts'
import type { OrphanedReferences } from '#main/folders/channels.ts'
import { type NewToast, useToast } from '#pages/composables/useToast.ts'
import { t } from '#pages/i18n.ts'

/**
 * Texts by the kind of install problem. An 'install-failed' state without a problem uses `other`.
 */
const INSTALL_PROBLEMS = {
  timeout: 'toastContainer.update.notReady',
  'read-only': 'toastContainer.update.readOnly',
  signature: 'toastContainer.update.badSignature',
  other: 'toastContainer.update.installFailed',
} as const

/** What the user should know once, in notices that stay until they are closed; call it once. */
export function showNotices(): void {
  followUpdates()
  void showSecurityNotices().catch(error => console.error('The security notices could not be shown:', error))
}

async function showSecurityNotices(): Promise<void> {
  const { securityAPI, windowAPI } = window
  if (await securityAPI.getNewKeyNotice()) {
    // With `keepOpen` the notice outlasts this click, so opening the settings does not yet count
    // as dismissing it.
    const openSecurity = () => void windowAPI.openSettingsWindow('security')
    showSticky(
      {
        type: 'warning',
        title: t('newRecoveryKey.title'),
        message: t('newRecoveryKey.message'),
        action: { label: t('newRecoveryKey.show'), callback: openSecurity, keepOpen: true },
      },
      () => void securityAPI.dismissNewKeyNotice(),
    )
  }
  const { noticeDue, reason } = await securityAPI.getSandboxState()
  if (noticeDue) {
    // Any reason but 'appimage', a missing one included, gets the switch text.
    const message = t(reason === 'appimage' ? 'sandboxOff.appimage' : 'sandboxOff.switch')
    showSticky(
      { type: 'warning', title: t('sandboxOff.title'), message },
      () => void securityAPI.dismissSandboxNotice(),
    )
  }
}

export function followOrphanedReferences(): void {
  window.emailAPI.onMailboxReferencesOrphaned(showOrphanedReferences)
}

function showOrphanedReferences(report: OrphanedReferences): void {
  const { accountName: account, folders, rules, smartFolders, badge, searchExclusion } = report
  // Only the first sentence is certain. The others are false or empty where nothing was affected
  // and are filtered out below: two rules and no smart folders, badge or search exclusion give two
  // sentences.
  const sentences = [
    t('orphanedFolders.deleted', { account, names: folders.join(', ') }),
    rules.length > 0 && t('orphanedFolders.rules', { names: rules.join(', ') }),
    smartFolders.length > 0 && t('orphanedFolders.smartFolders', { names: smartFolders.join(', ') }),
    badge && t('orphanedFolders.badge'),
    searchExclusion && t('orphanedFolders.searchExclusion'),
  ]
  const message = sentences.filter(Boolean).join(' ')
  useToast().add({ type: 'warning', title: t('orphanedFolders.title'), message, timeoutMs: 0 })
}

function followUpdates(): void {
  const { updates } = window
  // The one update notice on show, or null. It must be cleared on both withdrawal and dismissal,
  // or later states would go to a toast that is gone.
  let notice: StickyNotice | null = null

  const take = ({ state, reveal }: UpdateMessage) => {
    const toast = updateToast(state)
    if (!toast) {
      notice?.withdraw()
      notice = null
    } else if (notice) {
      // A notice on show follows every phase, with or without `reveal`. Without one, only `reveal`
      // opens it, so a notice the user closed stays closed while a download goes on.
      notice.update(toast)
    } else if (reveal) {
      notice = showSticky(toast, () => {
        notice = null
        void updates.dismiss(state.info?.version ?? '')
      })
    }
  }
  // Subscribes before asking for the present state, so that a change in between is not missed.
  // Both go through `take`.
  updates.onState(take)
  updates.getState().then(take, error => console.error('The update state is not known:', error))
}

function updateToast({ phase, info, progress, installProblem }: UpdateSnapshot): NewToast | null {
  if (phase === 'idle') return null
  const { updates } = window
  const download = {
    label: t('toastContainer.update.download'),
    callback: () => void updates.download(),
    keepOpen: true,
  }
  const restart = {
    label: t('toastContainer.update.restart'),
    callback: () => void updates.install(),
    keepOpen: true,
  }
  const title = t('toastContainer.update.title', { version: info?.version ?? '' })
  // Rounded for the text: 41.6 shows as 42, and no progress yet as 0. The whole table below is
  // built for each state, so these values must cope with phases that lack them.
  const percent = Math.round(progress?.percent ?? 0)
  return {
    available: { type: 'info', title, message: t('toastContainer.update.available'), action: download },
    downloading: {
      type: 'info',
      title,
      message: t('toastContainer.update.downloading', { percent }),
      action: undefined,
    },
    downloaded: {
      type: 'info',
      title,
      message: t(installProblem ? 'toastContainer.update.notReady' : 'toastContainer.update.ready'),
      action: restart,
    },
    error: { type: 'warning', title, message: t('toastContainer.update.downloadFailed'), action: download },
    'install-failed': {
      type: 'error',
      title,
      message: t(INSTALL_PROBLEMS[installProblem?.kind ?? 'other']),
      action: undefined,
    },
  }[phase] as NewToast
}

interface StickyNotice {
  update(toast: NewToast): void
  withdraw(): void
}

/** `dismissed` runs when the user closes the notice or takes its action, not when it is withdrawn. */
function showSticky(toast: NewToast, dismissed: () => void): StickyNotice {
  const { toasts, add, update, remove } = useToast()
  const id = add({ ...toast, timeoutMs: 0 })
  // Runs when the toast leaves the list, whatever removed it. It stops itself first, so
  // `dismissed` runs at most once.
  const stop = watch(
    () => toasts.some(shown => shown.id === id),
    () => {
      stop()
      dismissed()
    },
  )
  return {
    update: changed => void update(id, changed),
    withdraw() {
      // Must come before the removal, which would otherwise count as a dismissal by the user.
      stop()
      remove(id)
    },
  }
}
