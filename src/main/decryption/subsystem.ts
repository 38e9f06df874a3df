/*
 * Bundles the request handlers for encrypted and signed mail into one runtime subsystem.
 */
import type { Subsystem } from '#main/runtime/requests.ts'
import type { DecryptionRequests } from './channels.ts'
import { cryptoRequests } from './cryptoRequests.ts'

export const decryptionSubsystem: Subsystem<DecryptionRequests> = { requests: cryptoRequests }
