/*
 * Answers a page's requests to list, read, save and test the settings of integrations. Reading
 * goes through viewOf, which shapes the settings by kind of integration. Saving goes through save,
 * which checks the id, combines what the page sent with what is stored and writes the result with
 * saveConfig. Scripts need a fixed order: enableScripts must have had the user's yes in a dialog
 * before save accepts anything for them.
 */
import { retryDeferredActions } from '#main/automation/engine/deferredQueue.ts'
import {
  CALDAV_ACCOUNT_RULE,
  mergeCalDAVAccounts,
  visibleAccounts,
} from '#main/calendar/caldav/CalDAVSettingsPolicy.ts'
import { retryCalDAVQueue } from '#main/calendar/caldav/CalDAVWriteQueue.ts'
import { answerOrFailure, guarded } from '#main/foundation/failures.ts'
import { isRecord } from '#main/foundation/isRecord.ts'
import { t } from '#main/i18n/mainI18n.ts'
import type { Handlers } from '#main/runtime/requests.ts'
import { dialogs } from '#platform/dialogs.ts'
import type { RequestEvent } from '#platform/types.ts'
import type { IntegrationId, IntegrationView, Named, SaveAnswer } from '../channels.ts'
import { getConfig, readStoredConfig, saveConfig } from '../configs.ts'
import { type EntryListRule, storableEntries } from '../entryLists.ts'
import { isIntegrationId, isTaskServiceId, providers, taskServices } from '../IntegrationRegistry.ts'
import { SCRIPT_RULE, testScript } from '../scripts/ScriptRunnerProvider.ts'
import { isOffered } from '../tasks/signIn/oauthClients.ts'
import { mergeRendererSettings, toRendererSettings } from '../tasks/taskPolicies.ts'
import { testWebhook, WEBHOOK_ENDPOINT_RULE } from '../webhooks/WebhookProvider.ts'

type Settings = Record<string, unknown>

/**
 * True while the dialog of enableScripts waits for its answer. A second request in that time gets
 * false at once, so two dialogs never stand open together.
 */
let isScriptQuestionOpen = false

export const settingsRequests = {
  'integrations:list': () => Object.keys(providers()).filter(isIntegrationId).map(viewOf),
  'integrations:get': (_event, id) => (isIntegrationId(id) ? viewOf(id) : null),
  'integrations:save': (_event, id, enabled, settings) =>
    answerOrFailure('[integrations:save]', () => {
      // Only a literal true switches an integration on. Settings that are no record become an
      // empty object, which makes a webhook save end with "must be an array" and writes nothing.
      const answer = save(id, enabled === true, isRecord(settings) ? settings : {})
      // A rule may have met a wrong address, or a sign-in that had ended.
      retryDeferredActions()
      return answer
    }),
  'integrations:test': (_event, id, settings) => {
    // The settings that the page sent are not passed on here: testConnection gets no arguments.
    if (isTaskServiceId(id)) return taskServices()[id].testConnection()
    // Object() turns null or undefined into an empty object, so reading the endpoint gives
    // undefined and does not throw.
    if (id === 'webhooks') return testWebhook(Object(settings).endpoint)
    // Calendar accounts and scripts are tested one at a time, through channels of their own.
    const message = id === 'caldav' ? t('settings.integrations.caldav.enterUrl') : 'Unknown integration'
    return { success: false, message }
  },
  'integrations:webhooks:list-endpoints': () => switchable(getConfig('webhooks').settings.endpoints),
  'integrations:webhooks:test-endpoint': (_event, endpoint) => testWebhook(endpoint),
  'integrations:scripts:list': () => switchable(getConfig('script_runner').settings.scripts),
  'integrations:scripts:test': (_event, script) => testScript(script),
  'integrations:scripts:enable': event =>
    guarded(
      '[integrations:scripts:enable]',
      async () => ({ success: true, enabled: await enableScripts(event) }),
      {
        success: false,
        enabled: false,
      },
    ),
} satisfies Handlers

/**
 * Only these three fields leave, so a command or an address in an entry stays behind. An entry
 * without the field is listed as on: undefined !== false gives true. A missing list gives an empty
 * one.
 */
function switchable(entries: (Named & { enabled?: boolean })[] = []) {
  return entries.map(({ id, name, enabled }) => ({ id, name, enabled: enabled !== false }))
}

