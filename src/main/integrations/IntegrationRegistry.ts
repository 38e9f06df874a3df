/*
 * Looks up the integration that a rule names and runs its action, turning what goes wrong into a
 * result. `executeAction` checks the id and the stored `enabled` flag, then lets the provider work
 * with the mail's context. `providers` spreads `taskServices` into its own table, and both id
 * checks read these tables, so an id is valid exactly when it has an entry.
 */
import { calDAVProvider } from '#main/calendar/caldav/CalDAVProvider.ts'
import { fieldsOf } from '#main/connections/errorFields.ts'
import { errorMessage } from '#main/foundation/failures.ts'
import { t } from '#main/i18n/mainI18n.ts'
import type { IntegrationId, TaskServiceId } from './channels.ts'
import { areSecretsLocked, getConfig } from './configs.ts'
import {
  type ActionContext,
  type IntegrationActionOptions,
  type IntegrationActionResult,
  type IntegrationProvider,
  notSetUp,
} from './provider.ts'
import { scriptRunnerProvider } from './scripts/ScriptRunnerProvider.ts'
import { asanaService } from './tasks/services/asana.ts'
import { jiraService } from './tasks/services/jira.ts'
import { notionService } from './tasks/services/notion.ts'
import { todoistService } from './tasks/services/todoist.ts'
import { trelloService } from './tasks/services/trello.ts'
import type { TaskService } from './tasks/taskService.ts'
import { webhookProvider } from './webhooks/WebhookProvider.ts'

/**
 * Built anew on each call, so the imported services are read only when someone asks, not while the
 * modules load.
 */
export const taskServices = (): Record<TaskServiceId, TaskService> => ({
  trello: trelloService,
  todoist: todoistService,
  asana: asanaService,
  jira: jiraService,
  notion: notionService,
})

/** In the order in which the settings list them. */
export const providers = (): Record<IntegrationId, IntegrationProvider> => ({
  webhooks: webhookProvider,
  caldav: calDAVProvider,
  script_runner: scriptRunnerProvider,
  ...taskServices(),
})

/**
 * `Object.hasOwn` turns away inherited names such as "toString", which `in` would accept.
 */
export const isIntegrationId = (id: string): id is IntegrationId => Object.hasOwn(providers(), id)
export const isTaskServiceId = (id: string): id is TaskServiceId => Object.hasOwn(taskServices(), id)

/** Hands one mail to an integration for a rule. Never rejects. */
export async function executeAction(
  id: string,
  actionType: string,
  value: unknown,
  context: ActionContext,
  options: IntegrationActionOptions = {},
): Promise<IntegrationActionResult> {
  if (!isIntegrationId(id)) return { success: false, error: `Unknown integration: ${id}` }
  try {
    // Inside the `try` because `getConfig` throws when the database cannot be read; that becomes a
    // plain failure, not `isNotSetUp`.
    if (!getConfig(id).enabled) return notSetUp(`Integration ${id} is disabled`)
    // Asked before the action, as the keyring may arrive while it runs, after the provider has
    // read its secrets as empty texts.
    const areLocked = areSecretsLocked(id)
    const result = await providers()[id].executeAction(value, context, options)
    // Without them nothing has been sent.
    return areLocked && !result.success ? { ...result, isUnsent: true } : result
  } catch (error) {
    console.error(`[integrations] Action ${actionType} failed for ${id}:`, error)
    // Errors from `httpRequest` carry `isUnsent`; one without the field counts as sent, by the
    // strict comparison below.
    const { status, isUnsent } = fieldsOf(error)
    const message = status === 401 ? t('compose.meeting.reconnect') : errorMessage(error)
    return { success: false, error: message, isUnsent: isUnsent === true }
  }
}
