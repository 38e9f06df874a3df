/*
 * Writes counts, sizes and days the way the page's language and the system's languages ask for.
 * The locale is worked out anew on every call.
 */
import { formatByteSize } from '#main/foundation/format/ByteSize.ts'
import { formatLocaleDateTime, getNumberFormat, variantOf } from '#main/foundation/format/localeFormats.ts'
import type { MessageKey } from '#main/i18n/mainI18n.ts'
import { i18n, t } from './i18n.ts'

/**
 * Keeps a stem only if both forms exist: `mailsOne` with `mailsMany` gives `mails`, while
 * `mailsOne` alone gives never.
 */
type Stem<Key> = Key extends `${infer Name}One` ? (`${Name}Many` extends MessageKey ? Name : never) : never

export const formatLocale = (): string => variantOf(i18n.global.locale.value, navigator.languages)

export const formatCount = (count: number): string => getNumberFormat(formatLocale()).format(count)

/** The text `…One` or `…Many` of a key, with `{count}` filled. */
export function counted(key: Stem<MessageKey>, count: number, params: Record<string, string> = {}): string {
  const translate = t as (key: string, params: object) => string
  // Only 1 takes `One`, so 0 reads as `Many`. The formatted count stands last and wins over one in
  // `params`.
  return translate(`${key}${count === 1 ? 'One' : 'Many'}`, { ...params, count: formatCount(count) })
}

export const formatSize = (bytes: number): string =>
  formatByteSize(bytes, formatLocale(), window.channelAPI.byteUnits ?? 'gnome')

export const formatDay = (moment: Date | number | string): string =>
  formatLocaleDateTime(moment, formatLocale(), { dateStyle: 'medium' })
