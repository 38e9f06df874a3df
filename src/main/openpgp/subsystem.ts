/*
 * Merges the key and Autocrypt request handlers into one table; on a shared name, Autocrypt's
 * wins.
 */
import type { Subsystem } from '#main/runtime/requests.ts'
import { autocryptRequests } from './autocrypt/autocryptRequests.ts'
import type { PgpRequests } from './channels.ts'
import { keyRequests } from './keys/keyRequests.ts'

export const pgpSubsystem: Subsystem<PgpRequests> = {
  requests: { ...keyRequests, ...autocryptRequests },
}
