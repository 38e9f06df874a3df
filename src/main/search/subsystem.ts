import type { Subsystem } from '#main/runtime/requests.ts'
import type { SearchRequests } from './channels.ts'
import { listRequests } from './lists/listRequests.ts'

export const searchSubsystem: Subsystem<SearchRequests> = {
  requests: { ...listRequests },
}
