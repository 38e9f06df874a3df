import { join } from 'node:path'
import { readBoundedText } from '../detection/fileProbes.ts'
import type { ServerSecurity } from '../importModel.ts'

export type PrefValue = string | number | boolean
export type Prefs = Map<string, PrefValue>
export type PrefRecord = Partial<Record<string, PrefValue>>

const PREF_LINE = /^user_pref\s*\(\s*"([^"]+)"\s*,(.*)\);?$/s
const ESCAPES: Record<string, string> = { n: '\n', r: '\r' }

export const readPrefs = (profilePath: string) => parsePrefs(readBoundedText(join(profilePath, 'prefs.js')))

/** Lines that are no whole pref are passed over. */
function parsePrefs(content: string): Prefs {
  const prefs: Prefs = new Map()
  for (const line of content.split('\n')) {
    const [, key, value = ''] = PREF_LINE.exec(line.trim()) ?? []
    if (key) prefs.set(key, parseValue(value.trim()))
  }
  return prefs
}

function parseValue(text: string): PrefValue {
  if (text === 'true' || text === 'false') return text === 'true'
  if (/^(["']).*\1$/s.test(text)) return unescapePrefString(text.slice(1, -1))
  return /^[+-]?\.?\d/.test(text) ? Number.parseFloat(text) : text
}

function unescapePrefString(body: string): string {
  return body.replace(/\\(u[\da-fA-F]{4}|x[\da-fA-F]{2}|["'\\nr])/g, (_all, code: string) =>
    code.length > 1 ? String.fromCharCode(Number.parseInt(code.slice(1), 16)) : (ESCAPES[code] ?? code),
  )
}

function grouped(prefs: Prefs, keyForm: RegExp): Map<string, PrefRecord> {
  const records = new Map<string, PrefRecord>()
  for (const [key, value] of prefs) {
    const [, id, property] = keyForm.exec(key) ?? []
    if (!id || !property) continue
    if (!records.has(id)) records.set(id, Object.create(null))
    records.get(id)![property] = value
  }
  return records
}

export const getMailServers = (prefs: Prefs) => grouped(prefs, /^mail\.server\.(server\d+)\.(.+)$/)
export const getSmtpServers = (prefs: Prefs) => grouped(prefs, /^mail\.smtpserver\.(smtp\d+)\.(.+)$/)
export const getIdentities = (prefs: Prefs) => grouped(prefs, /^mail\.identity\.(id\d+)\.(.+)$/)
export const getAccounts = (prefs: Prefs) => grouped(prefs, /^mail\.account\.(account\d+)\.(.+)$/)

/** Empty for a pref that is missing or no text. */
export const prefText = (value: PrefValue | undefined) => (typeof value === 'string' ? value : '')

/** "[ProfD]" stands for the profile's folder. Undefined for a pref of another form. */
export function pathFromProfile(profilePath: string, value: PrefValue | undefined): string | undefined {
  const path = prefText(value)
  return path.startsWith('[ProfD]') ? join(profilePath, path.slice('[ProfD]'.length)) : undefined
}

/** What the user changed later stands in the "real" prefs; the others only name the account's folder and its URLs. */
export function signInOf(server: PrefRecord): { host: string; username: string } {
  return {
    host: prefText(server.realhostname) || prefText(server.hostname),
    username: prefText(server.realuserName) || prefText(server.userName),
  }
}

/** The first is the account's own identity. */
export const identityIdsOf = (account: PrefRecord) =>
  prefText(account.identities)
    .split(',')
    .map(id => id.trim())

/** 1 is a former "STARTTLS when available", which Thunderbird itself turns into STARTTLS. */
export function convertSocketType(socketType: PrefValue | undefined): ServerSecurity {
  if (socketType === 3) return 'ssl'
  return socketType === 1 || socketType === 2 ? 'starttls' : 'none'
}
