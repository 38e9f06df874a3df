import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import { app } from '#platform/app.ts'
import { dialogs } from '#platform/dialogs.ts'
import type { FileFilter } from '#platform/types.ts'
import type { Canceled, FileMeta, Refused } from './channels.ts'

const MAX_META_LENGTH = 64

export const CANCELED: Canceled = { success: false, canceled: true }
export const JSON_FILES: FileFilter = { name: 'JSON', extensions: ['json'] }

export const refused = (error: string, path?: string): Refused => ({
  success: false,
  error,
  ...(path && { path }),
})

/** The present moment in a form that fits into a file name. */
export const newStamp = (): string => new Date().toISOString().replace(/[:.]/g, '-')

export const currentMeta = () => ({ version: app.version || null, exportedAt: new Date().toISOString() })

/** Proposes the name in the Downloads folder; null when the user cancels. */
export function askWhereToSave(
  name: string,
  options: { title: string; filters?: FileFilter[]; buttonLabel?: string },
): Promise<string | null> {
  return dialogs.showSave({
    ...options,
    defaultPath: join(app.getPath('downloads'), name),
  })
}

export async function askForFile(title: string, filter: FileFilter): Promise<string | undefined> {
  return (await dialogs.showOpen({ title, filters: [filter] }))?.[0]
}

/** What the question to the user may show of a file that anybody could have written. */
export function fileMetaText(file: unknown): FileMeta {
  const { version, exportedAt } = Object(file) as Record<string, unknown>
  const short = (value: unknown) =>
    typeof value === 'string' && value.length <= MAX_META_LENGTH ? value : undefined
  return { version: short(version), exportedAt: short(exportedAt) }
}

/** The one file that the user has chosen and not yet confirmed. A token serves once. */
export class PendingPick<Pick extends object> {
  readonly #lifetimeMs: number
  #pending: { token: string; pick: Pick; expiresAt: number } | null = null

  constructor(lifetimeMs: number) {
    this.#lifetimeMs = lifetimeMs
  }

  hold(pick: Pick): string {
    this.#pending = { token: randomUUID(), pick, expiresAt: Date.now() + this.#lifetimeMs }
    return this.#pending.token
  }

  forget(): void {
    this.#pending = null
  }

  take(token: unknown): Pick | 'notWaiting' | 'expired' {
    const pending = this.#pending
    if (!pending || pending.token !== token) return 'notWaiting'
    this.#pending = null
    return Date.now() > pending.expiresAt ? 'expired' : pending.pick
  }
}
