import { isX11 } from './x11Windows.ts'

/**
 * Seconds since the last input anywhere on the display; null without an X server, and under
 * Wayland, where a program sees no input but its own.
 */
export async function readIdleSeconds(): Promise<number | null> {
  if (!isX11() || process.env.XDG_SESSION_TYPE === 'wayland') return null
  try {
    return Math.floor((await askScreenSaver()) / 1000)
  } catch (error) {
    console.warn('The idle time is not known:', (error as Error).message)
    return null
  }
}

async function askScreenSaver(): Promise<number> {
  const { default: x11 } = await import('x11')
  return new Promise((resolve, reject) => {
    const client = x11.createClient((error, display) => {
      if (error) return reject(error)
      client.require('screen-saver', (missing, screenSaver) => {
        if (missing) {
          // A server takes only so many clients, and this is asked all the time.
          client.terminate()
          return reject(missing)
        }
        screenSaver.QueryInfo(display.screen[0]!.root, (failure, info) => {
          client.terminate()
          if (failure) reject(failure)
          else resolve(info.idle)
        })
      })
    })
    client.on('error', reject)
  })
}
