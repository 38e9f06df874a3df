import { networkMonitor } from '#main/connections/NetworkMonitor.ts'
import type { Handlers } from '#main/runtime/requests.ts'

export const networkRequests = {
  'network:status': () => ({
    isOnline: networkMonitor.isOnline,
    lastCheck: networkMonitor.lastCheck,
  }),
  'network:check-now': async () => ({ isOnline: await networkMonitor.checkNow() }),
} satisfies Handlers
