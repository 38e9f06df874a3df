import { onLocaleChange } from '#main/i18n/mainI18n.ts'
import type { AppWindow } from '#platform/types.ts'

const MAX_SUBJECT_LENGTH = 120
/** With these a subject could reorder the title around it. */
const BIDI_CONTROL_CHARS = /[\u202a-\u202e\u2066-\u2069\u200e\u200f\u061c]/g

/** The subject takes the place of the fallback: docks cut titles short, and windows must differ in their first words. */
export function buildWindowTitle(appName: string, fallback: string, rawSubject: unknown): string {
  return `${appName}: ${sanitizeWindowTitleSubject(rawSubject) || fallback}`
}

export function retitleOnLocaleChange(window: AppWindow, title: () => string): void {
  const stop = onLocaleChange(() => window.setTitle(title()))
  window.once('closed', stop)
}

function sanitizeWindowTitleSubject(raw: unknown): string {
  const text = String(raw ?? '')
    .normalize('NFC')
    .replace(BIDI_CONTROL_CHARS, '')
    .replace(/[\u0000-\u001f\u007f]+/g, ' ')
    .replace(/\s{2,}/g, ' ')
    .trim()
  return text.length > MAX_SUBJECT_LENGTH ? `${text.slice(0, MAX_SUBJECT_LENGTH - 1).trimEnd()}…` : text
}
