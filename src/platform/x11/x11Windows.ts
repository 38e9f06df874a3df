import { readFile } from 'node:fs/promises'
import { promisify } from 'node:util'

const REPLACE = 0
const MAX_WORDS = 4096

export const isX11 = (): boolean =>
  process.platform === 'linux' && Boolean(process.env.DISPLAY) && !process.env.WAYLAND_DISPLAY

/**
 * The browser names an app window's instance after its first address and gives it a 16-pixel icon.
 * This gives every window of the class the class's name and a proper icon; an X server lets any program do so.
 * `iconFile` holds the value of the property `_NET_WM_ICON`.
 */
export async function brandX11Windows(windowClass: string, iconFile: string): Promise<void> {
  const [{ default: x11 }, icon] = await Promise.all([import('x11'), readFile(iconFile)])
  const failure = Promise.withResolvers<never>()
  const connected = Promise.withResolvers<number>()
  const client = x11.createClient((error, display) =>
    error ? connected.reject(error) : connected.resolve(display.screen[0]!.root),
  )
  client.on('error', failure.reject)

  async function brand(): Promise<void> {
    const root = await connected.promise
    const atom = (name: string) => promisify(client.InternAtom.bind(client))(false, name)
    const read = async (window: number, name: string) =>
      (await promisify(client.GetProperty.bind(client))(0, window, await atom(name), 0, 0, MAX_WORDS)).data
    const list = await read(root, '_NET_CLIENT_LIST')
    for (let at = 0; at < list.length; at += 4) {
      const window = list.readUInt32LE(at)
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
    // An answer tells that the server has taken everything before it.
    await read(root, '_NET_CLIENT_LIST')
  }

  try {
    await Promise.race([brand(), failure.promise])
  } finally {
    client.terminate()
  }
}
