/*
 * Builds the page's `automationRulesAPI`: a method call goes out on the channel bound to that
 * method, and `onUpdated` takes a listener for changed rules. Arguments are not reshaped here, so
 * callers must already use the form the channel takes.
 */
import type { Calls } from '../calls.ts'

export function automationBridge({ request, subscription, allow }: Calls) {
  allow('automation-rules-updated')

  return {
    automationRulesAPI: {
      list: request('automation-rules:list'),
      attention: request('automation-rules:attention'),
      saveAll: request('automation-rules:replace'),
      create: request('automation-rules:create'),
      delete: request('automation-rules:delete'),
      deleteAll: request('automation-rules:delete-all'),
      runOnMails: request('automation-rules:run-on-mails'),
      folderPreview: request('automation-rules:folder-preview'),
      runOnFolder: request('automation-rules:run-on-folder'),
      onUpdated: subscription('automation-rules-updated'),
    },
  }
}
