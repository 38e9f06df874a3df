import en from '#locales/en.json' with { type: 'json' }
import type { Placeholders } from '#locales/placeholders.ts'
import { type LocaleCode, SUPPORTED_LOCALES } from '#locales/supportedLocales.ts'
import { variantOf } from '#main/foundation/format/localeFormats.ts'

type Catalogue = typeof en

type KeysOf<Node> = {
  [Name in keyof Node & string]: Node[Name] extends string ? Name : `${Name}.${KeysOf<Node[Name]>}`
}[keyof Node & string]

/** The dotted key of a text, such as `common.cancel`. */
export type MessageKey = KeysOf<Catalogue>

/** How the keys of one group go on behind its name, for keys that are put together at run time. */
export type KeyEnding<Group extends string, Key = MessageKey> = Key extends `${Group}${infer Ending}`
  ? Ending
  : never

export type MessageParams = Readonly<Record<string, string | number>>

type PlaceholdersOf<Key> = Key extends keyof Placeholders ? Placeholders[Key] : never

/** A key that is only known at run time (`string`, or any `MessageKey`) is taken as it comes. */
type IsOpen<Key> = string extends Key ? true : MessageKey extends Key ? true : false

type CheckedKey<Key> = string extends Key ? Key : Key extends MessageKey | undefined ? Key : never

type ParamsFor<Key> =
  IsOpen<Key> extends true
    ? [params?: MessageParams]
    : [PlaceholdersOf<Key>] extends [never]
      ? [params?: MessageParams]
      : [params: Readonly<Record<PlaceholdersOf<Key>, string | number>> & MessageParams]

/** `t` as it is handed to text builders that do not import it. */
export type Translate = typeof t

type ReadCatalogue = (code: LocaleCode) => object | undefined

/** Only the languages that were chosen in this run. */
const messages = new Map<LocaleCode, object | undefined>([['en', en]])
let readCatalogue: ReadCatalogue | null = null

/** Without it every language shows the English texts. The pages load their catalogues themselves. */
export function provideCatalogues(read: ReadCatalogue): void {
  readCatalogue = read
}

/** The spell checker has no Finnish dictionary, so Finnish has no entry. */
const SPELLCHECK_LANG_MAP: Partial<Record<LocaleCode, string>> = {
  bg: 'bg',
  cs: 'cs',
  da: 'da',
  nl: 'nl',
  en: 'en-US',
  fr: 'fr',
  'fr-ca': 'fr',
  de: 'de',
  hu: 'hu',
  it: 'it',
  nb: 'nb',
  pl: 'pl',
  pt: 'pt-BR',
  'pt-br': 'pt-BR',
  ro: 'ro',
  es: 'es',
  sv: 'sv',
  tr: 'tr',
  uk: 'uk',
}

let currentLocale: LocaleCode = 'en'

export function getLocale(): LocaleCode {
  return currentLocale
}

let systemTag = ''

/** For dates and numbers, as the pages write them. */
export const formatLocale = (): string => variantOf(currentLocale, [systemTag])

const localeListeners = new Set<() => void>()

/** Returns the function that ends the listening. */
export function onLocaleChange(listener: () => void): () => void {
  localeListeners.add(listener)
  return () => void localeListeners.delete(listener)
}

/**
 * Takes the user's stored choice if it is supported, else the system's language, else English.
 * What is already on the screen keeps its language; menus have to be built again.
 */
export function setLocale(code?: string, systemLocale?: string): LocaleCode {
  const before = currentLocale
  systemTag = withoutCharset(systemLocale).replaceAll('_', '-')
  currentLocale = supportedLocale(code) ?? resolveOSLocale(systemLocale) ?? 'en'
  if (readCatalogue && !messages.has(currentLocale)) messages.set(currentLocale, readCatalogue(currentLocale))
  if (currentLocale !== before) for (const listener of localeListeners) listener()
  return currentLocale
}

function supportedLocale(code: string | undefined): LocaleCode | undefined {
  const normalized = code?.toLowerCase().replaceAll('_', '-')
  return SUPPORTED_LOCALES.find(locale => locale.code === normalized)?.code
}

/** The supported locale closest to what the operating system reports, such as `de_DE.UTF-8`. */
export function resolveOSLocale(systemLocale?: string): LocaleCode | undefined {
  const tag = withoutCharset(systemLocale)
  return supportedLocale(tag) ?? supportedLocale(tag.split(/[-_]/)[0])
}

const withoutCharset = (systemLocale = ''): string => systemLocale.split('.')[0]!

export function mapAppLocaleToSpellcheckLang(code?: string): string | undefined {
  const locale = supportedLocale(code)
  return locale && SPELLCHECK_LANG_MAP[locale]
}

/**
 * The text in the current language, else in English, else the key itself.
 * No key (a reason without a text of its own) gives the empty text.
 */
export function t<const Key extends string | undefined>(
  key: Key & CheckedKey<Key>,
  ...[params]: ParamsFor<Key>
): string {
  if (key === undefined) return ''
  const text = lookup(messages.get(currentLocale), key) ?? lookup(en, key) ?? key
  return params ? interpolate(text, params) : text
}

function lookup(catalogue: object | undefined, key: string): string | undefined {
  let node: unknown = catalogue
  for (const name of key.split('.')) {
    if (typeof node !== 'object' || node === null || !Object.hasOwn(node, name)) return undefined
    node = (node as Record<string, unknown>)[name]
  }
  return typeof node === 'string' ? node : undefined
}

function interpolate(text: string, params: MessageParams): string {
  return text.replace(/\{(\w+)\}/g, (placeholder, name: string) =>
    Object.hasOwn(params, name) ? String(params[name]) : placeholder,
  )
}
