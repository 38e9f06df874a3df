import { isRecord } from '#main/foundation/isRecord.ts'
import type { Named, TaskServiceId, VisibleSettings } from '#main/integrations/channels.ts'
import type { RuleAction } from '#main/search/shared/ruleTypes.ts'
import type { Choice } from '#pages/conditions/valueChoices.ts'

/** `value` tells the choices apart; `stored` is what the action keeps. */
interface IntegrationTarget extends Choice {
  stored: RuleAction['value']
}

const named = ({ id, name }: Named): IntegrationTarget => ({ value: id, label: name, stored: id })

/** By integration id. The task services' lists are those last loaded, so the editor works offline. */
export async function loadIntegrationTargets(): Promise<Record<string, IntegrationTarget[]>> {
  const api = window.integrationsAPI
  const [webhooks, scripts, calendars, views] = await Promise.all([
    api.webhooksListEndpoints(),
    api.scriptsList(),
    api.caldavListCalendars(),
    api.list(),
  ])
  const settingsOf = <Id extends TaskServiceId>(id: Id) =>
    (views.find(view => view.id === id)?.settings ?? {}) as Partial<VisibleSettings[Id]>
  const { cachedBoards = [] } = settingsOf('trello')
  const { cloudId, cachedProjects: jiraProjects = [] } = settingsOf('jira')
  return {
    webhooks: webhooks.map(named),
    script_runner: scripts.map(named),
    // Two accounts can hold calendars with one id.
    caldav: calendars.map(({ id, displayName, accountId, accountName }) => ({
      value: `${accountId} ${id}`,
      label: `${accountName}: ${displayName}`,
      stored: { accountId, calendarId: id },
    })),
    trello: cachedBoards.flatMap(board =>
      board.lists.map(({ id, name }) => named({ id, name: `${board.name}: ${name}` })),
    ),
    todoist: (settingsOf('todoist').cachedProjects ?? []).map(named),
    // The default workspace and the default issue type need not fit another project.
    asana: Object.entries(settingsOf('asana').cachedProjects ?? {}).flatMap(([workspaceGid, projects]) =>
      projects.map(({ gid, name }) => ({
        value: gid,
        label: name,
        stored: { workspaceGid, projectGid: gid },
      })),
    ),
    jira: jiraProjects.flatMap(project =>
      project.issueTypes.map(({ id, name }) => ({
        value: `${project.id} ${id}`,
        label: `${project.name}: ${name}`,
        stored: { cloudId, projectId: project.id, issueTypeId: id },
      })),
    ),
    notion: (settingsOf('notion').cachedDatabases ?? []).map(({ id, title }) => named({ id, name: title })),
  }
}

/** The choice that a stored value stands for; a record names its target in one of its fields. */
export function chosenTarget(targets: readonly IntegrationTarget[], value: unknown): unknown {
  const given = typeof value === 'object' && value ? Object.values(value) : [value]
  // Older rules name no site of Jira.
  const isNamed = ([field, id]: [string, unknown]) =>
    Object(value)[field] === id || (field === 'cloudId' && !Object(value).cloudId)
  const isChosen = ({ stored }: IntegrationTarget) =>
    isRecord(stored) ? Object.entries(stored).every(isNamed) : given.includes(stored)
  return targets.find(isChosen)?.value ?? given.at(-1)
}
