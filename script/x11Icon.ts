import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import sharp from 'sharp'

const SIZES = [32, 48, 128]

/**
 * The app's icon as an X server takes it: for each size its width, its height and its pixels, as
 * 32-bit ARGB words. Drawn here, since the picture library would stay in the app's memory for good.
 */
export async function writeX11Icon(dist: string): Promise<void> {
  const pictures = SIZES.map(async size => {
    const picture = sharp('src/pages/icon.svg', { density: 600 }).resize(size, size).ensureAlpha()
    const pixels = await picture.raw().toBuffer()
    for (let at = 0; at < pixels.length; at += 4) pixels.subarray(at, at + 3).reverse()
    return Buffer.concat([Buffer.from(Uint32Array.of(size, size).buffer), pixels])
  })
  await mkdir(dist, { recursive: true })
  await writeFile(join(dist, 'icon.x11'), await Promise.all(pictures))
}
