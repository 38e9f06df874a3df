import { readFileSync } from 'node:fs'
import type { LocaleCode } from '#locales/supportedLocales.ts'
import { guarded } from '#main/foundation/failures.ts'
import { resolveAssetPath } from './developmentRun.ts'

/** Nothing for a file that can't be read; its language then shows English. */
export function readCatalogueFile(code: LocaleCode): object | undefined {
  const name = code.replace(/-.*/, region => region.toUpperCase())
  return guarded(
    `The texts of "${code}" could not be read:`,
    () => JSON.parse(readFileSync(resolveAssetPath('locales', `${name}.json`), 'utf8')) as object,
  )
}
