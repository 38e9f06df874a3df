import { isRecord } from '#main/foundation/isRecord.ts'

type Settings = Record<string, unknown>
/** The path names the field, such as `endpoints[].headers`, and is fit for the log. */
type Replace = (secret: string, path: string) => string

interface SecretSpec {
  /** Settings whose text is a secret. */
  fields?: string[]
  /** Settings that hold a list of records with secrets in them; every value of a map is one. */
  lists?: Record<string, { fields: string[]; maps?: string[] }>
}

const GRANT: SecretSpec = { fields: ['token', 'refreshToken'] }

const SPECS = new Map<string, SecretSpec>([
  ['trello', GRANT],
  ['todoist', GRANT],
  ['notion', GRANT],
  ['asana', GRANT],
  ['jira', GRANT],
  ['caldav', { lists: { accounts: { fields: ['password'] } } }],
  ['webhooks', { lists: { endpoints: { fields: ['secret', 'url'], maps: ['headers'] } } }],
])

/** A copy of an integration's settings in which `replace` has been applied to every secret that is not empty. */
export function mapIntegrationSecrets(id: string, settings: Settings, replace: Replace): Settings {
  const spec = SPECS.get(id)
  if (!spec) return settings

  const mapped = replaceTexts(settings, spec.fields ?? [], replace)
  for (const [name, { fields, maps = [] }] of Object.entries(spec.lists ?? {})) {
    const entries = mapped[name]
    if (!Array.isArray(entries)) continue
    mapped[name] = entries.map((entry: unknown) => {
      if (!isRecord(entry)) return entry
      const copy = replaceTexts(entry, fields, (secret, field) => replace(secret, `${name}[].${field}`))
      for (const map of maps) {
        const values = copy[map]
        if (isRecord(values))
          copy[map] = replaceTexts(values, Object.keys(values), secret => replace(secret, `${name}[].${map}`))
      }
      return copy
    })
  }
  return mapped
}

function replaceTexts(record: Settings, names: string[], replace: Replace): Settings {
  const copy = { ...record }
  for (const name of names) {
    const value = copy[name]
    if (typeof value === 'string' && value !== '') copy[name] = replace(value, name)
  }
  return copy
}
