/*
 * Holds what the pages do with automation rules: list them, change them, and run them on existing
 * mail. Changes go through one lock shared by all windows, so that reading the list and saving it
 * whole cannot interleave with another change. Both the editor for a new rule and the picker for
 * an existing one can end in the same run over chosen mails, which reports its result in a toast.
 */
import { defineAsyncComponent } from 'vue'
import { bulkSkipSentences } from '#main/foundation/skipReasons.ts'
import { type AutomationRule, RUN_RULE_ON_MAILS_MAX } from '#main/search/shared/ruleTypes.ts'
import { keepUnchanged } from '#pages/composables/unchangedRecords.ts'
import { showDialog } from '#pages/composables/useDialog.ts'
import { useQuery } from '#pages/composables/useQuery.ts'
import { useToast } from '#pages/composables/useToast.ts'
import { counted, formatCount } from '#pages/formats.ts'
import { t } from '#pages/i18n.ts'
import { allMailsOf, type CommandTarget } from '#pages/mailCommands/target.ts'
import { forgetUndoSteps } from '#pages/mailCommands/undoSteps.ts'
import type { RuleDraft, RuleSource } from './ruleDrafts.ts'

const RuleEditor = defineAsyncComponent(() => import('./RuleEditor.vue'))
const RulePicker = defineAsyncComponent(() => import('./RulePicker.vue'))
const FolderRunDialog = defineAsyncComponent(() => import('./FolderRunDialog.vue'))

/** Which existing mail a new rule is applied to. */
export type ApplyTo = 'nothing' | 'selection' | 'folder'

export function useRules() {
  const query = useQuery(
    async (): Promise<readonly AutomationRule[]> => {
      // This wait also lets `query` be assigned before the next line reads it, even if the
      // function is called at once.
      const fresh = await window.automationRulesAPI.list()
      return keepUnchanged(query.data.value, fresh)
    },
    { initial: [], staleOn: ['automation-rules-updated'] },
  )
  return query
}

/** For whatever changes a rule, in any window: some changes store the whole list as they have read it. */
export const inTurn = <T>(change: () => Promise<T>): Promise<T> =>
  navigator.locks.request('automation-rules', () => change())

/** Throws when it is not saved. */
export const changeRules = (change: (rules: AutomationRule[]) => AutomationRule[]) =>
  inTurn(async () => window.automationRulesAPI.saveAll(change(await window.automationRulesAPI.list())))

/** Returns a new one. */
export const editRule = (rule?: RuleDraft) => showDialog<{ rule: AutomationRule }>(RuleEditor, { rule })

export const runOverFolder = (rule: AutomationRule, mailboxId?: string) =>
  showDialog(FolderRunDialog, { rule, mailboxId })

/**
 * The editor's answer decides what follows; when it is dismissed, nothing does.
 */
export async function createRuleFromMail(source: RuleSource): Promise<void> {
  const created = await showDialog<{ rule: AutomationRule; applyTo: ApplyTo }>(RuleEditor, { source })
  if (!created) return
  if (created.applyTo === 'folder') await runOverFolder(created.rule, source.mailboxId)
  else if (created.applyTo === 'selection') await runOnMails(created.rule, source.mailPids ?? [])
  else useToast().success(t('ruleFromMail.created', { name: created.rule.name }))
}

export async function askAndRunRule(target: CommandTarget): Promise<void> {
  // Counted before the picker opens, so nobody chooses a rule in vain. Exactly the maximum is
  // still allowed.
  const pids = (await allMailsOf(target)).map(mail => mail.pid)
  if (pids.length === 0) return
  if (pids.length > RUN_RULE_ON_MAILS_MAX)
    return void useToast().warning(t('rules.onMails.tooMany', { max: RUN_RULE_ON_MAILS_MAX }))
  const rule = await showDialog<AutomationRule>(RulePicker, { count: pids.length })
  if (rule) await runOnMails(rule, pids)
}

async function runOnMails(rule: AutomationRule, mailPids: number[]): Promise<void> {
  const toast = useToast()
  // Happens before the run, so the steps are gone even when the run is then refused.
  forgetUndoSteps()
  const { applied, failed, undecided, skipped, skippedAccounts, reason } =
    await window.automationRulesAPI.runOnMails(rule.id, mailPids)
  // A refused run shows only its reason, not the counts.
  if (reason) return void toast.error(t(`rules.refused.${reason}`), rule.name)
  const summary = t('rules.onMails.matched', {
    applied: formatCount(applied),
    total: formatCount(mailPids.length),
  })
  // A count of 0 is falsy and drops out. With 3 of 5 applied, none failed and 2 skipped, the
  // summary is followed by the sentence on skipped mails alone.
  const problems = [
    failed && counted('rules.folderRun.failed', failed),
    undecided && counted('rules.undecided', undecided),
    skipped && counted('rules.onMails.skipped', skipped),
    ...bulkSkipSentences(skippedAccounts, t),
  ].filter(Boolean)
  // Any problem makes it a warning, even if mails were changed; without problems, 0 applied is
  // mere information.
  toast[problems.length > 0 ? 'warning' : applied > 0 ? 'success' : 'info'](
    [summary, ...problems].join(' '),
    rule.name,
  )
}
