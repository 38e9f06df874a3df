import { promisify } from 'node:util'
import { isX11, onServer } from './x11Windows.ts'

/**
 * Seconds since the last input anywhere on the display; null without an X server, and under
 * Wayland, where a program sees no input but its own.
 */
export async function readIdleSeconds(): Promise<number | null> {
  if (!isX11() || process.env.XDG_SESSION_TYPE === 'wayland') return null
  try {
    return await onServer(async ({ client, root }) => {
      const screenSaver = await promisify(client.require.bind(client))('screen-saver')
      return Math.floor((await promisify(screenSaver.QueryInfo.bind(screenSaver))(root)).idle / 1000)
    })
  } catch (error) {
    console.warn('The idle time is not known:', (error as Error).message)
    return null
  }
}
