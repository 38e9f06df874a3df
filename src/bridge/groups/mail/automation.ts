/*
 * Builds the `automationRulesAPI` for mail pages. Plain methods go straight to their channels,
 * while the three that run or preview a rule take separate arguments and pack them into the one
 * object their channel expects.
 */
import type { Calls } from '../../calls.ts'

export function automationBridge({ request, subscription }: Calls) {
  const runOnMails = request('automation-rules:run-on-mails')
  const folderPreview = request('automation-rules:folder-preview')
  const runOnFolder = request('automation-rules:run-on-folder')

  return {
    automationRulesAPI: {
      list: request('automation-rules:list'),
      attention: request('automation-rules:attention'),
      saveAll: request('automation-rules:replace'),
      create: request('automation-rules:create'),
      delete: request('automation-rules:delete'),
      deleteAll: request('automation-rules:delete-all'),
      // The object's keys are part of the channel's contract, so renaming a parameter here also
      // renames what is sent.
      runOnMails: (ruleId: string, mailPids: number[]) => runOnMails({ ruleId, mailPids }),
      folderPreview: (ruleId: string, mailboxId: string) => folderPreview({ ruleId, mailboxId }),
      // `previewId` may be left out; the key is then still in the object, with the value
      // undefined.
      runOnFolder: (jobId: string, ruleId: string, mailboxId: string, previewId?: string) =>
        runOnFolder({ jobId, ruleId, mailboxId, previewId }),
      onUpdated: subscription('automation-rules-updated'),
    },
  }
}
