/*
 * Builds findings that carry their text twice: as finished English, and as keys with parameters
 * from which it can be put into another language.
 */
import en from '#locales/en.json' with { type: 'json' }
import type { MessageKey } from '#main/i18n/mainI18n.ts'
import type { Finding } from './channels.ts'

function inEnglish(key: MessageKey, params: Record<string, string> = {}): string {
  const text = key.split('.').reduce<unknown>((branch, name) => (branch as Record<string, unknown>)[name], en)
  // A placeholder without a parameter stays as it is, braces included.
  return String(text).replace(/\{(\w+)\}/g, (placeholder, name: string) => params[name] ?? placeholder)
}

export function finding(
  severity: Finding['severity'],
  titleKey: MessageKey,
  detailKey: MessageKey,
  detailParams?: Record<string, string>,
): Finding {
  return {
    severity,
    title: inEnglish(titleKey),
    detail: inEnglish(detailKey, detailParams),
    titleKey,
    detailKey,
    detailParams,
  }
}
