let restart: (() => Promise<boolean>) | null = null

export function provideAppRestart(provided: () => Promise<boolean>): void {
  restart = provided
}

/** Ends the app as a quit does, for a start with another database; false when it is on its way out already. */
export async function requestAppRestart(): Promise<boolean> {
  return (await restart?.()) ?? false
}
