/*
 * Checks the palette made from an accent, the test for valid colours, and the contrast of the
 * shades picked by readableAccents. The last test joins both modules over a grid of accents.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { contrast, DEFAULT_ACCENT, generateColorPalette, isValidHexColor } from './accentColor.ts'
import { readableAccents } from './appearance.ts'

test('the palette of the default accent is the one of the style sheet', () => {
  // Object.values lists integer keys in ascending order, so the rows run from shade 50 to 950.
  assert.deepEqual(Object.values(generateColorPalette(DEFAULT_ACCENT)), [
    '#f6f6f9',
    '#ececf4',
    '#d8d6eb',
    '#b2ade1',
    '#7e73d8',
    '#3c2bd4',
    '#5b4cdb',
    '#3423c7',
    '#291aa7',
    '#160e58',
    '#0d0835',
  ])
})

test('black and white keep a little room for darker and lighter shades', () => {
  const black = generateColorPalette('#000000')
  // Black has lightness 0, which is raised to 5: 0.05 × 255 rounds to 13, or 0d.
  assert.deepEqual([black[500], black[800]], ['#0d0d0d', '#0d0d0d'])
  const white = generateColorPalette('#ffffff')
  // White is held at 98, giving fa, while shade 500 takes 100 - 8 = 92, giving eb.
  assert.deepEqual([white[500], white[600]], ['#ebebeb', '#fafafa'])
})

test('only six digits behind a hash are a colour', () => {
  assert.deepEqual(['#5B4cdb', '5b4cdb', '#5b4cd', '#5b4cdbff', null].map(isValidHexColor), [
    true,
    false,
    false,
    false,
    false,
  ])
})

test('every accent can be read', () => {
  const steps = ['00', '40', '80', 'c0', 'ff']
  // Five steps in three channels make 125 accents.
  for (const accent of steps.flatMap(r => steps.flatMap(g => steps.map(b => `#${r}${g}${b}`)))) {
    const palette = Object.fromEntries(
      Object.entries(generateColorPalette(accent)).map(([shade, color]) => [
        `--color-accent-${shade}`,
        color,
      ]),
    )
    const accents = readableAccents(palette)
    // Resolves a var(...) reference to its palette colour; a plain hex value is taken as it is.
    const colorOf = (name: string) =>
      palette[/--color-accent-\d+/.exec(accents[name]!)?.[0] ?? ''] ?? accents[name]!
    assert.ok(contrast(colorOf('--accent-solid'), '#ffffff') >= 4.5, `${accent}: button`)
    assert.ok(
      contrast(colorOf('--accent-solid-hover'), '#ffffff') >= 4.5,
      `${accent}: button under the pointer`,
    )
    assert.ok(contrast(colorOf('--accent-text-light'), '#ffffff') >= 4.5, `${accent}: link`)
    assert.ok(contrast(colorOf('--accent-control-dark'), '#2a2a2a') >= 3, `${accent}: control in dark`)
  }
})
