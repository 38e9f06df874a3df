/*
 * Connects automation rules to the rest of the app: events that set off work come in through
 * `join`, and requests from a page through `requests`. Requests that change rules store them first
 * and then pass the answer through `announced`. Requests that run or preview a rule first get it
 * from `runnableRule` or `checkFolderRun`, which return either the stored rule or a string that
 * says why it may not run. Callers tell the two apart with `typeof`, so a refusal must stay a
 * plain string.
 */
import { scheduleSettleArrivals } from '#main/arrivals/arrivalSteps.ts'
import { onSignInPausesChanged } from '#main/connections/AccountSignInGate.ts'
import { networkMonitor } from '#main/connections/NetworkMonitor.ts'
import { guarded } from '#main/foundation/failures.ts'
import { parseMailboxId } from '#main/foundation/mailboxIds.ts'
import { onBodyArrivals } from '#main/intake/bodyArrivals.ts'
import { isLocalMailAccount } from '#main/localCopy/accounts/MailAccountDAO.ts'
import type { Subsystem } from '#main/runtime/requests.ts'
import { readFolder } from '#main/search/conditions/buildRuleContext.ts'
import { type AutomationRule, RUN_RULE_ON_MAILS_MAX } from '#main/search/shared/ruleTypes.ts'
import type { AutomationRequests, FolderRunRefusal, FolderRunRequest, RuleRefusal } from './channels.ts'
import { reportFolderRun } from './engine/actionNotices.ts'
import { retryDeferredActions } from './engine/deferredQueue.ts'
import { runRuleOnMails } from './engine/runRuleOnMails.ts'
import { previewRuleOnFolder } from './folderRun/folderPreview.ts'
import { runRuleOnFolder } from './folderRun/runRuleOnFolder.ts'
import { rulesNeedingAttentionNow } from './store/AutomationRuleAttentionDAO.ts'
import {
  deleteAllAutomationRules,
  deleteAutomationRule,
  getAutomationRuleById,
  insertAutomationRule,
  listAutomationRules,
  replaceAutomationRules,
} from './store/AutomationRuleDAO.ts'
import { ruleNamesMissingFolder } from './store/folderReferences.ts'
import { announceRulesChanged } from './store/ruleCache.ts'

export const automationSubsystem: Subsystem<AutomationRequests> = {
  join() {
    onBodyArrivals(scheduleSettleArrivals)
    // An account that takes mails again may be waited for.
    onSignInPausesChanged(retryDeferredActions)
  },

  requests: {
    'automation-rules:list': () => listAutomationRules(),
    'automation-rules:attention': () => rulesNeedingAttentionNow(),
    'automation-rules:replace': (_event, rules) => announced(replaceAutomationRules(rules)),
    'automation-rules:create': (_event, rule) => announced(insertAutomationRule(rule)),
    'automation-rules:delete': (_event, id) =>
      announced({ success: deleteAutomationRule(id), rules: listAutomationRules() }),
    'automation-rules:delete-all': () => announced({ deleted: deleteAllAutomationRules() }),

    'automation-rules:run-on-mails': (_event, { ruleId, mailPids }) => {
      // A refusal still carries all three counts, as zeros, so the answer has the same fields as
      // that of a run.
      const rule = runnableRule(ruleId)
      if (typeof rule === 'string') return { applied: 0, notMatched: 0, skipped: 0, reason: rule }
      // The list comes from a page, so its type is checked again here. `['12', 0, 1.5, 'x']`
      // becomes `[12]`, and anything but an array counts as empty.
      const pids = (Array.isArray(mailPids) ? mailPids : [])
        .map(Number)
        .filter(pid => Number.isInteger(pid) && pid > 0)
      // The limit is applied after the filter, so unusable entries take up no places. Pids beyond
      // it are not passed on.
      return runRuleOnMails(rule, pids.slice(0, RUN_RULE_ON_MAILS_MAX), { online: networkMonitor.isOnline })
    },
    'automation-rules:folder-preview': (_event, request) => {
      // A refusal names its reason, while an exception during the preview is turned into the
      // single error `failed`.
      const rule = checkFolderRun(request)
      if (typeof rule === 'string') return { error: rule }
      return guarded(
        'automation-rules:folder-preview failed:',
        () => previewRuleOnFolder(rule, request.mailboxId),
        { error: 'failed' as const },
      )
    },
    'automation-rules:run-on-folder': async (event, request) => {
      // Each answer repeats the job id, so that the page can match it to its request. An empty id
      // is refused before any rule is looked up.
      const jobId = String(request.jobId ?? '')
      const rule = jobId ? checkFolderRun(request) : 'invalid'
      if (typeof rule === 'string') return { jobId, error: rule }
      const answer = await runRuleOnFolder(jobId, rule, request.mailboxId, request.previewId)
      // The run can outlast the page that asked for it. With that page gone nobody reads the
      // answer, so the result is reported separately.
      if (event.page.isDestroyed()) reportFolderRun(rule.name, answer)
      return answer
    },
  },
}

/**
 * The argument is evaluated before the call, so the change is already stored when it is announced,
 * and a store that throws announces nothing. For a deletion, the list in the answer is likewise
 * read after the rule has gone.
 */
function announced<Answer>(answer: Answer): Answer {
  announceRulesChanged()
  retryDeferredActions()
  return answer
}

/**
 * Gives the rule only if it is enabled and its folders exist. Unlike `checkFolderRun` it accepts a
 * rule without conditions, as the mails were named one by one.
 */
function runnableRule(ruleId: string): AutomationRule | RuleRefusal {
  const rule = getAutomationRuleById(ruleId)
  if (!rule) return 'not_found'
  if (!rule.enabled) return 'disabled'
  return ruleNamesMissingFolder(rule) ? 'missing_folder' : rule
}

/** The rule as it is stored; the page's copy plays no part. */
function checkFolderRun({ ruleId, mailboxId }: FolderRunRequest): AutomationRule | FolderRunRefusal {
  const rule = getAutomationRuleById(ruleId)
  if (!rule) return 'not_found'
  if (!rule.enabled) return 'disabled'
  // Without conditions it would take every mail, and stored mails keep no header block.
  if (rule.conditions.length === 0) return 'no_conditions'
  // Entries in `conditions` can be null, hence the optional access.
  if (rule.conditions.some(condition => condition?.field === 'full_headers')) return 'headers'
  if (ruleNamesMissingFolder(rule)) return 'missing_folder'
  const folder = parseMailboxId(mailboxId)
  // An id that cannot be parsed and a folder that cannot be read get the same refusal. The parsed
  // id is also needed for the account check that follows.
  if (!folder || !readFolder(mailboxId)) return 'mailbox'
  return isLocalMailAccount(folder.accountId) ? 'local' : rule
}
