/*
 * Joins the requests for bodies and newsletters into one subsystem; under a shared name, the
 * newsletter one wins.
 */
import type { Subsystem } from '#main/runtime/requests.ts'
import type { BodyRequests } from './channels.ts'
import { bodyRequests } from './fetch/bodyRequests.ts'
import { newsletterRequests } from './newsletters/newsletterRequests.ts'

export const bodiesSubsystem: Subsystem<BodyRequests> = {
  requests: { ...bodyRequests, ...newsletterRequests },
}