/** The only form in which a page sees a configuration. */
function viewOf(id: IntegrationId): IntegrationView {
  const { name, description } = providers()[id]
  // The spread brings in the settings as getConfig gives them. The branches below must therefore
  // put their own settings after it, or the page would get the unshaped ones.
  const view = { id, name, description, ...getConfig(id) }
  if (id === 'caldav') return { ...view, settings: { accounts: visibleAccounts() } }
  if (!isTaskServiceId(id)) return view as IntegrationView
  // Read again for the types: the check above has narrowed id to a task service, whose settings
  // have a token. The page learns from "connected" whether there is one.
  const { settings } = getConfig(id)
  return {
    ...view,
    settings: toRendererSettings(id, settings),
    connected: Boolean(settings.token),
    offered: isOffered(id),
  }
}

function save(id: string, enabled: boolean, sent: Settings): SaveAnswer {
  if (!isIntegrationId(id)) return { success: false, error: 'Unknown integration' }
  const stored = getConfig(id)
  // The stored settings in the form that readStoredConfig gives. The merges below need it beside
  // the form from getConfig, and storableEntries takes the old list in both.
  const sealed = readStoredConfig(id).settings as Settings
  // Entries that cannot be stored do not fail the save: the others are written, and the answer is
  // a success that carries "unsaved". Only a list that is no array stops it before anything is
  // written.
  const saveWithList = (rule: EntryListRule, next: Settings): SaveAnswer => {
    const list = next[rule.key]
    if (!Array.isArray(list)) return { success: false, errors: [`${rule.key} must be an array`] }
    const { entries, unsaved } = storableEntries(
      rule,
      (stored.settings as Settings)[rule.key],
      sealed[rule.key],
      list,
    )
    saveConfig(id, enabled, { ...next, [rule.key]: entries })
    return { success: true, ...(unsaved.length > 0 && { unsaved }) }
  }

  switch (id) {
    case 'webhooks':
      return saveWithList(WEBHOOK_ENDPOINT_RULE, sent)
    case 'script_runner': {
      // A page can leave scripts on or switch them off; only the user's answer to our own question switches them on.
      if (!stored.enabled)
        return { success: false, switchedOff: true, error: 'Script Runner is switched off' }
      // A page may send the switch alone. With enabled false and no scripts, the stored list is
      // written back, so switching off does not lose it.
      const scripts = Array.isArray(sent.scripts) ? sent.scripts : (getConfig(id).settings.scripts ?? [])
      return saveWithList(SCRIPT_RULE, { ...sent, scripts, securityAcknowledged: true })
    }
    case 'caldav': {
      // Without an array this is false, and spreading false adds nothing: the stored accounts then
      // go through the rule unchanged.
      const merged = Array.isArray(sent.accounts) && { accounts: mergeCalDAVAccounts(sent.accounts) }
      const answer = saveWithList(CALDAV_ACCOUNT_RULE, { ...stored.settings, ...merged })
      // What waited for a password can go now.
      if (answer.success) void retryCalDAVQueue()
      return answer
    }
    default:
      // Here the stored settings are the base of the merge, since a page holds only the form made
      // by toRendererSettings.
      saveConfig(id, enabled, mergeRendererSettings(id, sealed, sent))
      return { success: true }
  }
}

async function enableScripts(event: RequestEvent): Promise<boolean> {
  if (getConfig('script_runner').enabled) return true
  if (isScriptQuestionOpen) return false
  isScriptQuestionOpen = true
  try {
    const { response } = await dialogs.showMessage(event.page.window, {
      type: 'warning',
      title: t('mainProcess.confirm.enableScriptRunnerTitle'),
      message: t('mainProcess.confirm.enableScriptRunnerMessage'),
      detail: t('mainProcess.confirm.enableScriptRunnerDetail'),
      buttons: [t('common.cancel'), t('mainProcess.confirm.enableScriptRunnerButton')],
      defaultId: 0,
      cancelId: 0,
    })
    // The answer is the index of a button: 1 enables, 0 is Cancel, which is also the default and
    // the cancel id.
    if (response !== 1) return false
  } finally {
    isScriptQuestionOpen = false
  }
  // The stored settings are spread first, so the scripts survive and the acknowledgement wins over
  // an older value.
  saveConfig('script_runner', true, {
    ...readStoredConfig('script_runner').settings,
    securityAcknowledged: true,
  })
  return true
}
