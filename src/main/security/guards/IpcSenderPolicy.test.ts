/*
 * A table of senders goes through refusalOf, and each row becomes its own test, named after the
 * case and the refusal it expects. The senders are spread copies of fromApp, so a row shows just
 * the fields that change its outcome. One more test leaves out the base.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { parseAppBase } from '#main/runtime/AppOrigin.ts'
import { type Exemption, type IpcSender, type Refusal, refusalOf } from './IpcSenderPolicy.ts'

const APP = 'https://app.invalid/index.html'
const PROMPT = 'file:///tmp/prompt/index.html'
const base = parseAppBase(APP)
/**
 * PROMPT stands second, so its row is allowed only if the search goes past the first address.
 */
const exemption: Exemption = { channels: ['prompt:submit'], urls: ['file:///private/tmp/p.html', PROMPT] }

/**
 * The query and the hash are missing from APP, so the first row also shows that neither makes the
 * app foreign.
 */
const fromApp: IpcSender = {
  frameUrl: `${APP}?width=900#/settings`,
  isMainFrame: true,
  pageUrl: APP,
  everLeftApp: false,
}
const fromPrompt = { ...fromApp, frameUrl: PROMPT, pageUrl: PROMPT }
/**
 * A null address is decided before isMainFrame is looked at, so these rows give null or
 * 'no-frame', not 'subframe'.
 */
const withoutFrame = { ...fromApp, frameUrl: null, isMainFrame: false }

const cases: [name: string, sender: IpcSender, channel: string, exempt: boolean, Refusal | null][] = [
  ['the app', fromApp, 'store-get', false, null],
  ['the app in a frame', { ...fromApp, isMainFrame: false }, 'store-get', false, 'subframe'],
  [
    'a foreign document',
    { ...fromApp, frameUrl: 'https://evil.example/' },
    'store-get',
    false,
    'foreign-url',
  ],
  ['a gone frame of the app', withoutFrame, 'store-get', false, null],
  [
    'a gone frame of a window that was elsewhere',
    { ...withoutFrame, everLeftApp: true },
    'store-get',
    false,
    'no-frame',
  ],
  ['the exempt window on its channel', fromPrompt, 'prompt:submit', true, null],
  ['the exempt window on another channel', fromPrompt, 'store-get', true, 'channel-not-exempt'],
  [
    'the exempt window showing the app',
    { ...fromPrompt, frameUrl: APP },
    'prompt:submit',
    true,
    'exempt-url-mismatch',
  ],
  ['a gone frame of the exempt window', withoutFrame, 'prompt:submit', true, 'no-frame'],
]

for (const [name, sender, channel, isExempt, refusal] of cases) {
  test(`${name}: ${refusal ?? 'allowed'}`, () => {
    assert.equal(refusalOf(sender, channel, base, isExempt ? exemption : undefined), refusal)
  })
}

test('without a base nobody is the app', () => {
  assert.equal(refusalOf(fromApp, 'store-get', null, undefined), 'foreign-url')
})
