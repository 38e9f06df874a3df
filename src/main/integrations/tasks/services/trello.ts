/*
 * Creates Trello cards from mails, optionally with the mail attached as a PDF, and reads boards,
 * lists and the member's name. Each request address is built by apiUrl, which adds the app key and
 * the user's token, so the header objects passed along stay empty. The token comes straight from
 * the settings, with no refresh step. The sign-in also uses fetchMemberName and passes a token
 * that is not stored yet.
 */
import { textOf } from '#main/connections/errorFields.ts'
import { truncateWithEllipsis } from '#main/foundation/cutText.ts'
import { guarded } from '#main/foundation/failures.ts'
import { appEnv } from '#main/security/AppEnvironment.ts'
import type { ItemTexts, Named, TrelloBoard, TrelloTarget } from '../../channels.ts'
import { getConfig } from '../../configs.ts'
import { isSuccess } from '../../httpRequest.ts'
import { type ActionContext, actionFields, type IntegrationActionResult, notSetUp } from '../../provider.ts'
import { askService, callApi, serviceUrl, uploadPdf } from '../serviceRequests.ts'
import { connectedAs, notSignedIn, type TaskService, testWithToken } from '../taskService.ts'
import { generateEmailPdf } from '../texts/mailPdf.ts'
import { itemTitle, mailDescription } from '../texts/mailTexts.ts'

const MAX_DESCRIPTION = 16_384

const settings = () => getConfig('trello').settings
/**
 * Cuts an entry down to these two fields, so nothing else in Trello's answer reaches the callers.
 */
const named = ({ id, name }: Named) => ({ id, name })

/** Trello takes the credentials in the address, which therefore belongs in no log. */
function apiUrl(path: string, token: string): URL {
  const url = serviceUrl('trelloApi', path)
  // Setting the parameters on the parsed address keeps a query that the path already has, such as
  // the filter and fields of the list requests.
  url.searchParams.set('key', appEnv('TRELLO_API_KEY'))
  url.searchParams.set('token', token)
  return url
}

export const trelloService: TaskService = {
  name: 'Trello',
  description: 'Export emails to Trello boards as cards.',
  executeAction: (value, context) =>
    createTrelloCard(context, {
      listId: textOf(actionFields(value, 'listId').listId),
      attachPdf: settings().attachPdf,
    }),
  describeMail: context =>
    mailDescription(context, {
      includeBody: true,
      boldLabels: true,
      markdownLimit: settings().descriptionFormat === 'markdown' ? MAX_DESCRIPTION : null,
    }),
  testConnection: () =>
    testWithToken('Trello', settings().token, token => fetchMemberName(token).then(connectedAs)),
}

export async function createTrelloCard(
  context: ActionContext,
  card: TrelloTarget & ItemTexts,
): Promise<IntegrationActionResult> {
  const { token, defaultListId } = settings()
  // A list named by the caller wins over the default, and an empty one counts as not named. Both
  // checks below come before the description is built, so a setup that is not finished costs no
  // work.
  const idList = card.listId || defaultListId
  if (!token) return notSignedIn('Trello', settings())
  if (!idList) return notSetUp('No Trello list specified')
  const name = itemTitle(context, card)
  const desc = truncateWithEllipsis(
    card.description ?? (await trelloService.describeMail(context)),
    MAX_DESCRIPTION,
  )
  const fields = { name, desc, idList, pos: 'top' }
  // The id in the answer is needed for the attachment, so the card has to exist before the PDF is
  // sent.
  const { id } = await callApi<Named>(apiUrl('/1/cards', token), {}, fields, 'Failed to create card')
  // By now the card exists, so a PDF that cannot be made or uploaded is only logged and the result
  // is still a success. Reporting a failure would invite a second try and with it a second card.
  if (card.attachPdf) {
    await guarded('[trello] PDF attachment failed (card was still created):', async () => {
      const url = apiUrl(`/1/cards/${encodeURIComponent(id)}/attachments`, token)
      await uploadPdf(url, {}, await generateEmailPdf(context, name))
    })
  }
  return { success: true }
}

export async function fetchMemberName(token: string): Promise<string> {
  const url = apiUrl('/1/members/me?fields=fullName,username', token)
  const member = await callApi<{ fullName?: string; username: string }>(
    url,
    {},
    undefined,
    'Trello API error',
  )
  // An empty full name falls through to the username as well.
  return member.fullName || member.username
}

export async function getTrelloBoards(): Promise<TrelloBoard[]> {
  const boards = await list<Named & { lists?: Named[] }>(
    '/1/members/me/boards?filter=open&fields=name&lists=open&list_fields=name',
  )
  // Boards and their open lists arrive in one request. A board without the lists field gets an
  // empty array, so callers can go through it unchecked.
  return boards.map(board => ({ ...named(board), lists: (board.lists ?? []).map(named) }))
}

export async function getTrelloLists(boardId: string): Promise<Named[]> {
  return (await list<Named>(`/1/boards/${encodeURIComponent(boardId)}/lists?filter=open&fields=name`)).map(
    named,
  )
}

async function list<Entry>(path: string): Promise<Entry[]> {
  const { token } = settings()
  return token ? callApi(apiUrl(path, token), {}) : []
}

/** With 401 and 404 Trello says that it no longer knows the token. */
export async function revokeTrelloToken(token: string): Promise<boolean> {
  // The token appears twice: in the path as the thing to delete, and in the query as the
  // credential that permits it.
  const { status } = await askService(apiUrl(`/1/tokens/${encodeURIComponent(token)}`, token), {
    method: 'DELETE',
  })
  return isSuccess(status) || status === 401 || status === 404
}
