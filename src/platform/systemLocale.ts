import { outputOf } from './systems/scripts.ts'

/**
 * The language and region of the user's system. The browser waits for it at the start, and the rules of plurals tell it
 * without loading the names of months and days.
 */
export function systemLocale(): string {
  return (process.platform === 'darwin' && macLocale()) || new Intl.PluralRules().resolvedOptions().locale
}

/** A program started from the dock has no locale in its environment. Undefined where the user has chosen none. */
function macLocale(): string | undefined {
  return outputOf(['/usr/bin/defaults', ['read', '-g', 'AppleLocale']])
    ?.trim()
    .replace('_', '-')
    .replace(/@.*/, '')
}
