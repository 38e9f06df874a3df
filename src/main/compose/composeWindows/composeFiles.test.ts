/*
 * Checks the life of resized pictures on real files, from their making to their removal, and the
 * placing of new windows by plain numbers.
 */
import assert from 'node:assert/strict'
import fs from 'node:fs'
import path from 'node:path'
import { test } from 'node:test'
import sharp from 'sharp'
import { db } from '#main/database/sqliteDatabase.ts'
import { cascadePosition } from '#main/runtime/windowCascade.ts'
import { openTestDatabase } from '#test/database.ts'
import { insert, storeAccount, storeMail } from '#test/mail/storedMails.ts'
import { cleanupComposeTempFiles, resizeComposeImages } from './composeFiles.ts'

test('pictures are resized into temporary files, and only those are ever cleaned up', async t => {
  const database = openTestDatabase()
  t.after(() => database.close())
  const [photo, text] = ['photo.JPEG', 'notes.png'].map(name => path.join(database.folder, name)) as [
    string,
    string,
  ]
  await sharp({ create: { width: 1600, height: 400, channels: 3, background: 'red' } })
    .jpeg()
    .toFile(photo)
  fs.writeFileSync(text, 'no picture')

  // The text file has a picture's name but cannot be decoded: it yields no entry and does not stop
  // the photo after it.
  const [small, ...more] = await resizeComposeImages([{ filePath: text }, { filePath: photo }], 'small', true)
  const { width, height } = await sharp(small!.filePath).metadata()
  assert.deepEqual([small!.filename, width, height, more], ['photo_S.jpg', 800, 200, []])
  assert.match(small!.filePath, /forward-sealed/)

  // As saved for a forward, and for a draft.
  storeAccount(1)
  storeMail(1)
  // While draft_local is 1 the row holds the file, so the first cleanup deletes nothing. Set to 0,
  // it no longer does.
  insert('attachments', { mail_pid: 1, filename: 'a', filepath: small!.filePath, size: 1, draft_local: 1 })
  assert.deepEqual(await cleanupComposeTempFiles([small!.filePath]), { deleted: 0 })
  db.exec('UPDATE attachments SET draft_local = 0')

  // This path begins with the temporary folder but climbs out of it to the photo, so comparing the
  // bare text would let it through.
  const outside = `${path.dirname(small!.filePath)}/${path.relative(path.dirname(small!.filePath), photo)}`
  assert.deepEqual(await cleanupComposeTempFiles([outside, small!.filePath]), { deleted: 1 })
  assert.deepEqual([photo, path.dirname(small!.filePath)].map(fs.existsSync), [true, false])
})

test('a new window takes the next free corner inside the work area', () => {
  const area = { x: 0, y: 25, width: 1440, height: 875 }
  const size = { width: 1050, height: 720 }
  const after = (x: number, y: number, occupied: { x: number; y: number }[] = []) =>
    cascadePosition({ x, y, ...size }, size, area, occupied)
  // The step is 24 each way: 124 is taken, so 148 is next.
  assert.deepEqual(after(100, 100, [{ x: 124, y: 124 }]), { x: 148, y: 148, ...size })
  // One step down would be 194, and 194 + 720 = 914 passes the area's lower edge at 900, so the
  // window starts again at the corner.
  assert.deepEqual(after(100, 170), { x: 0, y: 25, ...size })
})
