import { handleRequest } from '#main/app/requests.ts'
import { BackoffManager } from './BackoffManager.ts'

export function registerBackoffIpc(): void {
  handleRequest('backoff:get-state', (_event, accountId) => BackoffManager.getState(accountId))
  handleRequest('backoff:get-all-states', () => Object.fromEntries(BackoffManager.getAllStates()))
  handleRequest('backoff:clear', (_event, accountId) => {
    BackoffManager.clearBackoff(accountId)
    return true
  })
  handleRequest('backoff:clear-all', () => {
    BackoffManager.clearAll()
    return true
  })
  handleRequest('backoff:is-in-backoff', (_event, accountId) => BackoffManager.isInBackoff(accountId))
  handleRequest('backoff:get-remaining-ms', (_event, accountId) =>
    BackoffManager.getRemainingBackoffMs(accountId),
  )
}
