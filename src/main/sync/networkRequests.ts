import { networkMonitor } from '#main/connections/NetworkMonitor.ts'
import type { Handlers } from '#main/runtime/requests.ts'

export const networkStatus = () => {
  const { isOnline, wantsSignIn, lastCheck } = networkMonitor
  return { isOnline, wantsSignIn, lastCheck }
}

export const networkRequests = {
  'network:status': networkStatus,
  'network:check-now': async () => {
    await networkMonitor.lookCloser()
    return networkStatus()
  },
} satisfies Handlers
