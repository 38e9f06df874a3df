import { open, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { getAppTempDir } from '#main/attachments/AppTempDir.ts'
import { errorMessage } from '#main/foundation/failures.ts'
import { type HttpAnswer, type HttpRequest, httpRequest, isSuccess } from '#main/integrations/httpRequest.ts'
import { NATIVE_HEADERS, type NativeEntry, nativeCsvLine } from '../../export/nativeCsv.ts'
import { trimOrNull } from '../../shared/contactInput.ts'
import type { FetchedBook } from '../channels.ts'

// What the cloud address books share. Credentials serve the one fetch and are neither stored nor logged.

const IDLE_MS = 30_000
const MAX_ANSWER_BYTES = 128 * 1024 * 1024
const MAX_DETAIL_LENGTH = 200

/** Writes the pages as they arrive. After a failure no file is left. */
export async function writeTempCsv(
  service: string,
  pages: AsyncIterable<NativeEntry[]>,
): Promise<FetchedBook> {
  const filePath = join(getAppTempDir('contact-imports'), `${service}-contacts-${Date.now()}.csv`)
  const book = { filePath, written: 0, fetched: 0 }
  const file = await open(filePath, 'wx', 0o600)
  try {
    await file.writeFile(`${NATIVE_HEADERS}\n`)
    for await (const entries of pages) {
      const kept = entries.filter(({ name, emails }) => name || emails.length > 0)
      await file.writeFile(kept.map(entry => `${nativeCsvLine(entry)}\n`).join(''))
      book.fetched += entries.length
      book.written += kept.length
    }
    await file.close()
    return book
  } catch (error) {
    await file.close().catch(() => {})
    await rm(filePath).catch(() => {})
    throw error
  }
}

export async function ask(
  service: string,
  url: URL,
  request: Pick<HttpRequest, 'method' | 'headers' | 'body'>,
): Promise<HttpAnswer> {
  const limits = {
    maxBytes: MAX_ANSWER_BYTES,
    idleMs: IDLE_MS,
    timeoutMessage: `${service} request timed out`,
  }
  const answer = await httpRequest(url, { ...request, ...limits })
  if (answer.truncated) throw new Error(`${service}: the answer is too large`)
  return answer
}

export function statusError(service: string, { status, body }: HttpAnswer): Error {
  let detail: unknown
  try {
    detail = JSON.parse(body)?.error?.message
  } catch {
    detail = body.slice(0, MAX_DETAIL_LENGTH)
  }
  return new Error(`${service} HTTP ${status}${detail ? `: ${detail}` : ''}`)
}

export async function getJson<Body>(
  service: string,
  url: URL,
  accessToken: string,
  more = {},
): Promise<Body> {
  const headers = { Authorization: `Bearer ${accessToken}`, Accept: 'application/json', ...more }
  const answer = await ask(service, url, { method: 'GET', headers })
  if (!isSuccess(answer.status)) throw statusError(service, answer)
  try {
    return JSON.parse(answer.body)
  } catch (error) {
    throw new Error(`${service}: invalid JSON (${errorMessage(error)})`)
  }
}

export function nameOf(displayName?: string, ...parts: (string | undefined)[]): string {
  return trimOrNull(displayName) ?? parts.filter(Boolean).join(' ').trim()
}
