import type { Connection } from './connection.ts'
import { db } from './sqliteDatabase.ts'

/**
 * What the database has to remember of itself from one run to the next: texts, each under a name that its writer
 * chooses. The table is called after its first user.
 */
export function readNote(name: string, conn: Connection = db): string | undefined {
  return conn.prepare<[string], string>('SELECT value FROM tag_keyword_meta WHERE key = ?').pluck().get(name)
}

/** Null takes the note out. */
export function writeNote(name: string, text: string | null, conn: Connection = db): void {
  if (text === null) conn.prepare('DELETE FROM tag_keyword_meta WHERE key = ?').run(name)
  else conn.prepare('INSERT OR REPLACE INTO tag_keyword_meta (key, value) VALUES (?, ?)').run(name, text)
}

/** Reads the note and takes it out, for what is to happen once. */
export function takeNote(name: string): string | undefined {
  const text = readNote(name)
  writeNote(name, null)
  return text
}
