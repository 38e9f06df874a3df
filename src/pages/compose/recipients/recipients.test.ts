/*
 * Checks how typed text is split into people, whom a reply goes to, and how a half typed recipient
 * is restored. The larger tables write people as short strings, which helpers inside the tests
 * turn into the objects that the functions take, and the results are turned back into strings to
 * be compared. The tests share no state, so their order does not matter.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { replyAddressing } from '#main/bodies/shared/replyRecipients.ts'
import { asTyped } from '#main/compose/shared/unfinishedAddresses.ts'
import { typedAddresses } from './typedAddresses.ts'

test('typed and pasted text is split into people', () => {
  for (const [text, expected] of [
    ['a@x.org, b@x.org;c@x.org\nd@x.org e@x.org', '|a@x.org |b@x.org |c@x.org |d@x.org |e@x.org'],
    ['王芳 <a@x.cn>，b@x.cn；c@x.jp、d@x.jp، e@x.eg', '王芳|a@x.cn |b@x.cn |c@x.jp |d@x.jp |e@x.eg'],
    ['"Doe, Jane" <j@x.org>, Roe, Tom <t@x.org>', 'Doe, Jane|j@x.org Roe, Tom|t@x.org'],
    ['Tom, "Doe, Jane" <j@x.org>', '|Tom Doe, Jane|j@x.org'],
    ['Doe, Jane\tj@x.org\r\nTom\tt@x.org\na b@x.org', 'Doe, Jane|j@x.org Tom|t@x.org |a b@x.org'],
    ['Tom\nDoe, Jane <j@x.org>\nRoe; Ann <a@x.org>', '|Tom Doe, Jane|j@x.org |Roe Ann|a@x.org'],
    ['Tom,\nJane <j@x.org>', '|Tom Jane|j@x.org'],
    ['Tom\t\r\nJane\tj@x.org', '|Tom Jane|j@x.org'],
    ['a@x.org, b@x.org.', '|a@x.org |b@x.org'],
    ['mailto:a@x.org, nonsense', '|a@x.org |nonsense'],
    ['To: Ann <a@x.org>, b@x.org', 'Ann|a@x.org |b@x.org'],
    ['Cc: Doe, Jane <j@x.org>', 'Doe, Jane|j@x.org'],
    ['j@x.org (Jane Doe), t@x.org(Tom)', 'Jane Doe|j@x.org Tom|t@x.org'],
    ['Ann <a@x.org> <b@x.org> "Doe, Jane" <j@x.org>', 'Ann|a@x.org |b@x.org Doe, Jane|j@x.org'],
    ["'Ann' <mailto:a@x.org>; 'b@x.org'; O'Hara <o'hara@x.org>", "Ann|a@x.org |b@x.org O'Hara|o'hara@x.org"],
    [String.raw`"Eve\", b@x.org, \" <c@x.org>" <e@x.org>`, 'Eve", b@x.org, " <c@x.org>|e@x.org'],
    ['עו"ד דנה <d@x.il>, עו"ד יוסי <y@x.il>', 'עו"ד דנה|d@x.il עו"ד יוסי|y@x.il'],
    ['כהן, ד"ר דנה <d@x.il> ד"ר יוסי <y@x.il>', 'כהן, ד"ר דנה|d@x.il ד"ר יוסי|y@x.il'],
    ['ד"ר דנה\td@x.il\ny@x.il (ד"ר יוסי)', 'ד"ר דנה|d@x.il ד"ר יוסי|y@x.il'],
    ['\u200Fדנה <\u200Ed@x.il>\u200F, \u061Cy@x.il\u200E', 'דנה|d@x.il |y@x.il'],
    ['\u200Ba@x\u00AD.org\u202C', '|a@x.org'],
  ] as const)
    assert.equal(
      typedAddresses(text)
        .map(({ name, address }) => `${name}|${address}`)
        .join(' '),
      expected,
    )
})

test('a reply goes to the author, and never to the user unless nobody else is there', () => {
  const list = (names: string) =>
    names
      .split(' ')
      .filter(Boolean)
      .map(name => ({ address: name.includes('@') ? name : `${name}@x.org` }))
  const addresses = (names: string) => list(names).map(({ address }) => address)
  // The optional last column names the addresses of the account that holds the mail. With "home"
  // there, a mail from "me" counts as received and is answered to "me"; without it, the same mail
  // counts as the user's own, and the answer goes on to "home".
  for (const [from, replyTo, to, cc, expected, holder = 'me'] of [
    ['ann', '', 'ME bob', 'ann cy bob', 'ann / bob,cy'],
    ['ann', '', 'me+shop bob', 'bob+shop', 'ann / bob,bob+shop'],
    ['me', '', 'me+shop', '', 'me+shop / '],
    ['ann', 'list', 'list', 'me', 'list / '],
    ['ann', 'missing_mailbox@missing_domain', 'me friends@missing_domain', 'bob', 'ann / bob'],
    ['me', 'me', 'ann bob', 'cy', 'ann,bob / cy'],
    ['me', 'customer', 'me', '', 'customer / '],
    ['me', 'customer', 'me boss', '', 'customer / boss', ''],
    ['list', 'me', 'list', 'bob', 'list / bob'],
    ['list', 'ann', 'list', 'me', 'ann / list'],
    ['list', 'home', 'list', 'bob', 'home / list,bob'],
    ['ann', 'me', 'bob', '', 'me / bob'],
    ['me', '', 'me', '', 'me / '],
    ['me', '', 'home', 'bob', 'me / bob', 'home'],
    ['me', '', 'home', 'bob', 'home / bob'],
  ] as const) {
    const mail = { mail_from: list(from), mail_replyto: list(replyTo), mail_to: list(to), mail_cc: list(cc) }
    // "me" and "home" are the user's own addresses. The string relies on `to` coming before `cc`
    // in the result: "ann / bob,cy" is one recipient and two copies.
    const lists = Object.values(replyAddressing(mail, true, addresses('me home'), addresses(holder)))
    const found = lists.map(entries => entries.map(({ address }) => address).join()).join(' / ')
    assert.equal(found.replaceAll('@x.org', ''), expected)
  }
})

test('an own address is known by the letters of its domain and by their form in ASCII', () => {
  const [letters, ascii, ann] = ['me@müller.example', 'me@xn--mller-kva.example', 'ann@x.org']
  for (const [own, named] of [
    [letters, ascii],
    [ascii, letters],
  ]) {
    const mail = { mail_from: [{ address: named }], mail_replyto: [], mail_to: [{ address: ann }] }
    // The own address comes in one form and the mail names it in the other, as author and as copy.
    // Were the two not recognized as the same, the reply would go to the author instead of ann,
    // and `cc` would not be empty.
    const { to, cc } = replyAddressing({ ...mail, mail_cc: mail.mail_from }, true, [own!])
    assert.deepEqual([to.map(({ address }) => address), cc], [[ann], []])
  }
})

test('an address that replies are sent to does not hide behind the name of the sender', () => {
  const ann = { name: 'Ann', address: 'ann@paper.org' }
  const forger = { name: 'Ann', address: 'ann@paper-org.com' }
  const mail = { mail_from: [ann], mail_replyto: [ann, forger], mail_to: [], mail_cc: [] }
  // Both entries claim the same name, but the second address is not the one the mail came from. It
  // loses its name, so that the address itself is what the user sees.
  assert.deepEqual(replyAddressing(mail, false, []).to, [ann, { ...forger, name: '' }])
})

test('a half typed recipient comes back from other devices and programs as it was typed', () => {
  // The first row has its typed text in the name and a filler as address, the second has no name
  // and the text in front of the filler domain. In both, the text has to come back as address,
  // with an empty name.
  for (const [name, address, expected] of [
    ['jane@', 'unfinished@invalid', 'jane@'],
    ['', 'half@missing_domain', 'half'],
    ['Friends of Bob', 'missing_mailbox@missing_domain', 'Friends of Bob'],
  ] as const)
    assert.deepEqual(asTyped({ name, address }), { name: '', address: expected })
})
