/*
 * Creates Notion pages in a database from mails, lists the databases to choose from, and revokes a
 * token. A rule enters through `executeAction`, which reads its database and calls
 * `createNotionPage`; there the description is split into blocks that fit Notion's limits. The
 * token is read straight from the settings, with no refresh on the way. `api` sends it with the
 * API version, while the revocation identifies the app instead and has a version of its own.
 */
import { fieldsOf, textOf } from '#main/connections/errorFields.ts'
import { cutAt } from '#main/foundation/cutText.ts'
import { parsedJson } from '#main/foundation/rowShaping.ts'
import type { ItemTexts, NotionDatabase, NotionTarget } from '../../channels.ts'
import { getConfig } from '../../configs.ts'
import { basicAuthorization } from '../../httpRequest.ts'
import { type ActionContext, actionFields, type IntegrationActionResult, notSetUp } from '../../provider.ts'
import { askService, bearer, callApi, serviceUrl } from '../serviceRequests.ts'
import { isOffered, oauthClient } from '../signIn/oauthClients.ts'
import { connectedAs, notSignedIn, type TaskService, testWithToken } from '../taskService.ts'
import { itemTitle, mailDescription } from '../texts/mailTexts.ts'
import { paragraphsOf } from '../texts/textToAdf.ts'

/**
 * Notion picks the shape of requests and answers by this version. The `database_id` parent and the
 * search filter below are written for it, so they have to be checked when it changes.
 */
const API_VERSION = '2022-06-28'
const REVOCATION_VERSION = '2026-03-11'
/**
 * Notion refuses a text of more than 2000 characters and a request with more than 100 blocks in a
 * list.
 */
const MAX_TEXT = 2000
const MAX_BLOCKS = 100
const MAX_MARKDOWN = 10_000

interface User {
  name?: string
  bot?: { owner?: { user?: { name?: string } } }
}

interface Database {
  id: string
  title?: { plain_text: string }[]
  icon?: { emoji?: string } | null
}

const settings = () => getConfig('notion').settings
const api = <Answer>(path: string, token: string, json?: object) =>
  callApi<Answer>(serviceUrl('notion', path), { ...bearer(token), 'Notion-Version': API_VERSION }, json)

export const notionService: TaskService = {
  name: 'Notion',
  description: 'Create Notion pages from emails.',
  executeAction: (value, context) =>
    createNotionPage(context, { databaseId: textOf(actionFields(value, 'databaseId').databaseId) }),
  describeMail: context =>
    mailDescription(context, { includeBody: settings().includeBody, markdownLimit: MAX_MARKDOWN }),
  testConnection: () =>
    testWithToken('Notion', settings().token, async token => {
      const user = await api<User>('/v1/users/me', token)
      // The user behind an integration's token is a bot, so if it has no name, that of its owner
      // is shown.
      return connectedAs(user.name || user.bot?.owner?.user?.name)
    }),
}

export async function createNotionPage(
  context: ActionContext,
  page: NotionTarget & ItemTexts,
): Promise<IntegrationActionResult> {
  const { token, defaultDatabaseId } = settings()
  const databaseId = page.databaseId || defaultDatabaseId
  if (!token) return notSignedIn('Notion', settings())
  if (!databaseId) return notSetUp('No Notion database specified')
  // An empty description from the caller stands and gives a page without content.
  const description = page.description ?? (await notionService.describeMail(context))
  // `title` is the fixed id of the title property, so this works whatever its column is called in
  // the database.
  await api('/v1/pages', token, {
    parent: { database_id: databaseId },
    properties: { title: { title: [{ text: { content: cutAt(itemTitle(context, page), MAX_TEXT) } }] } },
    children: description ? textToNotionBlocks(description) : undefined,
  })
  return { success: true }
}

/**
 * Gives each paragraph a block, or several if it is long: 4500 characters become blocks of 2000,
 * 2000 and 500. Text beyond the hundredth block is left out.
 */
function textToNotionBlocks(text: string): object[] {
  const blocks: object[] = []
  for (let rest of paragraphsOf(text)) {
    // An empty paragraph gives no block, and once the limit is reached the remaining paragraphs
    // are passed over.
    while (rest && blocks.length < MAX_BLOCKS) {
      const content = cutAt(rest, MAX_TEXT)
      blocks.push({
        object: 'block',
        type: 'paragraph',
        paragraph: { rich_text: [{ type: 'text', text: { content } }] },
      })
      // Moves on by the length really taken, not by the limit, so that nothing is lost if the cut
      // came out shorter.
      rest = rest.slice(content.length)
    }
  }
  return blocks
}

export async function getNotionDatabases(): Promise<NotionDatabase[]> {
  const { token } = settings()
  if (!token) return []
  // Without the filter the search would find pages as well.
  const search = { filter: { property: 'object', value: 'database' }, page_size: 100 }
  const { results } = await api<{ results: Database[] }>('/v1/search', token, search)
  // Notion delivers a title in pieces, split where the formatting changes, so they are joined. An
  // icon that is an image has no `emoji` and is left out.
  return results.map(({ id, title = [], icon }) => ({
    id,
    title: title.map(part => part.plain_text).join('') || 'Untitled',
    ...(icon?.emoji && { icon: icon.emoji }),
  }))
}

/** With "invalid_grant" Notion says that it no longer knows the token; a 401 is about the app, not the token. */
export async function revokeNotionToken(token: string): Promise<boolean> {
  if (!isOffered('notion')) return false
  const { clientId, clientSecret } = oauthClient('notion')
  // The app identifies itself in the header, and the token to be revoked goes in the body.
  const { status, body } = await askService(serviceUrl('notion', '/v1/oauth/revoke'), {
    headers: {
      Authorization: basicAuthorization(clientId, clientSecret),
      'Content-Type': 'application/json',
      Accept: 'application/json',
      'Notion-Version': REVOCATION_VERSION,
    },
    body: JSON.stringify({ token }),
  })
  // A token that Notion no longer knows counts as revoked, since nothing is left to end; a 400
  // with another code does not.
  return status === 200 || (status === 400 && fieldsOf(parsedJson(body)).code === 'invalid_grant')
}
