import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { METADATA_BODY_PLACEHOLDER } from '#main/foundation/mails/MailBodyPlaceholders.ts'
import { Mail } from '#main/foundation/records/Mail.ts'
import { eventually } from '#test/pages/hands.ts'
import { openPages } from '#test/pages/openPages.ts'
import { accountRecord, calmAnswers } from '#test/pages/standIns.ts'

const pages = await openPages()
after(() => pages.close())

const TEXT = `document.querySelector('iframe').contentDocument.getElementById('text').innerText`

/** Opens an answer to a mail whose text the server has yet to give. */
async function answerTo() {
  const source = new Mail({
    pid: 1,
    mail_account_id: 1,
    subject: 'Stairs',
    date: 1_700_000_000_000,
    mail_from: JSON.stringify([{ name: '', address: 'bob@example.org' }]),
    mail_body: METADATA_BODY_PLACEHOLDER,
  })
  const text = Promise.withResolvers<Mail | null>()
  const page = await pages.open({
    route: 'compose-mail',
    answers: {
      ...calmAnswers([accountRecord(1, 'Studio', {})]),
      'get-mail-for-mailpid': () => source,
      'fetch-mail-body-on-demand': () => text.promise,
      'save-draft-mail': () => ({ ok: true, pid: 2, adopted: [] }),
      'update-draft-mail': () => ({ ok: true, pid: 2, adopted: [] }),
    },
  })
  await page.push('init-compose-mail-data', { type: 'reply', mailPid: 1, mailAccountId: 1 })
  await page.until(`document.querySelector('main:not([inert])')`)
  await page.type('Yes')
  return {
    page,
    come: (body: string | null) =>
      text.resolve(body === null ? null : new Mail({ ...source, mail_body: body })),
  }
}

test('an answer can be written while the text that it quotes is still fetched', async () => {
  const { page, come } = await answerTo()
  await page.until(`${TEXT}.startsWith('Yes')`)
  come('<p>The stairs are narrow.</p>')
  await page.until(`/^Yes[^]*wrote:[^]*The stairs are narrow/.test(${TEXT})`)
})

test('an answer is held back when the text that it quotes turns out to be missing only after Send', async () => {
  const { page, come } = await answerTo()
  await page.click('button', 'Send')
  come(null)
  await page.until(`document.querySelector('main:not([inert])')`)
  await page.until(`document.body.innerText.includes('Email not sent')`)
  const sent = () =>
    page.calls.filter(([channel]) => /^(schedule-delayed-send|send-smtp-mail)$/.test(channel))
  await eventually(() => page.calls.some(([channel]) => channel === 'save-draft-mail'), 'the draft is saved')
  assert.deepEqual(sent(), [])
})
