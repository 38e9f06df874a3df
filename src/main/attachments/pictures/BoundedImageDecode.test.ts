/*
 * Feeds small generated pictures to `resizedImageBytes` and checks the format and size that come
 * out, or null for input it refuses.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { crc32 } from 'node:zlib'
import sharp from 'sharp'
import { resizedImageBytes } from './BoundedImageDecode.ts'

const picture = () => sharp({ create: { width: 100, height: 50, channels: 3, background: 'red' } })

test('pictures are scaled down, never up', async () => {
  const png = await picture().png().toBuffer()
  // The ratio holds: 100x50 limited to 40 wide gives 40x20.
  for (const [maxWidth, expected] of [
    [40, 'jpeg 40x20'],
    [2048, 'jpeg 100x50'],
  ] as const) {
    const { format, width, height } = await sharp(
      (await resizedImageBytes(png, maxWidth, 'jpeg'))!,
    ).metadata()
    assert.equal(`${format} ${width}x${height}`, expected)
  }
})

test('other formats, and headers that claim too many pixels, are not decoded', async () => {
  const bomb = await picture().png().toBuffer()
  // A PNG header has its width at byte 16 and height at 20: now 400 million pixels.
  bomb.writeUInt32BE(20_000, 16)
  bomb.writeUInt32BE(20_000, 20)
  // The checksum covers bytes 12 to 28; left stale, the null could merely mean a corrupt header.
  bomb.writeUInt32BE(crc32(bomb.subarray(12, 29)), 29)
  const svg = Buffer.from('<svg xmlns="http://www.w3.org/2000/svg" width="1" height="1"/>')
  for (const bytes of [bomb, svg, await picture().gif().toBuffer()])
    assert.equal(await resizedImageBytes(bytes, 10, 'png'), null)
})
