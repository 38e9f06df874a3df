/*
 * Joins the request handlers for settings, tasks and CalDAV into one subsystem, and has grant
 * expiries pulled back when the clock steps back.
 */
import type { Subsystem } from '#main/runtime/requests.ts'
import type { IntegrationRequests } from './channels.ts'
import { caldavRequests } from './requests/caldavRequests.ts'
import { settingsRequests } from './requests/settingsRequests.ts'
import { taskRequests } from './requests/taskRequests.ts'
import { pullGrantExpiriesBack } from './tasks/signIn/grantRefresh.ts'

export const integrationsSubsystem: Subsystem<IntegrationRequests> = {
  requests: { ...settingsRequests, ...taskRequests, ...caldavRequests },
  onClockStepBack: pullGrantExpiriesBack,
}
