import { createI18n } from 'vue-i18n'
import en from '#locales/en.json' with { type: 'json' }
import { variantOf } from '#main/foundation/format/localeFormats.ts'
import type { Translate } from '#main/i18n/mainI18n.ts'

const isProduction = import.meta.env.PROD

/**
 * Both sides of the app read one catalogue, so its texts must mean the same here as in the
 * main process: `{name}` is a placeholder, and no other character means anything.
 */
function compileMessage(message: unknown) {
  const text = String(message)
  const compiled = ({ named }: { named(name: string): unknown }) =>
    text.replace(/\{(\w+)\}/g, (placeholder, name: string) => String(named(name) ?? placeholder))
  return Object.assign(compiled, { source: text })
}

export const i18n = createI18n({
  legacy: false,
  locale: 'en',
  fallbackLocale: 'en',
  messages: { en },
  missingWarn: !isProduction,
  fallbackWarn: !isProduction,
  messageCompiler: compileMessage as never,
})

/** The text of a key in the page's language, with its placeholders filled. Views that use it follow the language. */
export const t = i18n.global.t as unknown as Translate

const catalogues = import.meta.glob<{ default: typeof en }>(['../locales/*.json', '!../locales/en.json'])

/** The languages that the pages can show, by their lower-case codes. */
export const LANGUAGES: readonly string[] = [
  'en',
  ...Object.keys(catalogues).map(path => path.replace(/.*\/|\.json$/g, '').toLowerCase()),
]

let wanted = 'en'

/** Loads the language's texts first; a language without a catalogue shows English. */
export async function showLanguage(code: string): Promise<void> {
  wanted = code
  const file = Object.keys(catalogues).find(path => path.toLowerCase().endsWith(`/${code}.json`))
  if (file) i18n.global.setLocaleMessage(code as 'en', (await catalogues[file]!()).default)
  if (wanted !== code) return
  i18n.global.locale.value = (file ? code : 'en') as 'en'
  document.documentElement.lang = variantOf(i18n.global.locale.value, navigator.languages)
}
