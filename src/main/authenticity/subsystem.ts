/*
 * Connects the authenticity features to the rest of the app: it answers their requests and
 * registers what they keep in the database. The handlers check or unpack the request and leave the
 * work to the DKIM, BIMI and phishing modules.
 */
import { registerDatabaseUser } from '#main/database/databaseUsers.ts'
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { answerOrFailure, guarded } from '#main/foundation/failures.ts'
import type { Subsystem } from '#main/runtime/requests.ts'
import { lookupBimiCacheOnly } from './bimi/BimiService.ts'
import { answerOf, ensureBimiCacheTable } from './bimi/bimiCache.ts'
import type { AuthenticityRequests } from './channels.ts'
import { forgetDkimResults, knownDkimResult, verifyDkimAgain } from './dkim/DkimVerifierService.ts'
import { ensureDkimDnsCacheTable } from './dkim/dkimKeys.ts'
import { getLinkOpenVerdict } from './phishing/linkOpenVerdict.ts'
import { analyzePhishing, shutdownPhishingWorker } from './phishing/PhishingAnalyzerService.ts'

/**
 * A DKIM request verifies anew only when again is exactly true; anything else gets the known
 * result. Requests are read with optional chaining, so a missing one reaches the services as
 * undefined instead of throwing here.
 */
export const authenticitySubsystem: Subsystem<AuthenticityRequests> = {
  requests: {
    'dkim:verify': (_event, request) =>
      request?.again === true ? verifyDkimAgain(request.mail_pid) : knownDkimResult(request?.mail_pid),
    'dkim:invalidate-cache': () =>
      answerOrFailure('[DKIM-Verifier] Cache invalidate error:', async () => {
        await forgetDkimResults()
        return { success: true }
      }),
    'bimi:lookup': (_event, request) => {
      // A missing, empty or non-text domain is answered with an error status and never reaches the
      // lookup.
      if (typeof request?.domain !== 'string' || !request.domain) return answerOf({ status: 'error' })
      return lookupBimiCacheOnly(request.domain)
    },
    'phishing:analyze': (_event, request) => analyzePhishing(request?.mailPid),
    'phishing:check-link': (_event, request) =>
      getLinkOpenVerdict(request?.href, request?.displayText, request?.mailPid),
    'phishing:invalidate-cache': async () => {
      await guarded('[phishing] Cache clear failed:', () => dbAsync.run('DELETE FROM phishing_cache'))
      return { ok: true }
    },
  },
  join() {
    // Each table name is paired with the function that ensures the table, and release shuts down
    // the phishing worker.
    registerDatabaseUser({
      release: shutdownPhishingWorker,
      tables: { dkim_dns_cache: ensureDkimDnsCacheTable, bimi_cache: ensureBimiCacheTable },
    })
  },
}
