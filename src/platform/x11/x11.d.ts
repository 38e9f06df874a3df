/** The little that the shell asks of an X server. */
declare module 'x11' {
  interface ScreenSaver {
    /** `idle` in milliseconds. */
    QueryInfo(window: number, done: (error: Error | null, info: { idle: number }) => void): void
  }
  export interface Client {
    on(event: 'error', listener: (error: Error) => void): void
    require(extension: 'screen-saver', done: (error: Error | null, extension: ScreenSaver) => void): void
    InternAtom(onlyIfExists: boolean, name: string, done: (error: Error | null, atom: number) => void): void
    GetProperty(
      remove: 0,
      window: number,
      name: number,
      type: number,
      offset: number,
      words: number,
      done: (error: Error | null, property: { data: Buffer }) => void,
    ): void
    ChangeProperty(mode: number, window: number, name: number, type: number, bits: 8 | 32, data: Buffer): void
    terminate(): void
  }
  interface Display {
    screen: { root: number }[]
  }
  const x11: { createClient(ready: (error: Error | undefined, display: Display) => void): Client }
  export default x11
}
