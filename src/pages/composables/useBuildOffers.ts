import { useQuery } from './useQuery.ts'

/** What this build has an address or a registration for; nothing else may be offered. */
export function useBuildOffers() {
  const initial = { google: false, microsoft: false, zoom: false, updates: false }
  return useQuery(() => window.channelAPI.invoke('app:get-build-offers'), { initial }).data
}
