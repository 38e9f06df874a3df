/*
 * Merges the certificate, file and authority handlers into one request table, and on joining
 * registers a database callback for `smime_trusted_cas`.
 */
import { registerDatabaseUser } from '#main/database/databaseUsers.ts'
import type { Subsystem } from '#main/runtime/requests.ts'
import type { SmimeRequests } from './channels.ts'
import { authorityRequests } from './requests/authorityRequests.ts'
import { certificateRequests } from './requests/certificateRequests.ts'
import { fileRequests } from './requests/fileRequests.ts'
import { seedSystemRootCAs } from './roots/trustedRoots.ts'

export const smimeSubsystem: Subsystem<SmimeRequests> = {
  requests: { ...certificateRequests, ...fileRequests, ...authorityRequests },
  join() {
    // The arrow function defers the seeding: joining only registers it.
    registerDatabaseUser({ tables: { smime_trusted_cas: () => seedSystemRootCAs() } })
  },
}
