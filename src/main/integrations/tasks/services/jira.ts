/*
 * Creates Jira issues from mails and lists the sites, projects and issue types to choose from. The
 * list of sites needs only a token; the other requests carry the chosen `cloudId` in their path. A
 * rule goes through `executeAction`, which checks its site, to `createJiraIssue`, which fills gaps
 * from the settings, creates the issue and then attaches the PDF. The lists are empty while there
 * is no token, and those of projects and types also while no site is chosen.
 */
import { textOf } from '#main/connections/errorFields.ts'
import { cutAt } from '#main/foundation/cutText.ts'
import { guarded } from '#main/foundation/failures.ts'
import type { ItemTexts, JiraIssueType, JiraProject, JiraSite, JiraTarget, Named } from '../../channels.ts'
import { getConfig } from '../../configs.ts'
import { type ActionContext, actionFields, type IntegrationActionResult, notSetUp } from '../../provider.ts'
import { bearer, callApi, serviceUrl, uploadPdf } from '../serviceRequests.ts'
import { getValidToken } from '../signIn/grantRefresh.ts'
import { notSignedIn, type TaskService, testWithToken } from '../taskService.ts'
import { generateEmailPdf } from '../texts/mailPdf.ts'
import { itemTitle, mailDescription } from '../texts/mailTexts.ts'
import { textToAdf } from '../texts/textToAdf.ts'

const MAX_SUMMARY = 255
const MAX_MARKDOWN = 10_000

type Project = Named & { key: string; issueTypes?: (Named & { subtask?: boolean })[] }

const settings = () => getConfig('jira').settings
/**
 * `path` is put in as it stands, query included, so callers have to encode the ids in it.
 */
const siteUrl = (cloudId: string, path: string) =>
  serviceUrl('atlassianApi', `/ex/jira/${encodeURIComponent(cloudId)}/rest/api/3/${path}`)

export const jiraService: TaskService = {
  name: 'Jira',
  description: 'Create Jira issues from emails.',
  async executeAction(value, context) {
    // A rule without a `cloudId` is taken to mean the chosen site.
    const { cloudId, projectId, issueTypeId } = actionFields(value, 'projectId')
    // Each site counts its projects from the same number.
    if (cloudId && cloudId !== settings().cloudId)
      return notSetUp('The rule names a project of another Jira site')
    return createJiraIssue(context, { projectId: textOf(projectId), issueTypeId: textOf(issueTypeId) })
  },
  describeMail: context =>
    mailDescription(context, {
      includeBody: settings().includeBody,
      boldLabels: true,
      markdownLimit: MAX_MARKDOWN,
    }),
  testConnection: () =>
    testWithToken('Jira', settings().token, async () => {
      // Needs no chosen site, so the test works before one is picked. A valid token that reaches
      // no site still fails it, since an issue needs a site to go to.
      const { length } = await getJiraSites()
      return length > 0
        ? { success: true, message: `Connected — ${length} site(s) available` }
        : {
            success: false,
            message: 'No Jira sites found. Make sure the app has access to at least one site.',
          }
    }),
}

export async function createJiraIssue(
  context: ActionContext,
  issue: JiraTarget & ItemTexts,
): Promise<IntegrationActionResult> {
  const token = await getValidToken('jira')
  const { cloudId, defaultProjectId, defaultIssueTypeId, attachPdf } = settings()
  // Each falls back on its own: a rule with the project `10001` and no type gets the default type.
  const projectId = issue.projectId || defaultProjectId
  const issueTypeId = issue.issueTypeId || defaultIssueTypeId
  // These checks come before the mail is described or the issue is sent, so an incomplete setup
  // creates nothing in Jira.
  if (!token) return notSignedIn('Jira', settings())
  if (!cloudId) return notSetUp('No Jira cloud site selected')
  if (!projectId) return notSetUp('No Jira project specified')
  if (!issueTypeId) return notSetUp('No Jira issue type specified')

  // The PDF gets the full title, while the summary is cut to 255, the most that Jira takes.
  const title = itemTitle(context, issue)
  // Version 3 of the API takes the description as a structured document, not as plain text, hence
  // `textToAdf`. An empty description from the caller stands and is not replaced by the mail.
  const { key } = await callApi<{ key?: string }>(siteUrl(cloudId, 'issue'), bearer(token), {
    fields: {
      project: { id: projectId },
      issuetype: { id: issueTypeId },
      summary: cutAt(title, MAX_SUMMARY),
      description: textToAdf(issue.description ?? (await jiraService.describeMail(context))),
    },
  })
  // The upload is addressed by the key of the new issue, so it can only follow the creation;
  // without a key it is skipped.
  if (key && attachPdf) {
    await guarded('[jira] PDF attachment failed (issue was still created):', async () => {
      const url = siteUrl(cloudId, `issue/${encodeURIComponent(key)}/attachments`)
      // Jira refuses an attachment without this header, which is part of its protection against
      // forged requests.
      const headers = { ...bearer(token), 'X-Atlassian-Token': 'no-check' }
      await uploadPdf(url, headers, await generateEmailPdf(context, title))
    })
  }
  return { success: true }
}

export async function getJiraSites(): Promise<JiraSite[]> {
  const token = await getValidToken('jira')
  if (!token) return []
  const sites = await callApi<JiraSite[]>(
    serviceUrl('atlassianApi', '/oauth/token/accessible-resources'),
    bearer(token),
  )
  return sites.map(({ id, name, url }) => ({ id, name, url }))
}

export async function getJiraProjects(): Promise<JiraProject[]> {
  // `expand=issueTypes` brings the types along, so that one request serves up to 100 projects and
  // none is needed for each project.
  const found = await askChosenSite<{ values: Project[] }>('project/search?maxResults=100&expand=issueTypes')
  return (found ? found.values : []).map(project => {
    const { id, key, name } = project
    return { id, key, name, issueTypes: issueTypesOf(project) }
  })
}

export async function getJiraIssueTypes(projectId: string): Promise<JiraIssueType[]> {
  // A single project is answered with its types. Null, for want of a token or a site, becomes an
  // empty list.
  return issueTypesOf(await askChosenSite<Project>(`project/${encodeURIComponent(projectId)}`))
}

/** A sub-task needs a parent, which a mail does not have. */
function issueTypesOf(project: Project | null): JiraIssueType[] {
  const types = project?.issueTypes ?? []
  // A type that does not say whether it is a sub-task is kept, so `false` fits all that remain.
  return types.filter(({ subtask }) => !subtask).map(({ id, name }) => ({ id, name, subtask: false }))
}

/**
 * Null means that nothing was asked, for want of a token or a chosen site; a refusal by Jira is
 * thrown instead.
 */
async function askChosenSite<Answer>(path: string): Promise<Answer | null> {
  const token = await getValidToken('jira')
  const { cloudId } = settings()
  return token && cloudId ? callApi(siteUrl(cloudId, path), bearer(token)) : null
}
