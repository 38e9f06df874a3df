import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { guarded } from '#main/foundation/failures.ts'
import type { Handlers } from '#main/runtime/requests.ts'
import { app } from '#platform/app.ts'
import type { LicensedPackage } from './channels.ts'

export const licenseRequests = {
  'third-party-licenses:get-all': () => guarded('third-party-licenses:get-all error:', readLicenses, null),
} satisfies Handlers

/** The build writes the list. It is read again each time, since it is large and rarely looked at. */
async function readLicenses(): Promise<LicensedPackage[]> {
  return JSON.parse(await readFile(join(app.appPath, 'dist', 'third-party-licenses.json'), 'utf8')).packages
}
