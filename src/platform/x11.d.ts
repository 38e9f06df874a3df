/** The little that the shell asks of an X server. */
declare module 'x11' {
  interface ScreenSaver {
    /** `idle` in milliseconds. */
    QueryInfo(window: number, done: (error: Error | null, info: { idle: number }) => void): void
  }
  interface Client {
    on(event: 'error', listener: (error: Error) => void): void
    require(extension: 'screen-saver', done: (error: Error | null, extension: ScreenSaver) => void): void
    terminate(): void
  }
  interface Display {
    screen: { root: number }[]
  }
  const x11: { createClient(ready: (error: Error | undefined, display: Display) => void): Client }
  export default x11
}
