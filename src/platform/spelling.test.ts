import assert from 'node:assert/strict'
import { test } from 'node:test'
import { spelling } from './spelling.ts'

test('checking a word leaves it to the app what an uncaught error does', async () => {
  const listeners = process.listeners('uncaughtException')
  spelling.setLanguages(['en-US'])
  assert.deepEqual(await spelling.misspelledAmong(['receive', 'recieve']), ['recieve'])
  assert.deepEqual(process.listeners('uncaughtException'), listeners)
})
