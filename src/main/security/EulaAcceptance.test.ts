import assert from 'node:assert/strict'
import { beforeEach, mock, test } from 'node:test'
import { createEulaGate, EULA_VERSION, eulaStateFor } from './EulaAcceptance.ts'

beforeEach(() => mock.method(console, 'error', () => {}))

test('only a whole record of this version counts', () => {
  const acceptedAt = '2026-11-20T08:15:00.000Z'
  const cases: [stored: unknown, needed: boolean, updated: boolean][] = [
    [undefined, true, false],
    ['accepted', true, false],
    [{ version: EULA_VERSION }, true, false],
    [{ version: EULA_VERSION, acceptedAt: '' }, true, false],
    [{ version: EULA_VERSION, acceptedAt }, false, false],
    [{ version: '2025-01-01', acceptedAt }, true, true],
  ]
  for (const [stored, needed, updated] of cases) assert.deepEqual(eulaStateFor(stored), { needed, updated })
})

test('an acceptance that cannot be stored opens the app for this run', () => {
  const fail = () => {
    throw new Error('disk full')
  }
  const gate = createEulaGate({ hasAgreement: () => true, read: fail, write: fail })
  const done: string[] = []
  gate.runWhenAccepted(fail)
  gate.runWhenAccepted(() => done.push('waited'))
  assert.equal(done.length, 0)
  assert.equal(gate.accept(), false)
  gate.runWhenAccepted(() => done.push('at once'))
  assert.deepEqual(done, ['waited', 'at once'])
  assert.equal(gate.state().needed, false)
})
