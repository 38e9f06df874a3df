/*
 * Answers the import requests: choosing a file, previewing it, committing or aborting the import,
 * and fetching contacts from a cloud service into a temporary CSV. The parse, commit and fetch
 * handlers run their work through orError, so that a rejection comes back as an answer with an
 * `error` text. A parse or commit that arrives without a session id gets one made from the current
 * time.
 */
import { existsSync } from 'node:fs'
import { stat } from 'node:fs/promises'
import { basename, extname } from 'node:path'
import { errorMessage, guarded } from '#main/foundation/failures.ts'
import { t } from '#main/i18n/mainI18n.ts'
import type { Handlers } from '#main/runtime/requests.ts'
import { dialogs } from '#platform/dialogs.ts'
import { writeTempCsv } from './cloud/cloudBook.ts'
import { googleContacts } from './cloud/google.ts'
import { icloudContacts } from './cloud/icloud.ts'
import { microsoftContacts } from './cloud/microsoft.ts'
import { abortImport, commitImport, parseImportFile } from './importFile.ts'

export const importRequests = {
  'contacts:choose-import-file': () => guarded('contacts:choose-import-file failed', chooseImportFile, null),
  'contacts:parse-import-file': (_event, { filePath, sessionId }) =>
    orError('Parse failed', async () => ({
      preview: await parseImportFile(existing(filePath), sessionId || `parse-${Date.now()}`),
    })),
  'contacts:commit-import': (_event, request) =>
    orError('Import failed', async () => {
      // Checked inside the async callback, so that a missing file becomes a rejection, which
      // orError can turn into an answer.
      existing(request.filePath)
      return { result: await commitImport(request, request.sessionId || `commit-${Date.now()}`) }
    }),
  'contacts:abort-import': (_event, { sessionId }) => ({ ok: abortImport(sessionId) }),
  'contacts:cloud:fetch-google': (_event, { accessToken }) =>
    accessToken
      ? orError('Failed to fetch Google contacts', () => writeTempCsv('google', googleContacts(accessToken)))
      : { error: 'Missing Google access token' },
  'contacts:cloud:fetch-microsoft': (_event, { accessToken }) =>
    accessToken
      ? orError('Failed to fetch Microsoft contacts', () =>
          writeTempCsv('microsoft', microsoftContacts(accessToken)),
        )
      : { error: 'Missing Microsoft access token' },
  'contacts:cloud:fetch-icloud': (_event, { appleId, appPassword }) =>
    appleId?.trim() && appPassword
      ? orError('Failed to fetch iCloud contacts', () =>
          writeTempCsv('icloud', icloudContacts(appleId.trim(), appPassword)),
        )
      : { error: 'Missing Apple ID or app-specific password' },
} satisfies Handlers

function orError<Answer>(
  whenEmpty: string,
  work: () => Promise<Answer>,
): Promise<Answer | { error: string }> {
  // Catches rejections only: a `work` that throws before it returns its promise throws out of
  // orError too.
  return work().catch(error => ({ error: errorMessage(error, whenEmpty) }))
}

function existing(filePath: string): string {
  if (!existsSync(filePath)) throw new Error(`File not found: ${filePath}`)
  return filePath
}

async function chooseImportFile() {
  const filters = [
    { name: t('contactImport.contactFiles'), extensions: ['csv', 'vcf', 'vcard', 'ldif', 'ldf'] },
    { name: t('contactImport.allFiles'), extensions: ['*'] },
  ]
  // A dialog answer of null and an empty list both leave `filePath` undefined, and the request
  // then answers null.
  const [filePath] = (await dialogs.showOpen({ title: t('contactImport.chooseFile'), filters })) ?? []
  if (!filePath) return null
  const { size } = await stat(filePath)
  // `Team.CSV` gives `csv`, in lower case and without the dot; a name without an extension gives
  // an empty string.
  return { filePath, filename: basename(filePath), size, ext: extname(filePath).slice(1).toLowerCase() }
}
