import { execFileSync } from 'node:child_process'
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join, relative } from 'node:path'

/** Which files below the folder hold which of the secrets, however it is written there. */
export function findSecrets(folder: string, secrets: Record<string, Buffer>): string[] {
  const forms = Object.entries(secrets).flatMap(([name, secret]) =>
    formsOf(secret).map(form => ({ name, form })),
  )
  const found = readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter(entry => entry.isFile())
    .flatMap(entry => {
      const path = join(entry.parentPath, entry.name)
      const content = readIfThere(path)
      return forms
        .filter(({ form }) => content.includes(form))
        .map(({ name }) => `${name} in ${relative(folder, path)}`)
    })
  return [...new Set(found)]
}

/**
 * A running app and its browser remove files of their own. Another process reads the database: closing one of its files
 * here would drop the locks that this process may have on it.
 */
function readIfThere(path: string): Buffer {
  try {
    return /\/mails(-\w+)?$/.test(path) && existsSync(path)
      ? execFileSync('cat', [path], { maxBuffer: Infinity })
      : readFileSync(path)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error
    return Buffer.alloc(0)
  }
}

/** As it stands, in two bytes a character, in hexadecimal, and in Base64 wherever it begins in a longer text. */
function formsOf(secret: Buffer): Buffer[] {
  const base64 = [0, 1, 2].map(shift =>
    Buffer.concat([Buffer.alloc(shift), secret])
      .toString('base64')
      .slice(shift && 4, -4),
  )
  const hex = secret.toString('hex')
  const texts = [secret.toString('latin1'), hex, hex.toUpperCase()]
  return [
    ...[...texts, ...base64].map(text => Buffer.from(text, 'latin1')),
    ...texts.map(text => Buffer.from(text, 'utf16le')),
  ]
}
