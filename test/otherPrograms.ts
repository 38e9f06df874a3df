// Small profiles of other mail programs. Python's plistlib and SQLite write the container formats.
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import type { TestContext } from 'node:test'
import Database from 'better-sqlite3-multiple-ciphers'
import type {
  ParsedAccount,
  ParsedRule,
  ProfileReader,
  ProfileScanResult,
} from '#main/migration/importModel.ts'

/** A temporary folder with these files, removed after the test. */
export function folderWith(t: TestContext, files: Record<string, string | Buffer>): string {
  const folder = mkdtempSync(join(tmpdir(), 'pendravell-profile-'))
  t.after(() => rmSync(folder, { recursive: true, force: true }))
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, name)), { recursive: true })
    writeFileSync(join(folder, name), content)
  }
  return folder
}

/** What plistlib writes for the variable `value`, which the Python statements must set. They can read `given`. */
export function pythonPlist(
  statements: string,
  format: 'BINARY' | 'XML' = 'BINARY',
  given: unknown = null,
): Buffer {
  const script = `import datetime, json, plistlib, sys
from plistlib import UID
given = json.load(sys.stdin)
${statements}
sys.stdout.buffer.write(plistlib.dumps(value, fmt=plistlib.FMT_${format}, sort_keys=False))`
  return execFileSync('/usr/bin/python3', ['-S', '-c', script], { input: JSON.stringify(given) })
}

export const plist = (value: unknown, format?: 'XML') => pythonPlist('value = given', format, value)

const ARCHIVER = `objects = ['$null']
def add(item):
    at = len(objects)
    objects.append(item)
    if isinstance(item, dict):
        objects[at] = {'NS.keys': [add(key) for key in item], 'NS.objects': [add(each) for each in item.values()]}
    elif isinstance(item, list):
        objects[at] = {'NS.objects': [add(each) for each in item]}
    return UID(at)
value = {'$archiver': 'NSKeyedArchiver', '$top': {'root': add(given)}, '$objects': objects}`

export const keyedArchive = (value: unknown) => pythonPlist(ARCHIVER, 'BINARY', value)

/** The file of a closed database in write-ahead mode. Each key is a table with its columns: "Rule (idx, name)". */
export function sqliteFile(tables: Record<string, unknown[][]>): Buffer {
  const folder = mkdtempSync(join(tmpdir(), 'pendravell-profile-'))
  const db = new Database(join(folder, 'db'))
  db.pragma('journal_mode = WAL')
  for (const [table, rows] of Object.entries(tables)) {
    db.exec(`CREATE TABLE ${table}`)
    for (const row of rows) db.prepare(`INSERT INTO ${table} VALUES (${row.map(() => '?')})`).run(row)
  }
  db.close()
  const bytes = readFileSync(join(folder, 'db'))
  rmSync(folder, { recursive: true })
  return bytes
}

function contentOf(folder: string): unknown[] {
  return readdirSync(folder, { withFileTypes: true }).map(entry => {
    const path = join(folder, entry.name)
    return [path, entry.isDirectory() ? contentOf(path) : entry.isFile() && readFileSync(path)]
  })
}

/** Scans a profile and fails if a file of the folder was changed, added or removed. */
export async function scanUntouched(
  reader: ProfileReader,
  folder: string,
  profile = '',
): Promise<ProfileScanResult> {
  const before = contentOf(folder)
  const scan = await reader.parseProfile(join(folder, profile))
  assert.deepEqual(contentOf(folder), before)
  return scan
}

/** An account's id, address, servers and sign-in on one line. */
export function accountLine(account: ParsedAccount): string {
  const { id, email, incomingServer, outgoingServer, isOAuth, oauthProvider, appPassword } = account
  const servers = [incomingServer, outgoingServer].map(
    ({ username, hostname, port, security }) => `${username} at ${hostname}:${port} ${security}`,
  )
  const signIn = isOAuth ? `oauth ${oauthProvider}` : appPassword ? 'app password' : 'password'
  return [id, email, ...servers, signIn].join(' | ')
}

export function conditionLines({
  matchMode,
  conditions,
}: Pick<ParsedRule, 'matchMode' | 'conditions'>): string[] {
  return [matchMode, ...conditions.map(({ field, operator, value }) => `${field}|${operator}|${value}`)]
}

export function actionLines({ actions }: Pick<ParsedRule, 'actions'>): string[] {
  return actions.map(({ type, value }) => (value === undefined ? type : `${type} ${value}`))
}
