import { randomBytes } from 'node:crypto'
import { textOf } from '#main/connections/errorFields.ts'
import { settings } from '#main/foundation/settings.ts'
import { type HttpAnswer, type HttpRequest, httpRequest, isPutOff, isSuccess } from '../httpRequest.ts'

const IDLE_MS = 30_000
/** A hundred projects with their issue types, or databases with their columns, fit. */
const MAX_ANSWER_BYTES = 4 * 1024 * 1024
const MAX_EXCERPT = 200

const SERVERS = {
  trello: 'https://trello.com',
  trelloApi: 'https://api.trello.com',
  todoist: 'https://todoist.com',
  todoistApi: 'https://api.todoist.com',
  asana: 'https://app.asana.com',
  atlassianAuth: 'https://auth.atlassian.com',
  atlassianApi: 'https://api.atlassian.com',
  notion: 'https://api.notion.com',
}

/**
 * The setting `integrationServers.<name>` replaces a published address. It lies outside
 * `appSettings`, so that no page can send the tokens elsewhere.
 */
export function serviceUrl(server: keyof typeof SERVERS, path: string): URL {
  return new URL(path, textOf(settings().get(`integrationServers.${server}`)) || SERVERS[server])
}

export const bearer = (token: string) => ({ Authorization: `Bearer ${token}` })

export function askService(url: URL, request: Partial<HttpRequest>): Promise<HttpAnswer> {
  return httpRequest(url, {
    method: request.body === undefined ? 'GET' : 'POST',
    idleMs: IDLE_MS,
    maxBytes: MAX_ANSWER_BYTES,
    timeoutMessage: 'Request timed out',
    ...request,
  })
}

export class ServiceRefusal extends Error {
  readonly status: number
  readonly isUnsent: boolean

  constructor(label: string, { status, body }: HttpAnswer) {
    super(`${label} (${status}): ${body.slice(0, MAX_EXCERPT)}`)
    this.status = status
    // Out of service for a while, it has done nothing either.
    this.isUnsent = isPutOff(status) || status === 503
  }
}

/** A GET, or a POST of `json`. Throws a `ServiceRefusal`, which begins with `label`, for a status that is no success. */
export async function callApi<Answer>(
  url: URL,
  headers: Record<string, string>,
  json?: object,
  label = 'API error',
): Promise<Answer> {
  const answer = await askService(url, {
    headers: { Accept: 'application/json', ...(json && { 'Content-Type': 'application/json' }), ...headers },
    body: json && JSON.stringify(json),
  })
  if (!isSuccess(answer.status)) throw new ServiceRefusal(label, answer)
  if (answer.truncated) throw new Error('The answer of the service is too large')
  return JSON.parse(json ? answer.body.trim() || '{}' : answer.body)
}

export interface PdfFile {
  /** Only letters, digits, dots and dashes, since it goes into a header as it is. */
  name: string
  bytes: Uint8Array
}

export async function uploadPdf(url: URL, headers: Record<string, string>, file: PdfFile): Promise<void> {
  const boundary = `----Pendravell${randomBytes(16).toString('hex')}`
  const head = [
    `--${boundary}`,
    `Content-Disposition: form-data; name="file"; filename="${file.name}"`,
    'Content-Type: application/pdf',
  ]
  const answer = await askService(url, {
    headers: { ...headers, 'Content-Type': `multipart/form-data; boundary=${boundary}` },
    body: Buffer.concat([
      Buffer.from(`${head.join('\r\n')}\r\n\r\n`),
      file.bytes,
      Buffer.from(`\r\n--${boundary}--\r\n`),
    ]),
  })
  if (!isSuccess(answer.status)) throw new ServiceRefusal('Failed to attach file', answer)
}
