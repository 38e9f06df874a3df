/*
 * Keeps settings as one JSON object in a file and reaches into it by dotted keys. Reads go through
 * a cache that is renewed when the file's identity, time or size changes. A change is made on a
 * clone, type-checked, written to a neighbouring file and renamed over the old one; only then is
 * the cache dropped. An attempt that throws on the way therefore leaves the cached content as it
 * was.
 */
import fs from 'node:fs'
import path from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { renameDurably } from '#main/foundation/moveFile.ts'
import type { SettingsStore } from '#main/foundation/settings.ts'

type Content = Record<string, unknown>

export interface FileStore extends SettingsStore {
  /** A copy of the whole content. */
  snapshot(): Content
  /** Replaces the whole content. */
  replace(content: Content): void
}

/** A store over one JSON file. Whatever ends the process, the file holds the old content or the new one. */
export function createFileStore(file: string): FileStore {
  const reader = new SettingsReader(file)

  // `changedKeys` are top-level names, as the type rules apply to those alone. The check comes
  // before the disk is touched.
  const write = (content: Content, changedKeys: string[]) => {
    for (const key of changedKeys) assertType(key, content[key])
    replaceFile(file, JSON.stringify(content, null, 2))
    reader.forget()
  }

  return {
    // The clone keeps callers from altering the cached content through what they were given.
    get: key => structuredClone(memberAt(reader.read(), segmentsOf(key))),
    has: key => memberAt(reader.read(), segmentsOf(key)) !== undefined,
    set(key, value) {
      // Many starts set again what is there, and must not fail for want of space on the disk.
      if (value !== undefined && isDeepStrictEqual(memberAt(reader.read(), segmentsOf(key)), value)) return
      const segments = segmentsOf(key)
      const content = structuredClone(reader.read())
      // Taken before `pop`, because a key of one part leaves no segments behind; `top` and `last`
      // are then the same name.
      const top = segments[0]!
      const last = segments.pop()!
      let holder = content
      for (const segment of segments) {
        const next = ownMember(holder, segment)
        if (isObject(next)) {
          holder = next
        } else {
          // Whatever is no object gives way: with `mail` stored as a text, setting
          // `appSettings.mail.sound` replaces it with an object holding `sound`.
          const created: Content = {}
          holder[segment] = created
          holder = created
        }
      }
      holder[last] = value
      write(content, [top])
    },
    delete(key) {
      const segments = segmentsOf(key)
      const content = structuredClone(reader.read())
      const last = segments.pop()!
      const holder = memberAt(content, segments)
      if (!isObject(holder) || !Object.hasOwn(holder, last)) return
      delete holder[last]
      // No key is checked here: removing `appSettings` as a whole leaves it undefined, which the
      // type check would refuse.
      write(content, [])
    },
    snapshot: () => structuredClone(reader.read()),
    replace: content => write(content, Object.keys(content)),
  }
}

/** Reads the file again whenever it is another one than before. */
class SettingsReader {
  #file: string
  /**
   * Inode, modification time and size of the file that `#content` came from; empty when there was
   * no file.
   */
  #stamp = ''
  #content: Content = {}

  constructor(file: string) {
    this.#file = file
  }

  /**
   * Both are reset together, since an empty stamp also means "no file" and `read` would then
   * return the content as it stands.
   */
  forget(): void {
    this.#stamp = ''
    this.#content = {}
  }

  read(): Content {
    // `bigint` is what provides the time in nanoseconds. A missing file gives undefined; other
    // errors still throw.
    const stats = fs.statSync(this.#file, { bigint: true, throwIfNoEntry: false })
    const stamp = stats ? `${stats.ino} ${stats.mtimeNs} ${stats.size}` : ''
    if (stamp !== this.#stamp) {
      this.#content = stats ? this.#parse(fs.readFileSync(this.#file, 'utf8')) : {}
      // Set only after the content was read, so a failed read is tried again next time.
      this.#stamp = stamp
    }
    // This is the cache itself: clone it before changing anything.
    return this.#content
  }

  #parse(text: string): Content {
    try {
      const content: unknown = JSON.parse(text)
      if (isObject(content) && !Array.isArray(content)) return content
    } catch {
      // Not JSON: as damaged as any other content that holds no settings.
    }
    // Moved away before the empty content is returned, so the next write cannot replace the
    // damaged text. If the move fails, the error ends the read.
    const aside = this.#file.replace(/\.json$/, `.damaged-${Date.now()}.json`)
    fs.renameSync(this.#file, aside)
    console.error(`[Store] The settings file was damaged and is kept as ${path.basename(aside)}`)
    return {}
  }
}

function replaceFile(file: string, text: string): void {
  fs.mkdirSync(path.dirname(file), { recursive: true })
  // In the same folder, so the rename stays within one file system.
  const fresh = `${file}.new`
  fs.writeFileSync(fresh, text, { mode: 0o600 })
  renameDurably(fresh, file)
}

function assertType(key: string, value: unknown): void {
  if (key === 'mailCredentials' && value !== undefined && typeof value !== 'string') {
    throw new TypeError('The setting mailCredentials must be a text')
  }
  if (['appSettings', 'eulaAcceptance'].includes(key) && !(isObject(value) && !Array.isArray(value))) {
    throw new TypeError(`The setting ${key} must be an object`)
  }
}

function segmentsOf(key: string): string[] {
  const segments = key.split('.')
  // Assigning to it would change the prototype instead of storing anything.
  if (segments.includes('__proto__')) throw new TypeError('A setting cannot be named __proto__')
  return segments
}

/**
 * Without segments the result is `content` itself, which `delete` relies on for a key of one part.
 */
function memberAt(content: Content, segments: readonly string[]): unknown {
  return segments.reduce<unknown>((value, segment) => ownMember(value, segment), content)
}

function ownMember(value: unknown, name: string): unknown {
  return isObject(value) && Object.hasOwn(value, name) ? value[name] : undefined
}

/**
 * Arrays pass too; callers that need named members exclude them on their own.
 */
function isObject(value: unknown): value is Content {
  return typeof value === 'object' && value !== null
}
