import { readFile } from 'node:fs/promises'
import { setTimeout as delay } from 'node:timers/promises'
import { promisify } from 'node:util'
import type { Client } from 'x11'

const REPLACE = 0
const MAX_WORDS = 4096
const DIALOG_CHECK_MS = 50
const DIALOG_TRIES = 100

export const isX11 = (): boolean =>
  process.platform === 'linux' && Boolean(process.env.DISPLAY) && !process.env.WAYLAND_DISPLAY

interface Server {
  client: Client
  root: number
  atom(name: string): Promise<number>
  /** The value of a window's property. */
  read(window: number, name: string): Promise<Buffer>
  /** The windows that the window manager looks after. */
  windows(): Promise<number[]>
}

export async function onServer<T>(work: (server: Server) => Promise<T>): Promise<T> {
  const { default: x11 } = await import('x11')
  const failure = Promise.withResolvers<never>()
  const connected = Promise.withResolvers<number>()
  const client = x11.createClient((error, display) =>
    error ? connected.reject(error) : connected.resolve(display.screen[0]!.root),
  )
  client.on('error', failure.reject)
  const atom = (name: string) => promisify(client.InternAtom.bind(client))(false, name)
  const read = async (window: number, name: string) =>
    (await promisify(client.GetProperty.bind(client))(0, window, await atom(name), 0, 0, MAX_WORDS)).data
  const windows = async () => {
    const list = await read(await connected.promise, '_NET_CLIENT_LIST')
    return Array.from({ length: list.length / 4 }, (_, at) => list.readUInt32LE(at * 4))
  }
  try {
    return await Promise.race([
      connected.promise.then(root => work({ client, root, atom, read, windows })),
      failure.promise,
    ])
  } finally {
    client.terminate()
  }
}

/** The window in front, so that a dialog can stay before it; null where no X server tells. */
export async function activeX11Window(): Promise<number | null> {
  if (!isX11()) return null
  return onServer(async ({ root, read }) => (await read(root, '_NET_ACTIVE_WINDOW')).readUInt32LE()).catch(
    () => null,
  )
}

/** For a dialog that belongs to no window, and would get lost behind the one that it was opened from. */
export async function keepBefore(parent: number, dialogPid: number): Promise<void> {
  const value = Buffer.alloc(4)
  value.writeUInt32LE(parent)
  await onServer(async ({ client, atom, read, windows }) => {
    for (let tries = 0; tries < DIALOG_TRIES; tries++) {
      for (const window of await windows()) {
        const owner = await read(window, '_NET_WM_PID')
        if (owner.length < 4 || owner.readUInt32LE() !== dialogPid) continue
        client.ChangeProperty(
          REPLACE,
          window,
          await atom('WM_TRANSIENT_FOR'),
          await atom('WINDOW'),
          32,
          value,
        )
        // An answer tells that the server has taken everything before it.
        return void (await windows())
      }
      await delay(DIALOG_CHECK_MS)
    }
  })
}

/**
 * The browser names an app window's instance after its first address and gives it a 16-pixel icon.
 * This gives every window of the class the class's name and a proper icon; an X server lets any program do so.
 * `iconFile` holds the value of the property `_NET_WM_ICON`.
 */
export async function brandX11Windows(windowClass: string, iconFile: string): Promise<void> {
  const icon = await readFile(iconFile)
  await onServer(async ({ client, atom, read, windows }) => {
    for (const window of await windows()) {
      if (!(await read(window, 'WM_CLASS')).toString('latin1').endsWith(`\0${windowClass}\0`)) continue
      client.ChangeProperty(
        REPLACE,
        window,
        await atom('WM_CLASS'),
        await atom('STRING'),
        8,
        Buffer.from(`${windowClass}\0${windowClass}\0`),
      )
      client.ChangeProperty(REPLACE, window, await atom('_NET_WM_ICON'), await atom('CARDINAL'), 32, icon)
    }
    await windows()
  })
}
