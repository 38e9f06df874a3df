import { after, test } from 'node:test'
import type { AccountRecord } from '#main/accounts/channels.ts'
import { openPages } from '#test/pages/openPages.ts'
import { accountRecord, calmAnswers } from '#test/pages/standIns.ts'

const pages = await openPages()
after(() => pages.close())

test('whoever writes while the account of the sender is removed is asked for another sender', async () => {
  let accounts: AccountRecord[] = [accountRecord(1, 'Studio'), accountRecord(2, 'Home')]
  const page = await pages.open({
    route: 'compose-mail',
    answers: { ...calmAnswers([]), 'load-mailaccounts-from-db': () => accounts },
  })
  await page.push('init-compose-mail-data', { type: 'new', to: ['bob@example.org'], mailAccountId: 1 })
  await page.until(`document.querySelector('main:not([inert])')`)
  accounts = accounts.slice(1)
  await page.evaluate(`window.dispatchEvent(new Event('focus'))`)
  await page.misses('button', 'From Mara Lindqvist mara@studio.example')
  await page.click('button', 'Send')
  await page.until(`document.body.innerText.includes('Choose another sender.')`)
  await page.close()
})
