/** What a schema step may log to; a step called without a log writes nothing. */
export interface MigrationLog {
  info?(message: string): void
  warn?(message: string): void
  error?(message: string, error: unknown): void
}

export const migrationLog: MigrationLog = {
  info: message => console.info(`[DB Migration] ${message}`),
  warn: message => console.warn(`[DB Migration] ${message}`),
  error: (message, error) => console.error(`[DB Migration] ${message}:`, error),
}
