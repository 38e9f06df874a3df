/*
 * Builds real pictures with sharp and checks how many of them the budget for unpacked pixels
 * admits.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import sharp from 'sharp'
import { pictureRoom } from './pictureRoom.ts'

const blank = (side: number) =>
  sharp({ create: { width: side, height: side, channels: 3, background: 'white' } })

test('there is room for common pictures, and none for a few bytes that unpack to gigabytes', async () => {
  for (const format of ['png', 'jpeg', 'webp', 'gif', 'avif'] as const) {
    const small = await blank(300).toFormat(format).toBuffer()
    assert.ok(pictureRoom()(small), format)
    assert.ok(pictureRoom()(`data:image/${format};base64,${small.toString('base64')}`), format)
  }
  const bomb = await blank(9000).png().toBuffer()
  assert.ok(!pictureRoom()(bomb))
  // One counter is shared by the three calls: each picture has 16 million pixels, less 130 for
  // each of its bytes, and the third takes the sum past 20 million.
  const hasRoomFor = pictureRoom()
  const large = await blank(4000).png().toBuffer()
  assert.deepEqual(
    [large, large, large].map(picture => hasRoomFor(picture)),
    [true, true, false],
  )
  assert.ok(!pictureRoom()(Buffer.from('<svg xmlns="http://www.w3.org/2000/svg"/>')))
})
