/**
 * Lists the languages on offer by code, English name and own name, and derives from the rows the
 * type of a valid code. Without `as const` each code would widen to string, and so would that
 * type. Rows follow the English label rather than the code, so 'de' (German) stands after 'fr-ca'.
 */
export const SUPPORTED_LOCALES = [
  { code: 'bg', label: 'Bulgarian', nativeLabel: 'Български' },
  { code: 'cs', label: 'Czech', nativeLabel: 'Čeština' },
  { code: 'da', label: 'Danish', nativeLabel: 'Dansk' },
  { code: 'nl', label: 'Dutch', nativeLabel: 'Nederlands' },
  { code: 'en', label: 'English', nativeLabel: 'English' },
  { code: 'fi', label: 'Finnish', nativeLabel: 'Suomi' },
  { code: 'fr', label: 'French', nativeLabel: 'Français' },
  { code: 'fr-ca', label: 'French (Canada)', nativeLabel: 'Français (Canada)' },
  { code: 'de', label: 'German', nativeLabel: 'Deutsch' },
  { code: 'hu', label: 'Hungarian', nativeLabel: 'Magyar' },
  { code: 'it', label: 'Italian', nativeLabel: 'Italiano' },
  { code: 'nb', label: 'Norwegian', nativeLabel: 'Norsk bokmål' },
  { code: 'pl', label: 'Polish', nativeLabel: 'Polski' },
  { code: 'pt', label: 'Portuguese', nativeLabel: 'Português' },
  { code: 'pt-br', label: 'Portuguese (Brazil)', nativeLabel: 'Português (Brasil)' },
  { code: 'ro', label: 'Romanian', nativeLabel: 'Română' },
  { code: 'es', label: 'Spanish', nativeLabel: 'Español' },
  { code: 'sv', label: 'Swedish', nativeLabel: 'Svenska' },
  { code: 'tr', label: 'Turkish', nativeLabel: 'Türkçe' },
  { code: 'uk', label: 'Ukrainian', nativeLabel: 'Українська' },
] as const

/**
 * Grows by itself with a new row above. Region codes are lower case: 'pt-br' fits, 'pt-BR' does
 * not compile.
 */
export type LocaleCode = (typeof SUPPORTED_LOCALES)[number]['code']
