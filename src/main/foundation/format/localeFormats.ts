import { LRUCache } from '../LRUCache.ts'

/**
 * Locale formatters are costly to build, so one is kept for each locale and set
 * of options. A change of the app's language needs no clearing: it asks under
 * other keys.
 */
const dateTimeFormats = new LRUCache<string, Intl.DateTimeFormat>(256)
const numberFormats = new LRUCache<string, Intl.NumberFormat>(64)
/** In January and in July, which tells nearly all time zones apart. */
const PROBES = [0, 6].map(month => new Date(2025, month))
let zoneOfFormats = currentZone()
const canonicalLocales = new LRUCache<string, string>(128)

/** A time of day as the language writes it: with "2-digit" minutes, "02:05" would lose its zero. */
export const CLOCK = { hour: 'numeric', minute: 'numeric' } as const

/** The locale for dates and numbers: the system's own variant of the app's language, where it has one. */
export function variantOf(language: string, systemLocales: readonly string[]): string {
  return systemLocales.find(tag => `${tag}-`.toLowerCase().startsWith(`${language}-`)) ?? language
}

/** The empty text for what is no valid date. */
export function formatLocaleDateTime(
  value: Date | number | string | null | undefined,
  locale: string | null | undefined,
  options?: Intl.DateTimeFormatOptions,
): string {
  const date = new Date(value ?? Number.NaN)
  return Number.isNaN(date.getTime()) ? '' : getDateTimeFormat(locale, options).format(date)
}

/** Another value once the computer has another time zone. */
export function currentZone(): number {
  return PROBES[0]!.getTimezoneOffset() * 10_000 + PROBES[1]!.getTimezoneOffset()
}

function getDateTimeFormat(
  locale: string | null | undefined,
  options?: Intl.DateTimeFormatOptions,
): Intl.DateTimeFormat {
  // A format keeps the time zone that it was made in.
  const zone = currentZone()
  if (zone !== zoneOfFormats) dateTimeFormats.clear()
  zoneOfFormats = zone
  return cached(dateTimeFormats, locale, options, tags => new Intl.DateTimeFormat(tags, options))
}

export function getNumberFormat(
  locale: string | null | undefined,
  options?: Intl.NumberFormatOptions,
): Intl.NumberFormat {
  return cached(numberFormats, locale, options, tags => new Intl.NumberFormat(tags, options))
}

function cached<F>(
  formats: LRUCache<string, F>,
  locale: string | null | undefined,
  options: object | undefined,
  make: (tags: string[]) => F,
): F {
  const tag = canonicalizeIntlLocale(locale)
  const key = `${tag}|${optionsKey(options)}`
  let format = formats.get(key)
  if (!format) {
    // English, not the system's language, for a tag that has no locale data.
    format = make([tag, 'en'])
    formats.set(key, format)
  }
  return format
}

function canonicalizeIntlLocale(locale: string | null | undefined): string {
  const text = (locale || 'en').trim().replace('_', '-')
  let tag = canonicalLocales.get(text)
  if (!tag) {
    tag = canonicalTag(text)
    canonicalLocales.set(text, tag)
  }
  return tag
}

function canonicalTag(text: string): string {
  try {
    return Intl.getCanonicalLocales(text)[0] ?? 'en'
  } catch {
    return 'en'
  }
}

/** Lists ask for every row with the same object. */
const optionsKeys = new WeakMap<object, string>()

function optionsKey(options: object = {}): string {
  let key = optionsKeys.get(options)
  if (key === undefined) {
    key = Object.entries(options)
      .filter(([, value]) => value !== undefined && value !== null)
      .map(([name, value]) => `${name}=${value};`)
      .sort()
      .join('')
    optionsKeys.set(options, key)
  }
  return key
}
