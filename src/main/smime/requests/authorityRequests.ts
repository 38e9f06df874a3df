/*
 * Lists, adds, removes, switches and resets the certificate authorities that are kept as trusted.
 * After one is added or switched on or off, the collected certificates are evaluated again, once
 * the store already holds the new state.
 */
import type { Handlers } from '#main/runtime/requests.ts'
import { analyzeCertificate } from '../certificates/SmimeX509.ts'
import {
  insertTrustedCA,
  listTrustedCAs,
  removeAllTrustedCAs,
  setTrustedCAEnabled,
} from '../certificates/TrustedCADAO.ts'
import { reevaluateCollectedCertificates, removeAuthority, seedSystemRootCAs } from '../roots/trustedRoots.ts'
import { fileOf, idOf } from './payloads.ts'

export const authorityRequests = {
  'smime:list-trusted-cas': (_event, request) => listTrustedCAs(request?.onlyEnabled),
  'smime:add-trusted-ca': async (_event, request) => {
    const facts = analyzeCertificate(await fileOf(request))
    const id = insertTrustedCA({ ...facts, source: request.source || 'manual', distrust_after: null })
    reevaluateCollectedCertificates()
    return { ok: true, id }
  },
  'smime:remove-trusted-ca': (_event, request) => {
    removeAuthority(idOf(request))
    return { ok: true }
  },
  'smime:set-trusted-ca-enabled': (_event, request) => {
    // A request without the enabled field switches the authority off.
    setTrustedCAEnabled(idOf(request), Boolean(request.enabled))
    reevaluateCollectedCertificates()
    return { ok: true }
  },
  'smime:restore-default-cas': async () => ({ ok: true, ...(await seedSystemRootCAs({ force: true })) }),
  'smime:factory-reset-cas': async () => {
    // Removal has to come first: in the other order the freshly seeded authorities would be
    // deleted too.
    const removed = removeAllTrustedCAs()
    return { ok: true, removed, ...(await seedSystemRootCAs({ force: true })) }
  },
} satisfies Handlers
