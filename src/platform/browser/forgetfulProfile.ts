import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

type Members = Record<string, unknown>

/**
 * Left to itself, the browser writes down what its user typed, the titles of all windows,
 * and at the end whole pages with the content of their fields, for anyone to read.
 */
const NO_MEMORY: Members = {
  autofill: { profile_enabled: false, credit_card_enabled: false },
  credentials_enable_service: false,
  history: { saving_disabled: true },
  // Holds the zoom levels.
  partition: undefined,
  // It would lay its offer over a window with mail in another language than its own.
  translate: { enabled: false },
}

/** Only while no browser uses the profile, for it writes the file itself. */
export function makeForgetful(profile: string, defaults: Members = {}): void {
  const folder = join(profile, 'Default')
  const file = join(folder, 'Preferences')
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  writeFileSync(file, JSON.stringify(merge({ ...defaults, ...read(file) }, NO_MEMORY)), { mode: 0o600 })
}

/** The browser starts again with a file that it cannot read, too. */
function read(file: string): Members {
  try {
    return Object(JSON.parse(readFileSync(file, 'utf8')))
  } catch {
    return {}
  }
}

function merge(members: Members, changes: Members): Members {
  const changed = Object.entries(changes).map(([name, value]) => [
    name,
    typeof value === 'object' ? merge(Object(members[name]), value as Members) : value,
  ])
  return { ...members, ...Object.fromEntries(changed) }
}
