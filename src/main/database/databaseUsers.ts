import { errorMessage } from '#main/foundation/failures.ts'

/** A subsystem that keeps something of the open database outside of it. */
interface DatabaseUser {
  /** Ends its own connections: the file is about to be replaced. */
  release?(): Promise<void>
  /** Forgets what names rows of the database that was just closed. */
  forget?(): void
  /** Tables that it creates or fills outside the schema, by name; a new file needs that again. */
  tables?: Record<string, () => unknown>
}

const users: DatabaseUser[] = []

export function registerDatabaseUser(user: DatabaseUser): void {
  users.push(user)
}

export async function releaseDatabase(): Promise<void> {
  await Promise.all(users.map(user => user.release?.()))
}

export function forgetDatabase(): void {
  for (const user of users) user.forget?.()
}

export async function recreateTables(): Promise<void> {
  for (const [name, create] of users.flatMap(user => Object.entries(user.tables ?? {}))) {
    try {
      await create()
    } catch (error) {
      console.warn(`[DB] Could not recreate ${name} after mode switch: ${errorMessage(error)}`)
    }
  }
}
