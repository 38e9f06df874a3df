/*
 * Words the problems, time limits and placeholders that the integration forms show.
 */
import type { UnsavedEntry } from '#main/integrations/channels.ts'
import { t } from '#pages/i18n.ts'

/**
 * The order decides: an entry lacking both name and password is told about the name.
 */
const PROBLEMS = ['name', 'url', 'urlInvalid', 'command', 'serverUrl', 'username', 'password'] as const

/** Why an entry was not saved; nothing when it was. */
export function problemOf(id: string, unsaved: UnsavedEntry[] | null): string | undefined {
  const problems = unsaved?.find(entry => entry.id === id)?.problems
  // A list without this entry means it was saved; null means nothing was, and gives the `other`
  // text.
  if (unsaved && !problems) return undefined
  return t(`integrations.problems.${PROBLEMS.find(name => problems?.includes(name)) ?? 'other'}`)
}

export function timeLimitOptions(seconds: number[], currentMs: number) {
  const limits = new Set([...seconds.map(count => count * 1000), currentMs].sort((a, b) => a - b))
  return [...limits].map(value => ({ value, label: t('integrations.seconds', { count: value / 1000 }) }))
}

export const placeholders = (names: string[]): string => names.map(name => `{{${name}}}`).join(' ')
