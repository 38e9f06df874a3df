import assert from 'node:assert/strict'
import { globSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { runInBrowser } from '#test/localStorage.ts'
import { folderWith } from '#test/otherPrograms.ts'
import { readLocalStorageItem } from './ChromiumLocalStorage.ts'
import { snappyUncompress } from './snappy.ts'

test('reads the journals and tables that the browser writes, and outlives their damage', t => {
  const folder = folderWith(t, {})
  const profile = join(folder, 'Default')
  const items = () => ['long', 'wide', 'changed', 'gone'].map(key => readLocalStorageItem(profile, key))
  const long = Array.from({ length: 9000 }, (_, n) => `rule é ${n}`).join()
  assert.deepEqual(items(), [null, null, null, null])

  runInBrowser(
    folder,
    `Object.assign(localStorage, ${JSON.stringify({ long, wide: '規則', changed: 'old', gone: 'here' })})`,
  )
  assert.deepEqual(items(), [long, '規則', 'old', 'here'])
  runInBrowser(folder, 'localStorage.changed = "new"; localStorage.removeItem("gone")')
  assert.deepEqual(items(), [long, '規則', 'new', null])

  const store = join(profile, 'Local Storage', 'leveldb')
  const [journal] = globSync(join(store, '*.log'))
  // A start that stored nothing leaves a short one.
  const table = globSync(join(store, '*.ldb')).find(file => statSync(file).size > 1000)
  const cut = readFileSync(journal!).subarray(0, 20)
  writeFileSync(journal!, cut)
  assert.deepEqual(items(), [long, '規則', 'old', 'here'])

  const sound = readFileSync(table!)
  for (let back = 1; back < 400; back += 3) {
    writeFileSync(table!, Buffer.from(sound).fill(0xff, sound.length - back, sound.length - back + 1))
    assert.doesNotThrow(() => readLocalStorageItem(profile, 'long'))
  }
})

test('Snappy copies may overlap their output and must stay inside it', () => {
  const uncompress = (hex: string) => snappyUncompress(Buffer.from(hex.replaceAll(' ', ''), 'hex')).toString()
  assert.equal(uncompress('0b 0061 1901'), 'a'.repeat(11))
  assert.equal(uncompress('04 046162 0702000000'), 'abab')
  const refused = {
    '05 0061 0100': /bad copy/,
    '05 0061 0102': /bad copy/,
    '03 0061 0101': /bad copy/,
    '01 046162': /literal overrun/,
    '02 0061': /short output/,
    '02 0461': /truncated/,
    '81808020': /too large/,
  }
  for (const [hex, message] of Object.entries(refused)) assert.throws(() => uncompress(hex), message, hex)
})
