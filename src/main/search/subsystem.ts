/*
 * Joins the request handlers of the search features into one table keyed by request name. When two
 * of the spread tables share a name, the later one wins without an error. Statistics are adapted
 * here, because their function takes no event.
 */
import type { Subsystem } from '#main/runtime/requests.ts'
import type { SearchRequests } from './channels.ts'
import { listRequests } from './lists/listRequests.ts'
import { dashboardRequests } from './overview/dashboard.ts'
import { getStatisticsOverview } from './overview/statistics.ts'
import { queryRequests } from './query/queryRequests.ts'
import { savedSearchRequests } from './saved/savedSearches.ts'
import { searchHistoryRequests } from './saved/searchHistory.ts'
import { smartFolderRequests } from './smartFolders/smartFolderRequests.ts'

export const searchSubsystem: Subsystem<SearchRequests> = {
  requests: {
    ...listRequests,
    ...queryRequests,
    ...savedSearchRequests,
    ...searchHistoryRequests,
    ...smartFolderRequests,
    ...dashboardRequests,
    'statistics:overview': (_event, request) => getStatisticsOverview(request),
  },
}
