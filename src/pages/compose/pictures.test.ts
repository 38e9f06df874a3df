/*
 * Drives the real app in one compose window, with mouse and keys sent through xdotool rather than
 * through scripted events. The steps build on one another: a picture 200 pixels wide is pasted
 * between two lines, widened, undone, dragged into the last line and finally typed behind. Waiting
 * for the expected state after a step keeps the next one from starting on a stale layout.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import sharp from 'sharp'
import { composeWindowsOf } from '#test/composeWindows.ts'
import { startDesktopApp } from '#test/desktopApp.ts'

const { app, click, close, xdotool } = await startDesktopApp({})
after(close)

/**
 * Both constants are source text that is evaluated inside the window, where the editor sits in the
 * first frame.
 */
const TEXT = `frames[0].document.getElementById('text')`
const PICTURE = `${TEXT}.querySelector('img')`

test('a picture follows the mouse where it is moved or made larger, undo goes back by one step, and what is typed stands behind it', async () => {
  const size = { width: 200, height: 100, channels: 3, background: 'teal' } as const
  // Base64 contains no quotes, so the bytes can be pasted into the script below as a plain string.
  const data = (await sharp({ create: size }).png().toBuffer()).toString('base64')
  const window = await composeWindowsOf(app).open({ type: 'new', subject: 'Picture' })
  await window.type('First')
  await window.evaluate(`{
    const { DataTransfer, File, ClipboardEvent } = frames[0]
    const clipboardData = new DataTransfer()
    clipboardData.items.add(new File([Uint8Array.fromBase64('${data}')], 'x.png', { type: 'image/png' }))
    ${TEXT}.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  }`)
  await window.until(`${PICTURE}?.offsetWidth === 200`)
  await window.press('Enter')
  await window.type('Last')

  // Presses where the last click left the pointer, so that click has to come first. The way is
  // split into ten small moves: pull(60, 0) moves six pixels to the right ten times.
  const pull = (...by: number[]) => {
    // Right after the click it would be a double one.
    xdotool('sleep', '0.5', 'mousedown', '1')
    for (let step = 0; step < 10; step++)
      xdotool('mousemove_relative', '--', ...by.map(pixels => `${pixels / 10}`), 'sleep', '0.03')
    xdotool('sleep', '0.2', 'mouseup', '1')
  }
  await click(PICTURE, { window })
  await click(`${TEXT}.querySelector('.squire-resize-handle-e')`, { window })
  pull(60, 0)
  // 200 pixels plus a pull of 60 gives 260, and up to three pixels of difference are tolerated.
  await window.until(`Math.abs(${PICTURE}.offsetWidth - 260) < 3`)
  xdotool('key', 'ctrl+z')
  await window.until(`${PICTURE}?.offsetWidth === 200`)

  await click(`${TEXT}.lastElementChild`, { window })
  await click(PICTURE, { window, inset: 20 })
  pull(0, 35)
  await window.until(
    `${TEXT}.innerText.trim().endsWith('Last') && ${TEXT}.lastElementChild.contains(${PICTURE})`,
  )
  // A drop that copied the picture instead of moving it would leave two here.
  assert.equal(await window.evaluate(`${TEXT}.querySelectorAll('img').length`), 1)

  await click(PICTURE, { window })
  await window.until(`${TEXT}.querySelector('.squire-resize-handle-e')`)
  xdotool('type', 'And')
  await window.until(`${PICTURE}?.nextSibling?.data?.startsWith('And')`)
})
