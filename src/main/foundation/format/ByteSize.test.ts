/*
 * Pins the exact text of byte sizes, dates and times for several systems and locales. Sizes are
 * compared per unit system, then the choice of that system on Linux, then dates and clock times.
 * The last test changes the time zone of the whole process and has to put it back.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { type ByteUnitSystem, byteUnitSystemFor, formatByteSize } from './ByteSize.ts'
import { CLOCK, formatLocaleDateTime } from './localeFormats.ts'

test('sizes read like in the file manager of the system', () => {
  // On mac 999500 rounds to 1000 KB and so moves up to 1 MB. Windows cuts instead of rounding:
  // 1000000 / 1024 is 976.56 and shows as 976 KB.
  const cases: Record<ByteUnitSystem, Record<number, string>> = {
    mac: {
      0: '0 bytes',
      [-5]: '0 bytes',
      999: '999 bytes',
      1000: '1 KB',
      999499: '999 KB',
      999500: '1 MB',
      1500000: '1.5 MB',
      123456789: '123.5 MB',
    },
    windows: {
      1023: '1023 bytes',
      1024: '1.00 KB',
      1536: '1.50 KB',
      1000000: '976 KB',
      1048576: '1.00 MB',
      2096103: '1.99 MB',
    },
    gnome: { 1000: '1.0 kB', 999500: '999.5 kB' },
    kde: { 1000: '1000 bytes', 1536: '1.5 KB' },
  }
  for (const [system, sizes] of Object.entries(cases)) {
    // Object keys arrive as strings, hence the `Number` below.
    for (const [bytes, text] of Object.entries(sizes)) {
      assert.equal(formatByteSize(Number(bytes), 'en', system as ByteUnitSystem), text, `${system} ${bytes}`)
    }
  }
  assert.equal(formatByteSize(Number.NaN, 'en', 'kde'), '0 bytes')
  // The base overrides the mac's 1000, by which this size would be about 16.1 GB.
  assert.equal(formatByteSize(15 * 1024 ** 3, 'en', 'mac', { base: 1024 }), '15 GB')
  assert.equal(formatByteSize(1_500_000, 'de_DE', 'mac'), '1,5 MB')
})

test('the desktop decides on Linux', () => {
  const desktops = ['ubuntu:GNOME', 'kde', undefined].map(desktop => byteUnitSystemFor('linux', desktop))
  assert.deepEqual(desktops, ['gnome', 'kde', 'gnome'])
})

test('dates follow the locale, English where it is unusable', () => {
  const format = (locale: string, value: unknown = Date.UTC(2026, 2, 5)) =>
    formatLocaleDateTime(value as number, locale, { month: 'long', day: 'numeric', timeZone: 'UTC' })
  assert.deepEqual(
    [format('de_DE'), format('no tag!'), format('en', 'nonsense'), format('en', null)],
    ['5. März', 'March 5', '', ''],
  )
})

test('a time of day is written as the language has it', () => {
  // Some ICU data puts a narrow no-break space before "AM", which `\s` matches as well.
  const written = ['de', 'da', 'cs', 'en'].map(locale =>
    formatLocaleDateTime(new Date(2026, 0, 5, 2, 5), locale, CLOCK).replace(/\s/, ' '),
  )
  assert.deepEqual(written, ['02:05', '02.05', '2:05', '2:05 AM'])
})

test('after a journey, times are told in the new time zone', t => {
  const before = process.env.TZ
  t.after(() => {
    // Assigning undefined would store the text "undefined" as the zone.
    if (before === undefined) delete process.env.TZ
    else process.env.TZ = before
  })
  // UTC comes twice so that a zone kept from an earlier call shows up in either direction.
  const noon = ['UTC', 'Asia/Tokyo', 'UTC'].map(zone => {
    process.env.TZ = zone
    return formatLocaleDateTime(Date.UTC(2026, 2, 5, 12), 'de', { hour: 'numeric', minute: 'numeric' })
  })
  assert.deepEqual(noon, ['12:00', '21:00', '12:00'])
})
