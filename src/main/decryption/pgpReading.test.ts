/*
 * Runs mail made with a real GnuPG, and S/MIME mail from a test PKI, from a mail server through
 * sync and decryption to the stored row, then compares the row's body, status columns and files. A
 * test usually creates an account with a key, builds a message, hands it to `receive` or appends
 * and syncs it, and reads the result with `rowOf`, `opened` and `filesOf`. The mail world, the
 * GnuPG home and the imported keys are shared by all tests, so a key that one test leaves behind
 * is still there for the next. Tests therefore depend on running one after another, and several
 * replace `db.prepare` or make the proxy fail for a while, which has to be undone before the final
 * check.
 */
import assert from 'node:assert/strict'
import { mkdirSync, renameSync, rmdirSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { after, type TestContext, test } from 'node:test'
import { deflateRawSync } from 'node:zlib'
import { importRawMessageToLocalFolder } from '#main/backup/mailImport/LocalMailImport.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { forceFullResyncMailbox } from '#main/desktop/menus/folderOperations.ts'
import { syncSentByMessageId } from '#main/folders/singleMailSync.ts'
import { ensureLocalMailboxPath } from '#main/localCopy/accounts/LocalFolders.ts'
import { localMailStoreDir, rawSourceForPid } from '#main/localCopy/mails/LocalMailStore.ts'
import { PART_MARK } from '#main/mime/shared/partMark.ts'
import { onDecryptionKeyAdded } from '#main/openpgp/decryptionKeys.ts'
import { importKey } from '#main/openpgp/keys/keyImport.ts'
import { keyRequests } from '#main/openpgp/keys/keyRequests.ts'
import { getByFingerprint, getById } from '#main/openpgp/keys/PGPKeyDAO.ts'
import { loadOpenPgp } from '#main/openpgp/library.ts'
import { clearDecryptedContent } from '#main/security/DecryptedContentCache.ts'
import { smimeSubsystem } from '#main/smime/subsystem.ts'
import { forgetFolderSynced } from '#main/sync/FolderSyncStamps.ts'
import {
  ENTITY,
  FILE,
  filePart,
  filesOf,
  mailFrom,
  mixed,
  NOBODY,
  opened,
  receive,
  rowOf,
  TEXT,
  textPart,
} from '#test/mail/cryptoMail.ts'
import { multipart } from '#test/mail/rawMail.ts'
import { findSecrets } from '#test/secrets.ts'
import { ALL_MAIL, startGmail } from '#test/servers/gmail.ts'
import { startGnuPG, WHILE_EXPIRED_KEYS_LASTED } from '#test/servers/gnupg.ts'
import { createPki } from '#test/smimePki.ts'
import { hydrate, storeFolder } from '#test/storedFolder.ts'
import { type AccountOptions, assertSameAsServer, startMailWorld, until } from '#test/syncedAccount.ts'
import { retryEncryptedMails, runCryptoFollowUp } from './cryptoFollowUp.ts'
import { cryptoRequests } from './cryptoRequests.ts'

/**
 * Both fixtures must exist before the first key is created, because `signerBob` and the tests
 * below use them as soon as the module runs. They are released once, after the last test, not
 * between tests.
 */
const world = await startMailWorld()
const gpg = startGnuPG()
after(world.close)
after(gpg.stop)

const BOB = 'bob@example.org'
/**
 * Joins signature state and error into one string and drops whichever is null or empty. A state of
 * `valid` with the error `key-expired` reads "valid key-expired", a plain good signature reads
 * "valid", and a mail with neither a signature nor an error reads as an empty string.
 */
const verdictOf = (row: Record<string, unknown>) =>
  [row.pgp_signature_state, row.pgp_error].filter(Boolean).join(' ')
/**
 * Accepts both kinds of line end, so text that already has CRLF is not given a second carriage
 * return. GnuPG's output needs this before it can stand in a mail.
 */
const crlf = (text: string) => text.replace(/\r?\n/g, '\r\n')

/**
 * Imports only the public half, without naming a trust status. Such a key counts as confirmed,
 * which is why its signatures give "valid" where a key that merely arrived by mail gives
 * "valid-unconfirmed". The fingerprint is returned so that a caller can sign with exactly this key
 * even when another has the same address.
 */
async function trustedSigner(
  address: string,
  options?: Parameters<typeof gpg.createKey>[1],
): Promise<string> {
  const fingerprint = gpg.createKey(address, options)
  await importKey({ armored: gpg.publicKey(fingerprint) })
  return fingerprint
}

/**
 * The key carries the account's own address and is bound to the account on import. A passphrase in
 * the options protects the exported key but is not passed on to `importKey`, so mail to that key
 * stays locked until a test unlocks it or stores the passphrase.
 */
async function accountWithKey(options: Parameters<typeof gpg.createKey>[1] = {}, on?: AccountOptions) {
  const account = await world.addAccount(on)
  const fingerprint = gpg.createKey(account.user, options)
  const armored = gpg.privateKey(fingerprint, options.passphrase)
  const { key } = await importKey({ armored, mail_account_id: account.id })
  return { account, fingerprint, key }
}

/**
 * Later tests rely on this import when they sign as BOB and expect "valid". Where a test must not
 * pick a key by address, it uses this fingerprint instead.
 */
const signerBob = await trustedSigner(BOB)

// Each pair names the algorithm of the signing key and that of the encryption key, so every form
// of mail below is read once per key family.
for (const algorithms of [
  ['ed25519', 'cv25519'],
  ['rsa2048', 'rsa2048'],
  ['nistp256', 'nistp256'],
] as [string, string][]) {
  test(`mail that GnuPG made with ${algorithms[0]} keys reads in every form`, async () => {
    const { account, fingerprint: me } = await accountWithKey({ algorithms })
    const from = `${algorithms[0]}@example.org`
    const signer = await trustedSigner(from, { algorithms })
    // Long mails are read in a thread, which has no keys of its own.
    const isLong = algorithms[0] === 'rsa2048'
    // `Buffer.alloc` repeats FILE until 100,000 bytes are full, which makes the attachment long
    // enough for the threaded path. The other two key types use FILE itself and so cover the short
    // path.
    const bytes = isLong ? Buffer.alloc(100_000, FILE) : FILE
    const entity = mixed(textPart(TEXT), filePart('data.bin', bytes))
    // The text has two traps for inline signatures: a blank at the end of a line, which a
    // cleartext signature does not cover, and a line that begins with a dash, which has to be
    // escaped inside the armor and restored for display. For the long variant 12,000 lines of 14
    // characters add 168,000 characters.
    const inline = (...args: string[]) =>
      textPart(
        crlf(
          gpg.run(
            ['-u', signer, '--armor', ...args],
            `${TEXT} \n- dash\n${isLong ? 'One more line\n'.repeat(12_000) : ''}`,
          ).text,
        ),
      )
    const file = { 'data.bin': bytes }
    // After name and content each entry lists what the loop compares: the PGP status, the verdict
    // and the files. Encryption without a signature expects an empty verdict, not an error. Inline
    // forms carry no attachment, hence the empty object. The last one is encrypted with
    // compression switched off by `-z 0`.
    const cases: [string, string, string, string, object][] = [
      ['signed', gpg.signed(entity, signer), 'signed', 'valid', file],
      ['encrypted', gpg.encrypted(entity, me), 'decrypted', '', file],
      ['both at once', gpg.encrypted(entity, me, ['-u', signer, '--sign']), 'decrypted', 'valid', file],
      [
        'signed, then encrypted to a hidden key',
        gpg.encrypted(gpg.signed(entity, signer), me, ['--throw-keyids']),
        'decrypted',
        'valid',
        file,
      ],
      ['inline cleartext', inline('--clearsign'), 'signed', 'valid', {}],
      ['inline signed', inline('--sign'), 'signed', 'valid', {}],
      ['inline encrypted', inline('-r', me, '--sign', '--encrypt', '-z', '0'), 'decrypted', 'valid', {}],
    ]
    for (const [name, content, ...expected] of cases) {
      const row = await receive(account, mailFrom(from, content))
      assert.deepEqual([row.pgp_status, verdictOf(row), await filesOf(row.pid)], expected, name)
      // Finding the text is not enough: the armor must be gone too, or a mail that shows its raw
      // block around the cleartext would pass.
      assert.ok(row.mail_body.includes(TEXT) && !row.mail_body.includes('BEGIN PGP'), name)
    }
  })
}

test('a mail that is fetched by itself is opened or checked at once, without a second fetch', async () => {
  const { account, fingerprint: me } = await accountWithKey()
  // The first sync settles the account before any message is appended, so the bodies counted at
  // the end belong to the two mails that `syncSentByMessageId` fetches.
  await account.sync()
  for (const content of [gpg.encrypted(ENTITY, me, ['-u', BOB, '--sign']), gpg.signed(ENTITY, BOB)]) {
    const message = mailFrom(BOB, content)
    await account.append('Sent', message)
    // The pattern captures the ID without its angle brackets, which is the form the call takes.
    await syncSentByMessageId(account.id, /^Message-ID: <(.*)>/m.exec(message)![1]!)
    const row = rowOf(account.rows('Sent').at(-1)!.pid)
    assert.deepEqual(
      [verdictOf(row), row.mail_body.includes(TEXT), row.amount_attachments],
      ['valid', true, 1],
    )
  }
  // Two mails and two fetches of a whole body: a third would mean that opening or checking a mail
  // had gone back to the server for the source it already had.
  assert.equal(account.proxy.commands.filter(command => command.includes('BODY.PEEK[]')).length, 2)
})

test('while the keys cannot be read, an encrypted mail waits and does not pass for a plain one', async t => {
  const { account, fingerprint: me } = await accountWithKey()
  await account.append('INBOX', mailFrom(BOB, gpg.encrypted(ENTITY, me)))
  // The bound original is taken before the mock is installed. Calling `db.prepare` from inside the
  // mock would run into the mock again.
  const prepare = db.prepare.bind(db)
  // Only statements that read the key table fail. The sync can still store the mail, so what is
  // tested is a key lookup that breaks, not a database that is down.
  const fault = t.mock.method(db, 'prepare', (sql: string) => {
    if (sql.includes('FROM pgp_keys')) throw new Error('disk I/O error')
    return prepare(sql)
  })
  await account.sync()
  await runCryptoFollowUp()
  const { pid } = account.rows('INBOX')[0]!
  const answer = await cryptoRequests['crypto:ensure-mail-content'](NOBODY, { mailPid: pid })
  // The answer has to differ from that for a missing key or a damaged mail: nothing is known yet,
  // so the mail must stay open to another attempt. Once the mock is restored, the same mail opens
  // with its file.
  assert.deepEqual(answer, { status: 'unavailable', changed: false })
  fault.mock.restore()

  const row = await opened(pid)
  assert.deepEqual([row.mail_body.includes(TEXT), await filesOf(pid)], [true, { 'data.bin': FILE }])
})

test('an encrypted mail at which the server hangs up keeps no other closed, and is tried again after a reconnect', async () => {
  const { account, fingerprint: me } = await accountWithKey()
  for (const folder of ['Archive', 'Archive', 'INBOX'])
    await account.append(folder, mailFrom(BOB, gpg.encrypted(ENTITY, me)))
  await account.sync()
  const states = () =>
    ['Archive', 'INBOX'].flatMap(folder =>
      account.rows(folder).map(({ pid }) => rowOf(pid).crypto_content_status),
    )
  // The pattern asks for message 1, which exists in Archive as well as in INBOX, while the second
  // mail in Archive does not match it. So the mail that keeps failing stands beside one that could
  // be opened, and must not hold it up.
  account.proxy.onCommand(/FETCH 1 .*BODY\.PEEK\[\]/, { cut: 'before' }, 4)
  for (let cuts = 0; cuts < 4; cuts++) await runCryptoFollowUp()
  assert.deepEqual(states(), ['done', 'done', 'pending'])
  // After four follow-ups one mail is still pending. This call makes it due again, as after a
  // reconnect, and the two runs that follow must bring it to "done". The loop variable only counts
  // runs; no more cuts are expected here.
  retryEncryptedMails(60_000)
  for (let cuts = 0; cuts < 2; cuts++) await runCryptoFollowUp()
  assert.deepEqual(states(), ['done', 'done', 'done'])
})

test('a mail of Local Folders whose file cannot be read just then is opened later', async () => {
  const { id, user } = await world.addAccount()
  const fingerprint = gpg.createKey(user)
  const folder = ensureLocalMailboxPath(['Old'])
  assert.ok(folder.ok)
  const message = Buffer.from(mailFrom(BOB, gpg.encrypted(ENTITY, fingerprint)))
  await importRawMessageToLocalFolder(message, folder.accountId, folder.path)
  // The import returns no pid that the test uses, so the highest one is taken for the new mail.
  // That holds as long as nothing else stores mail at the same time.
  const { pid } = db.prepare<[], { pid: number }>('SELECT max(pid) AS pid FROM mails').get()!
  assert.equal(rowOf(pid).crypto_content_status, 'key-missing')

  const file = join(localMailStoreDir(), rawSourceForPid(pid)!.file)
  // A directory takes the place of the file, so the path exists but reading it fails. That is a
  // different case from a file that is gone, and the mail has to stay "pending" instead of being
  // given up.
  renameSync(file, `${file}.away`)
  mkdirSync(file)
  await importKey({ armored: gpg.privateKey(fingerprint), mail_account_id: id })
  // Importing the key alone moves the mail from "key-missing" to "pending". Waiting for this first
  // makes sure that the follow-up below really tries the unreadable file.
  await until(() => rowOf(pid).crypto_content_status === 'pending')
  await runCryptoFollowUp()
  assert.equal(rowOf(pid).crypto_content_status, 'pending')
  // The directory has to go first, since a file cannot be renamed onto a directory.
  rmdirSync(file)
  renameSync(`${file}.away`, file)
  assert.ok((await opened(pid)).mail_body.includes(TEXT))
})

test('a mail never looks more trustworthy than it is', async () => {
  const { account, fingerprint: me } = await accountWithKey()
  const good = gpg.signed(textPart('Pay 100'), BOB)
  // An unquoted parameter value may not contain "=", so one reader takes `sig=_1` for the boundary
  // and another stops at `sig`. By itself the mail is still "valid"; with a file added behind a
  // line that starts with `--sig-a`, which the two readers see differently, it must not be.
  const bare = good.replace('"sig"', 'sig=_1').replaceAll('--sig', '--sig=_1')
  const clear = crlf(gpg.run(['-u', BOB, '--clearsign'], 'Pay 100\n').text)
  // 30,000 lines of 12 characters make a signed text of about 360,000 characters. Below it stands
  // beside a shorter version that somebody else cut and that bears no valid signature, so the good
  // long text must not lend its verdict to the short one.
  const longer = crlf(gpg.run(['-u', BOB, '--clearsign'], `Pay 100\n${'if it rains\n'.repeat(30_000)}`).text)
  const sealed = crlf(gpg.run(['-u', BOB, '-r', me, '--armor', '--sign', '--encrypt'], 'Pay 100\n').text)
  const stranger = gpg.createKey('stranger@example.org')
  // The address equals Bob's apart from upper case. This key is not imported here; it arrives only
  // enclosed in a signed mail, where it matches the sender but must stay unconfirmed.
  const forger = gpg.createKey(`${BOB.toUpperCase()}`)
  const expired = await trustedSigner('old@example.org', { expired: true })
  const enclosed = filePart('key.asc', Buffer.from(gpg.publicKey(forger)), 'application/pgp-keys')
  // Entries are name, content, expected verdict and, if it is not Bob, the sender. Order matters
  // in wrapped mail: a signed part followed by foreign text is "valid partial", while the same
  // part below foreign text gives "none", so words on top never borrow the signature. Ambiguous
  // boundaries and additional parts inside the signed structure count as "unsigned-content", and
  // files beside an inline block as "unsigned-attachments", even if they call themselves a
  // signature.
  const cases: [string, string, string, string?][] = [
    ['a changed byte', good.replace('100', '900'), 'invalid bad-signature'],
    ['a changed byte, inline', textPart(clear.replace('100', '900')), 'invalid bad-signature'],
    [
      'a third part',
      good.replace('--sig--', `--sig\r\n${textPart('to Mallory')}\r\n--sig--`),
      'invalid unsigned-content',
    ],
    ['a boundary with "=" and without quotes', bare, 'valid'],
    [
      'the same with a file for a server that ends it there',
      `${bare}--sig-a\r\n${filePart('bill.pdf', FILE)}\r\n`,
      'invalid unsigned-content',
    ],
    [
      'a second boundary',
      good.replace('boundary="sig"', `boundary="sig"; boundary*=utf-8''z`),
      'invalid unsigned-content',
    ],
    [
      'a boundary that only some readers see',
      good
        .replace('boundary="sig"', '(x)boundary=evil; boundary="sig"')
        .replace('\r\n\r\n', `\r\n\r\n--evil\r\n${textPart('to Mallory')}\r\n--evil--\r\n`),
      'invalid unsigned-content',
    ],
    ['cut off', good.replace('--sig--', ''), 'error malformed'],
    ['wrapped in unsigned parts', mixed(textPart('to Mallory'), good), 'none'],
    ['the text of a mailing list below', mixed(good, textPart('Leave the list')), 'valid partial'],
    ['text around the block', textPart(`To Mallory:\r\n${clear}`), 'valid partial'],
    [
      'a long text that somebody else cut',
      mixed(textPart(clear.replace('100', '100\r\n[…]'), 'text/markdown'), textPart(longer)).replace(
        'mixed',
        'alternative',
      ),
      'invalid unsigned-content',
    ],
    [
      'a file beside the block',
      mixed(textPart(clear), filePart('bill.pdf', FILE)),
      'valid unsigned-attachments',
    ],
    [
      'a file that calls itself a signature',
      mixed(textPart(clear), filePart('smime.p7s', FILE, 'application/pkcs7-signature')),
      'valid unsigned-attachments',
    ],
    [
      'a file beside the encryption',
      mixed(textPart(sealed), filePart('bill.pdf', FILE)),
      'valid unsigned-attachments',
    ],
    [
      'a named text beside the encryption',
      mixed(textPart(sealed), textPart('to Mallory', 'text/plain; name="bill.txt"')),
      'valid unsigned-attachments',
    ],
    ['another sender', good, 'mismatch sender-mismatch', 'boss@example.org'],
    ['the signer as second sender', good, 'mismatch sender-mismatch', `boss@example.org, ${BOB}`],
    ['an unknown key', gpg.signed(textPart('Hi'), stranger), 'unknown-key'],
    [
      'a key that just arrived',
      gpg.signed(mixed(textPart('Hi'), enclosed), forger),
      'valid-unconfirmed key-unconfirmed',
    ],
    [
      'an expired key',
      gpg.signed(textPart('Hi'), expired, WHILE_EXPIRED_KEYS_LASTED),
      'valid key-expired',
      'old@example.org',
    ],
  ]
  for (const [name, content, expected, from = BOB] of cases)
    assert.equal(verdictOf(await receive(account, mailFrom(from, content))), expected, name)
})

test('a good signature is no forged one because its key is old, its boundary odd or its sender’s clock ahead', async () => {
  const account = await world.addAccount()
  // Three days ahead, with hyphens, colons, milliseconds and the final Z removed, which leaves the
  // compact YYYYMMDDThhmmss form that `--faked-system-time` takes.
  const ahead = new Date(Date.now() + 3 * 86_400_000).toISOString().replace(/[-:]|\.\d+Z/g, '')
  const rsa = { algorithms: ['rsa1024', 'rsa1024'] as [string, string] }
  const archived = await trustedSigner('archived@old.test', { ...rsa, expired: true })
  const dsa = await trustedSigner('dsa@old.test', { algorithms: ['dsa2048', 'elg2048'] })
  // Extended without the part that takes encryption.
  const extended = gpg.createKey('extended@old.test', { expired: true })
  // The asterisk addresses the subkeys, and only those that have not expired, so the command runs
  // with the arguments for the time when the key was still good. One day later they expire again.
  // The next command has no asterisk and lifts the limit from the primary key alone, which
  // therefore signs validly while its encryption subkey stays expired. The export has to wait for
  // both.
  gpg.run([...WHILE_EXPIRED_KEYS_LASTED, '--quick-set-expire', extended, '1d', '*'])
  gpg.run(['--quick-set-expire', extended, '0'])
  await importKey({ armored: gpg.publicKey(extended) })
  const sha1 = ['--digest-algo', 'SHA1']
  // SHA-1 appears twice on purpose: a signature from the time of the archived key passes with
  // "key-expired", while a fresh one by Bob with the same digest is an "error", though not
  // "invalid". The last entry renames the boundary to one with a blank in it; the lookbehind
  // restricts the change to the quoted parameter and the delimiter lines.
  const cases: [string, string, string][] = [
    ['dsa@old.test', gpg.signed(textPart('Hi'), dsa), 'valid'],
    ['extended@old.test', gpg.signed(textPart('Hi'), extended), 'valid'],
    [
      'archived@old.test',
      gpg.signed(textPart('Hi'), archived, [...WHILE_EXPIRED_KEYS_LASTED, ...sha1]),
      'valid key-expired',
    ],
    [BOB, gpg.signed(textPart('Hi'), signerBob, sha1), 'error'],
    [BOB, gpg.signed(textPart('Hi'), signerBob, ['--faked-system-time', ahead]), 'valid'],
    [BOB, gpg.signed(textPart('Hi'), signerBob).replaceAll(/(?<="|--)sig/g, 'a sig'), 'valid'],
  ]
  for (const [from, content, expected] of cases)
    assert.equal(verdictOf(await receive(account, mailFrom(from, content))), expected)
})

test('nothing that is readable of an encrypted mail is left out: subject, page, and text below', async () => {
  const { account, fingerprint: me } = await accountWithKey()
  const inline = crlf(gpg.run(['-u', BOB, '-r', me, '--armor', '--sign', '--encrypt'], 'SECRET\n').text)
  // Every line of the armor ends up in its own `div`, as a mail program does that turns typed text
  // into HTML. The block has to be put together again from the page before it can be decrypted.
  const page = textPart(`<div>${inline.replaceAll('\r\n', '</div>\r\n<div>')}</div>`, 'text/html')
  // `replace` with a string changes only the first line break, so the subject becomes another
  // header of the encrypted part. Decoded, `F=C3=BCr_dich` is "Für dich": C3 BC is the ü in UTF-8
  // and the underscore a blank.
  const hidden = gpg.encrypted(
    textPart('SECRET').replace('\r\n', '\r\nSubject: =?utf-8?Q?F=C3=BCr_dich?=\r\n'),
    me,
  )
  const sealed = gpg.encrypted(textPart('SECRET'), me, ['-u', BOB, '--sign'])
  const armor = /-----BEGIN PGP MESSAGE.+END PGP MESSAGE-----/s.exec(sealed)![0]
  const version =
    'Content-Type: application/pgp-encrypted; name="PGPMIME version identification"\r\n\r\nVersion: 1'
  // The same encrypted content, but no longer declared as multipart/encrypted: an empty text, the
  // version part and the armor as an ordinary file. One case below even lacks the empty text.
  const takenApart = mixed(textPart(''), version, filePart('encrypted.asc', Buffer.from(armor)))
  const cases: [string, string, RegExp][] = [
    [textPart(`${inline}\r\nMeet me at noon`), 'valid partial', /^SECRET<br>.*Meet me at noon/],
    [mixed(textPart(inline), textPart('Meet me at noon')), 'valid partial', /^SECRET<br>.*Meet me at noon/],
    [mixed(textPart(' \r\n'), textPart(inline)), 'valid', /^SECRET<br>/],
    [page, 'valid', /^SECRET<br>/],
    [hidden, '', /^Für dich<br>.*SECRET/],
    [takenApart, 'valid', /^SECRET<br>/],
    [mixed(version, filePart('encrypted.asc', Buffer.from(armor))), 'valid', /^SECRET<br>/],
    [textPart(`\ufeff${inline}`), 'valid', /^SECRET<br>/],
    [sealed.replace(armor, inline), 'valid', /^SECRET<br>/],
  ]
  for (const [content, verdict, body] of cases) {
    const row = await receive(account, mailFrom(BOB, content, '...'))
    assert.equal(verdictOf(row), verdict)
    assert.match(row.mail_body, body)
    // By this line the list knows a hidden subject.
    assert.equal(String(row.mail_preview).startsWith('Für dich\n'), content === hidden)
    // Neither the version part nor `encrypted.asc` may remain as an attachment once its content is
    // the mail's text.
    assert.deepEqual(await filesOf(row.pid), {})
  }
})

test('a signed text that is too long to be shown whole is checked, and its beginning shows without armor', async () => {
  const account = await world.addAccount()
  // One line of 8 characters and 30,000 of 14 make 420,008, more than is displayed. The signature
  // still has to be checked over the whole text, not over the part that is shown.
  const clear = gpg.run(['-u', BOB, '--clearsign'], `Pay 100\n${'One more line\n'.repeat(30_000)}`).text
  for (const [text, expected] of [
    [clear, 'valid'],
    [clear.replace('100', '900'), 'invalid bad-signature'],
  ] as const) {
    const row = await receive(account, mailFrom(BOB, textPart(crlf(text))))
    // The dot in `.00` lets one pattern fit both the true "Pay 100" and the changed "Pay 900". The
    // closing `[…]` proves that the text was cut.
    assert.deepEqual([verdictOf(row), /^Pay .00<br>.*\[…\]<br>$/s.test(row.mail_body)], [expected, true])
  }
})

test('blanks that a signature does not cover join none of its lines', async () => {
  const account = await world.addAccount()
  const clear = crlf(gpg.run(['-u', BOB, '--clearsign'], 'Pay 1\n0 more\n').text)
  const type = 'text/plain; format=flowed; delsp=yes'
  // A cleartext signature ignores blanks at line ends, so the added one leaves it valid. But under
  // `format=flowed` that blank marks a soft break, and `delsp` would remove it: "Pay 1" and "0
  // more" would join to "Pay 10 more" under a good signature. The break must therefore survive.
  const row = await receive(account, mailFrom(BOB, textPart(clear.replace('Pay 1', 'Pay 1 '), type)))
  assert.deepEqual([verdictOf(row), /Pay 1 *<br>0 more/.test(row.mail_body)], ['valid', true])
})

test('a name that somebody else appended to a key is not the key’s, and a flood of signatures is not worked through', async () => {
  const account = await world.addAccount()
  const name = Buffer.from('Boss <boss@example.org>')
  // Appends a bare user ID packet to Bob's key: 0xb4 is the header for one with a single length
  // byte, followed by the length 23 and the name. No signature by the key binds this name to it,
  // so it may not count as one of the key's addresses.
  const renamed = Buffer.concat([gpg.run(['--export', signerBob]).bytes, Buffer.of(0xb4, name.length), name])
  await receive(account, mailFrom('mallory@example.org', mixed(textPart('Hi'), filePart('key.gpg', renamed))))
  const replayed = await receive(
    account,
    mailFrom('boss@example.org', gpg.signed(textPart('Yes'), signerBob)),
  )
  assert.equal(verdictOf(replayed), 'mismatch sender-mismatch')

  const one = gpg.run(['-u', signerBob, '--detach-sign'], textPart('Yes')).bytes
  // The same good signature 500 times over, as base64 in lines of 64 characters. It replaces the
  // armor's body below, so a single one would verify, but the mail has to be refused as malformed
  // because of the number.
  const flood = Buffer.concat(Array(500).fill(one)).toString('base64').replace(/.{64}/g, '$&\r\n')
  const flooded = gpg
    .signed(textPart('Yes'), signerBob)
    .replace(/(?<=SIGNATURE-----\r\n\r\n)[^-]+(?=-----END)/, `${flood}\r\n`)
  assert.equal(verdictOf(await receive(account, mailFrom(BOB, flooded))), 'error malformed')
})

test('a key that is confirmed for one address vouches for no other that its owner adds', async () => {
  const account = await world.addAccount()
  const dora = await trustedSigner('dora@example.org')
  // The name is added after Dora's key was imported and confirmed, so the program first learns of
  // it from the copy enclosed in the mail. One and the same signed content then gives "valid" from
  // her known address and "valid-unconfirmed" from the new one.
  gpg.run(['--quick-add-uid', dora, 'Boss <boss@example.org>'])
  const enclosed = filePart('key.asc', Buffer.from(gpg.publicKey(dora)), 'application/pgp-keys')
  const signed = gpg.signed(mixed(textPart('Hi'), enclosed), dora)
  assert.equal(verdictOf(await receive(account, mailFrom('dora@example.org', signed))), 'valid')
  assert.equal(
    verdictOf(await receive(account, mailFrom('boss@example.org', signed))),
    'valid-unconfirmed key-unconfirmed',
  )
})

test('a signature inside a locked mail follows what the user decides about its key, if need be with the passphrase', async () => {
  const { account, fingerprint } = await accountWithKey({ passphrase: 'sesame' })
  const signer = await trustedSigner('dora@example.org')
  const { pid } = await receive(
    account,
    mailFrom('dora@example.org', gpg.encrypted(ENTITY, fingerprint, ['-u', signer, '--sign'])),
  )
  await cryptoRequests['pgp:unlock-mail'](NOBODY, { mailPid: pid, passphrase: 'sesame' })
  // A decision about the key first sets the stored state back to "pending", and `opened` then has
  // it judged again. Without waiting in between, the old verdict could be read as the new one.
  const afterJudging = async (status: 'trusted' | 'rejected') => {
    await keyRequests['pgp:set-trust-status'](NOBODY, { id: getByFingerprint(signer, false)!.id, status })
    await until(() => rowOf(pid).pgp_signature_state === 'pending')
    return verdictOf(await opened(pid))
  }
  assert.equal(await afterJudging('rejected'), 'mismatch key-rejected')
  // Up to here the decrypted content was still in memory, so the rejection could be applied
  // without a passphrase. The signature lies inside the encryption; with the memory cleared it
  // cannot be reached, and the next judgement ends in "error".
  clearDecryptedContent('app locked')
  assert.equal(await afterJudging('trusted'), 'error')
  const recheck = (passphrase?: string) =>
    cryptoRequests['pgp:recheck-signature'](NOBODY, { mailPid: pid, passphrase })
  // The array awaits its elements from left to right, so the attempts run in this order: the two
  // that fail must leave the mail in a state that the right passphrase can still settle.
  assert.deepEqual(
    [await recheck(), await recheck('wrong'), await recheck('sesame')],
    [
      { ok: false, reason: 'needs-passphrase' },
      { ok: false, reason: 'wrong-passphrase' },
      { ok: true, state: 'valid' },
    ],
  )
})

test('stored verdicts follow what becomes of the key', async () => {
  const account = await world.addAccount()
  const signer = gpg.createKey('carol@example.org')
  // Exported before the key is revoked further down. It serves first as the import that makes the
  // key known, and at the end as the outdated copy.
  const unrevoked = gpg.publicKey(signer)
  const { pid } = await receive(account, mailFrom('carol@example.org', gpg.signed(ENTITY, signer)))
  // Receives a change that is already under way, waits for it, then for the mail to be marked
  // "pending", and returns the verdict after the new check. So each step below tests that the
  // change reached a mail already stored.
  const afterwards = async (change: unknown) => {
    await change
    await until(() => rowOf(pid).pgp_signature_state === 'pending')
    return verdictOf(await opened(pid))
  }
  const setTrust = (status: 'trusted' | 'rejected', email = 'carol@example.org') =>
    keyRequests['pgp:set-trust-status'](NOBODY, { id: getByFingerprint(signer, false)!.id, status, email })
  assert.equal(
    await afterwards(importKey({ armored: unrevoked, trust: 'pending' })),
    'valid-unconfirmed key-unconfirmed',
  )
  assert.partialDeepStrictEqual(await setTrust('trusted', 'boss@example.org'), { ok: false })
  assert.equal(await afterwards(setTrust('rejected')), 'mismatch key-rejected')
  assert.equal(await afterwards(setTrust('trusted')), 'valid')
  gpg.revoke(signer)
  assert.match(await afterwards(importKey({ armored: gpg.publicKey(signer) })), /key-revoked/)

  await receive(account, mailFrom('mallory@example.org', textPart(crlf(unrevoked))))
  assert.equal(getByFingerprint(signer, false)!.is_revoked, 1, 'an old copy takes no revocation back')
})

test('a locked mail waits for its passphrase, also beside another key that needs none', async () => {
  // The passphrase ends in a blank, which must be kept: a passphrase trimmed on its way would no
  // longer open the key.
  const { account, fingerprint, key } = await accountWithKey({ passphrase: 'open sesame ' })
  await keyRequests['pgp:generate-key'](NOBODY, {
    name: 'Me',
    email: account.user,
    mail_account_id: account.id,
  })
  // A function, so that two separate mails are made. The first is unlocked by hand; the second
  // stays locked until the passphrase is stored at the end and must then open without a request of
  // its own.
  const message = () => mailFrom(BOB, gpg.encrypted(ENTITY, fingerprint))
  const [first, second] = [await receive(account, message()), await receive(account, message())]
  assert.deepEqual([first.crypto_content_status, await filesOf(first.pid)], ['locked', {}])

  const unlock = (passphrase: string) =>
    cryptoRequests['pgp:unlock-mail'](NOBODY, { mailPid: first.pid, passphrase })
  assert.deepEqual(await unlock('wrong'), {
    ok: false,
    status: 'encrypted-locked',
    error: 'Invalid passphrase.',
  })
  // A wrong passphrase may not alter a single column of the row.
  assert.deepEqual(rowOf(first.pid), first)
  assert.deepEqual(await unlock('open sesame '), { ok: true })
  assert.deepEqual(await filesOf(first.pid), { 'data.bin': FILE })

  clearDecryptedContent('app locked')
  // After the memory is cleared the file is still listed, but with null for its content, and the
  // window is told once which mail needs the passphrase. `crypto:prepare-attachments` then makes
  // it available again.
  assert.deepEqual(await filesOf(first.pid), { 'data.bin': null })
  assert.deepEqual(world.sent('crypto:attachment-needs-passphrase'), [{ mailPid: first.pid }])
  await cryptoRequests['crypto:prepare-attachments'](NOBODY, {
    mailPid: first.pid,
    passphrase: 'open sesame ',
  })
  assert.deepEqual(await filesOf(first.pid), { 'data.bin': FILE })

  await keyRequests['pgp:store-passphrase'](NOBODY, { id: key.id, passphrase: 'open sesame ' })
  await until(() => rowOf(second.pid).mail_body.includes(TEXT))
})

test('a mail that was opened stays readable when its folder is fetched anew without the passphrase', async () => {
  const { account, fingerprint } = await accountWithKey({ passphrase: 'sesame' })
  const { pid } = await receive(account, mailFrom(BOB, gpg.encrypted(ENTITY, fingerprint)))
  await cryptoRequests['pgp:unlock-mail'](NOBODY, { mailPid: pid, passphrase: 'sesame' })
  // Without this the text could simply come from memory. The mail now has to survive the new fetch
  // of its folder from what was stored, as no passphrase is given afterwards.
  clearDecryptedContent('app locked')
  const mailboxId = account.mailboxId('INBOX')
  await forceFullResyncMailbox({ mail_account_id: account.id, mailboxId, mailboxPath: 'INBOX' })
  await assertSameAsServer(account, 'INBOX')
  assert.ok((await opened(pid)).mail_body.includes(TEXT))
})

for (const road of ['whole sync', 'its new folder cannot be read at first', 'live']) {
  test(`a mail that was opened stays readable when another device moves it, though its key is gone (${road})`, async () => {
    const { account, fingerprint, key } = await accountWithKey()
    await receive(account, mailFrom(BOB, gpg.encrypted(ENTITY, fingerprint)))
    // With the key gone the moved copy cannot be decrypted again. Its text can only come from the
    // row that was opened before, so the program has to recognise both as the same mail.
    await keyRequests['pgp:delete-key'](NOBODY, { id: key.id })
    if (road === 'live') await account.goLive()
    await (await account.other('INBOX')).messageMove('1', 'Archive')
    if (road === 'live') await until(() => account.rows('INBOX').length === 0)
    // The first sync sees the mail vanish from INBOX but may not look into Archive. What was
    // decrypted has to outlast that gap, until the fault is cleared and the second sync finds the
    // mail.
    if (road.startsWith('its')) account.proxy.onCommand(/ SELECT "?Archive/, { refuse: 'NO [INUSE] Busy' })
    await account.sync()
    account.proxy.clear()
    await account.sync()
    const [moved] = account.rows('Archive')
    assert.ok((await opened(moved!.pid)).mail_body.includes(TEXT))
  })
}

test('the files of an encrypted mail open without a network, though none is on the disk in the clear', async () => {
  const { account, fingerprint } = await accountWithKey()
  const { pid } = await receive(account, mailFrom(BOB, gpg.encrypted(ENTITY, fingerprint)))
  assert.equal((await opened(pid)).crypto_content_status, 'done')
  // The pattern matches any command, so from here on the server answers nothing. With the memory
  // cleared as well, the file must come from the local disk.
  account.proxy.onCommand(/./, { cut: 'before' })
  clearDecryptedContent('test')
  assert.deepEqual(await filesOf(pid), { 'data.bin': FILE })
  const copy = db.prepare('SELECT cached_path FROM attachments WHERE mail_pid = ?').pluck().get(pid)
  // Searches the folder of the stored copy for the bytes of FILE. An empty result shows that the
  // copy which just served the file offline is not kept in readable form.
  assert.deepEqual(findSecrets(dirname(String(copy)), { file: FILE }), [])
})

test('the files of an unlocked mail can be unlocked again where another device has moved it', async () => {
  const { account, fingerprint } = await accountWithKey({ passphrase: 'sesame' })
  const { pid } = await receive(account, mailFrom(BOB, gpg.encrypted(ENTITY, fingerprint)))
  await cryptoRequests['pgp:unlock-mail'](NOBODY, { mailPid: pid, passphrase: 'sesame' })
  await (await account.other('INBOX')).messageMove('1', 'Archive')
  await account.sync()
  const [moved] = account.rows('Archive')
  // The move creates a row that needs the passphrase again, although the mail was unlocked at its
  // old place. Its file is listed without content until the passphrase is given for the new pid.
  assert.equal((await opened(moved!.pid)).crypto_content_status, 'locked')
  assert.deepEqual(await filesOf(moved!.pid), { 'data.bin': null })
  await cryptoRequests['crypto:prepare-attachments'](NOBODY, { mailPid: moved!.pid, passphrase: 'sesame' })
  assert.deepEqual(await filesOf(moved!.pid), { 'data.bin': FILE })
})

test('a mail that was archived on Gmail stays readable when another device deletes it, though its key is gone', async () => {
  const gmail = await startGmail({ labelFolders: true })
  after(gmail.stop)
  const { account, fingerprint, key } = await accountWithKey({}, { own: gmail.login })
  gmail.deliver(mailFrom(BOB, gpg.encrypted(ENTITY, fingerprint)))
  await account.sync()
  const { pid, uid } = account.rows('INBOX')[0]!
  await opened(pid)
  await keyRequests['pgp:delete-key'](NOBODY, { id: key.id })
  // Puts the row into All Mail by hand, as archiving would, while it keeps its INBOX uid. The next
  // line removes the INBOX label on the server, so both sides agree that the mail was archived.
  db.prepare('UPDATE mails SET mailbox_id = ? WHERE pid = ?').run(account.mailboxId(ALL_MAIL), pid)
  await (await account.other('INBOX')).messageDelete(String(uid), { uid: true })

  await account.goLive()
  account.proxy.onCommand(/ SELECT .*Trash/, { refuse: 'NO [INUSE] Busy' })
  // Counted before the move, so that only attempts to select Trash that follow it end the wait. At
  // that point the program has looked for the mail there and been refused; it must not drop the
  // decrypted text on that account.
  const before = account.proxy.commands.length
  await (await account.other(ALL_MAIL)).messageMove('1', '[Gmail]/Trash', { uid: true })
  await until(() => account.proxy.commands.slice(before).some(line => / SELECT .*Trash/.test(line)))
  await account.sync()
  account.proxy.clear()
  await account.sync()
  const [deleted] = account.rows('[Gmail]/Trash')
  assert.ok((await opened(deleted!.pid)).mail_body.includes(TEXT))
  // The next connection finds what is left.
  account.proxy.cut()
  await until(() => account.rows(ALL_MAIL).length === 0)
})

test('an encrypted draft that another device has sent goes with the next look into its folder', async () => {
  const { account, fingerprint } = await accountWithKey()
  await receive(account, mailFrom(account.user, gpg.encrypted(ENTITY, fingerprint)), 'Drafts')
  await (await account.other('Drafts')).messageDelete('1')
  // Drops the note of when Drafts was last synced, so that the sync below really looks into the
  // folder and notices the deletion.
  forgetFolderSynced(account.mailboxId('Drafts'))
  await account.sync({ folders: ['Drafts'] })
  assert.deepEqual(account.rows('Drafts'), [])
})

test('the decrypted text of a mail goes to no other one whose answers somebody else gets', async () => {
  const { account, fingerprint, key } = await accountWithKey()
  const mail = `Reply-To: ${BOB}\r\n${mailFrom(BOB, gpg.encrypted(ENTITY, fingerprint))}`
  // All three copies get the same date, which leaves the Reply-To header as the only difference
  // between the one in Junk and the others.
  const now = new Date()
  await account.append('INBOX', mail, [], now)
  await account.sync()
  assert.ok((await opened(account.rows('INBOX')[0]!.pid)).mail_body.includes(TEXT))
  await keyRequests['pgp:delete-key'](NOBODY, { id: key.id })
  // Only the first occurrence is replaced, and that is the Reply-To in front; the From line still
  // names Bob. As the key is deleted, the copies can be readable only through the text already
  // decrypted. The altered one must not get it, because a reply quoting it would go to Eve, while
  // the identical one in Archive does.
  await account.append('Junk', mail.replace(BOB, 'eve@example.org'), [], now)
  await account.append('Archive', mail, [], now)
  await account.sync()
  const isReadable = async (path: string) =>
    (await opened(account.rows(path)[0]!.pid)).mail_body.includes(TEXT)
  assert.deepEqual([await isReadable('Junk'), await isReadable('Archive')], [false, true])
})

test('a mail that another device has moved away opens with its own text, not with that of one that shares its Message-ID', async () => {
  const { account, fingerprint } = await accountWithKey({ passphrase: 'sesame' })
  const own = mailFrom(BOB, gpg.encrypted(ENTITY, fingerprint))
  const [id] = /^Message-ID: .*/m.exec(own)!
  const foreign = gpg.encrypted(textPart('From Eve'), fingerprint)
  await receive(account, own)
  // The second mail takes over the complete Message-ID line of the first. `.` stops before the
  // carriage return, so the line end stays intact.
  const { pid } = await receive(account, mailFrom('eve@example.org', foreign).replace(/^Message-ID: .*/m, id))
  const unlock = () => cryptoRequests['pgp:unlock-mail'](NOBODY, { mailPid: pid, passphrase: 'sesame' })
  const other = await account.other('INBOX')
  await other.messageMove('2', 'Archive')
  // The second mail is gone from INBOX and the program has not heard of it. A search by Message-ID
  // would now find Bob's mail there, so the unlock has to report "unavailable" rather than store
  // the wrong text.
  assert.partialDeepStrictEqual(await unlock(), { ok: false, status: 'unavailable' })
  assert.ok(!rowOf(pid).mail_body.includes(TEXT))

  // Back under another uid, behind the other one.
  await other.mailboxOpen('Archive')
  await other.messageMove('1', 'INBOX')
  // The ID now matches two mails in INBOX, and the wanted one comes second. It has to be told
  // apart by more than its ID.
  assert.deepEqual(await unlock(), { ok: true })
  assert.ok(rowOf(pid).mail_body.includes('From Eve'))
})

test('a mail opens in an account that has no key, with the one of another account', async () => {
  const { account: owner, fingerprint } = await accountWithKey()
  const pki = createPki()
  after(pki.remove)
  const me = pki.person(owner.user)
  // One mail for each system, both for the address of the first account. The S/MIME one loses its
  // leading MIME-Version line so that it can serve as content below the headers of `mailFrom`.
  const messages = [
    gpg.encrypted(ENTITY, fingerprint),
    pki.encrypt(ENTITY, me).replace(/^MIME-Version.*\r?\n/, ''),
  ]
  const elsewhere = await world.addAccount()
  const waiting = await receive(elsewhere, mailFrom(BOB, messages[1]!))
  assert.equal(waiting.crypto_content_status, 'key-missing')
  // The certificate goes to the owner's account, yet the mail waiting in the other account has to
  // open as well.
  await smimeSubsystem.requests['smime:import-pkcs12'](NOBODY, {
    fileData: pki.pkcs12(me, 'x'),
    password: 'x',
    mail_account_id: owner.id,
  })
  await until(() => rowOf(waiting.pid).mail_body.includes(TEXT))
  for (const message of messages) {
    const row = await receive(elsewhere, mailFrom(BOB, message))
    assert.deepEqual([row.mail_body.includes(TEXT), await filesOf(row.pid)], [true, { 'data.bin': FILE }])
  }
})

test('a few kilobytes that unpack to millions of letters are cut, or refused for good', async () => {
  const { account, fingerprint: me } = await accountWithKey()
  const write = (megabytes: number, ...args: string[]) =>
    textPart(crlf(gpg.run([...args, '--armor'], 'é&'.repeat((megabytes * 1024 * 1024) / 3)).text))
  const cases: [string, string, string][] = [
    ['signed', write(5, '-u', BOB, '--sign'), 'done'],
    ['encrypted', write(5, '-r', me, '--encrypt'), 'done'],
    ['signed, too large', write(70, '-u', BOB, '--sign'), 'failed'],
    ['encrypted, too large', write(70, '-r', me, '--encrypt'), 'failed'],
  ]
  for (const [name, content, status] of cases) {
    const row = await receive(account, mailFrom(BOB, content))
    assert.equal(row.crypto_content_status, status, name)
    if (status === 'done') assert.match(row.mail_body, /^(?:é&amp;){1000,}.{0,20}\[…\]/, name)
    assert.ok(row.mail_body.length < 10_000_000, name)
  }
})

test('a mail opens when its key arrives, and says so when it is damaged', async () => {
  const { account } = await accountWithKey()
  // A second key for the same address that so far exists only in GnuPG, so the account has a key
  // but not the one these mails need.
  const me = gpg.createKey(account.user)
  const content = gpg.encrypted(ENTITY, me)
  const waiting = [
    await receive(account, mailFrom(BOB, content)),
    await receive(account, mailFrom(BOB, gpg.encrypted(ENTITY, me, ['--throw-keyids']))),
  ]
  // The hidden recipient may be a locked key that another test has left.
  assert.match(waiting.map(row => row.crypto_content_status).join(), /^key-missing,(?:key-missing|locked)$/)
  await importKey({ armored: gpg.privateKey(me), mail_account_id: account.id })
  await until(() => waiting.every(({ pid }) => rowOf(pid).mail_body.includes(TEXT)))

  const lines = content.split('\r\n')
  // Points three lines above the end of the armor, into the data. The first damaged mail has that
  // line reversed, which is still valid base64 of the same length but other bytes; the second
  // lacks this line and both its neighbours. Both must end as "failed", not as waiting for a key,
  // since the key is there.
  const last = lines.findIndex(line => line.startsWith('-----END')) - 3
  for (const damaged of [
    lines.with(last, [...lines[last]!].reverse().join('')),
    lines.toSpliced(last - 1, 3),
  ]) {
    const row = await receive(account, mailFrom(BOB, damaged.join('\r\n')))
    assert.deepEqual([row.crypto_content_status, row.mail_body.includes(TEXT)], ['failed', false])
  }
})

test('a mail opens that has padding behind its compressed text', async () => {
  const { account, fingerprint } = await accountWithKey()
  const openpgp = await loadOpenPgp()
  const text = (await openpgp.createMessage({ text: TEXT })).packets.write()
  // The packet is filled by hand, because the library's own compression would add no padding.
  // OpenPGP's ZIP is raw deflate without a header, hence `deflateRawSync`; the 99 bytes behind it
  // belong to no compressed data and must be ignored.
  const packet = Object.assign(new openpgp.CompressedDataPacket(), {
    algorithm: openpgp.enums.compression.zip,
    compressed: Buffer.concat([deflateRawSync(text), Buffer.alloc(99, 'x')]),
  })
  const packets = new openpgp.PacketList<InstanceType<typeof openpgp.CompressedDataPacket>>()
  packets.push(packet)
  const encryptionKeys = await openpgp.readKey({ armoredKey: gpg.publicKey(fingerprint) })
  const armored = await openpgp.encrypt({ message: new openpgp.Message(packets), encryptionKeys })
  assert.ok((await receive(account, mailFrom(BOB, textPart(crlf(armored))))).mail_body.includes(TEXT))
})

test('what is readable of a mail that stays closed is shown', async () => {
  const account = await world.addAccount()
  const stranger = gpg.createKey('stranger@example.org')
  const inline = crlf(gpg.run(['-r', stranger, '--armor', '--encrypt'], 'SECRET').text)
  for (const content of [
    textPart(`${inline}\r\nMeet me at noon`),
    mixed(textPart(inline), textPart('Meet me at noon')),
    mixed(gpg.encrypted(ENTITY, stranger), textPart('Meet me at noon')),
  ]) {
    const row = await receive(account, mailFrom(BOB, content))
    assert.equal(row.crypto_content_status, 'key-missing')
    // The notice stands first, then what was readable in the mail, whether it was below the armor
    // in the same part or in a part of its own.
    assert.match(row.mail_body, /^<p>This message is PGP encrypted.*Meet me at noon/s)
  }
})

test('a mail that is being opened while its key comes opens with it', async t => {
  const { account, fingerprint, key } = await accountWithKey()
  const uid = await account.append('INBOX', mailFrom(BOB, gpg.encrypted(ENTITY, fingerprint)))
  const secret = getById(key.id)!.encrypted_private_key
  const store = db.prepare('UPDATE pgp_keys SET encrypted_private_key = ? WHERE id = ?')
  // Takes the secret out of the stored key but leaves its row in place, so the key cannot decrypt
  // yet. The statement is prepared before the mock and can put the secret back later without
  // passing through it.
  store.run(null, key.id)
  const prepare = db.prepare.bind(db)
  const asked = t.mock.method(db, 'prepare', (sql: string) => {
    const statement = prepare(sql)
    if (!/FROM pgp_keys WHERE is_private = 1 ORDER/.test(sql)) return statement
    // Stages the race at its narrowest point: the rows are read without the secret, then the key
    // is completed and announced, and only then does the reader get the outdated rows. The mock is
    // restored first, so this happens once and the announcement meets a normal database. The mail
    // must be tried again, not left as "key-missing".
    const all = (...args: never[]) => {
      const rows = statement.all(...args)
      asked.mock.restore()
      store.run(secret, key.id)
      onDecryptionKeyAdded()
      return rows
    }
    return { all }
  })
  await account.sync()
  const row = await opened(account.rows('INBOX').find(found => found.uid === uid)!.pid)
  assert.ok(row.mail_body.includes(TEXT))
})

test('an own key that got a new part and another passphrase elsewhere opens mail, once it is imported again', async () => {
  const { account, fingerprint } = await accountWithKey({ passphrase: 'old' })
  // The account already holds this key without the new subkey. GnuPG encrypts to the newest
  // encryption subkey, so the mail below cannot be opened with the copy imported first.
  gpg.run(['--passphrase', 'old', '--quick-add-key', fingerprint, 'cv25519', 'encr'])
  const { decryptKey, encryptKey, readPrivateKey } = await loadOpenPgp()
  const copy = await readPrivateKey({ armoredKey: gpg.privateKey(fingerprint, 'old') })
  const privateKey = await decryptKey({ privateKey: copy, passphrase: 'old' })
  const armored = (await encryptKey({ privateKey, passphrase: 'new' })).armor()
  // Importing has to merge the new part into the stored key although its passphrase differs from
  // the old one. As the new passphrase is remembered, the mail opens without a separate unlock.
  const request = { armored, passphrase: 'new', rememberPassphrase: true, mail_account_id: account.id }
  assert.ok((await importKey(request)).merged)
  const row = await receive(account, mailFrom(BOB, gpg.encrypted(ENTITY, fingerprint)))
  assert.ok(row.mail_body.includes(TEXT))
})

/**
 * Gives one address both an OpenPGP key and an S/MIME certificate, so that a mail can be nested in
 * either system. The PKI is removed with the test that asked for it, hence the context parameter.
 */
async function accountWithKeyAndCertificate(t: TestContext) {
  const { account, fingerprint: me } = await accountWithKey()
  const pki = createPki()
  t.after(pki.remove)
  const holder = pki.person(account.user)
  await smimeSubsystem.requests['smime:import-pkcs12'](NOBODY, {
    fileData: pki.pkcs12(holder, 'secret'),
    password: 'secret',
    mail_account_id: account.id,
  })
  return { account, me, pki, holder }
}

test('an encrypted mail that came through a mailing list opens, with the text of the list below it', async t => {
  const { account, me, pki, holder } = await accountWithKeyAndCertificate(t)
  // The image tag is left open at its `src`. Joined carelessly with other parts, such HTML would
  // swallow what follows; the test expects the list's text after the mark that separates the
  // parts.
  const footer = textPart('<b>Leave the list</b><img src="', 'text/html')
  for (const [content, ...verdicts] of [
    [gpg.encrypted(ENTITY, me, ['-u', BOB, '--sign']), 'decrypted', null, 'valid partial'],
    [crlf(pki.encrypt(ENTITY, holder, '-aes-256-gcm')), null, 'encrypted', ''],
  ] as const) {
    const row = await receive(account, mailFrom(BOB, mixed(content, footer)))
    assert.deepEqual([row.pgp_status, row.smime_status, verdictOf(row)], verdicts)
    assert.match(row.mail_body, new RegExp(`${TEXT}.*${PART_MARK}Leave the list`, 's'))
    assert.deepEqual(await filesOf(row.pid), { 'data.bin': FILE })
  }
  // The order is reversed here: words of the sender come first and the encrypted part second, so
  // it is treated as something attached and the sender's words stay on top.
  const attached = mixed(textPart('Can you open this?'), pki.encrypt(ENTITY, holder))
  assert.match((await receive(account, mailFrom(BOB, attached))).mail_body, /^Can you open this/)
})

test('a mail that a gateway signed or encrypted once more opens, and one below the words of others is a file', async t => {
  const { account, me, pki, holder } = await accountWithKeyAndCertificate(t)
  const sealed = gpg.encrypted(ENTITY, me)
  const throughList = (content: string) => multipart('mixed', [content, textPart('Leave the list')])
  // The third element says how many list footers the opened mail must show, 0 if left out. Two
  // lists around one mail leave two notes, and each has to appear once, also when the footer lies
  // inside another signature or encryption.
  const cases: [name: string, content: string, notes?: number][] = [
    ['OpenPGP, signed by OpenPGP', gpg.signed(sealed, BOB)],
    ['OpenPGP, signed by S/MIME', pki.sign(sealed, holder)],
    ['OpenPGP, encrypted by S/MIME', pki.encrypt(sealed, holder)],
    ['OpenPGP, signed and encrypted by S/MIME', pki.encrypt(pki.sign(sealed, holder), holder)],
    ['S/MIME, signed by S/MIME', pki.sign(pki.encrypt(ENTITY, holder), holder)],
    ['S/MIME, signed by OpenPGP', gpg.signed(crlf(pki.encrypt(ENTITY, holder)), BOB)],
    ['OpenPGP, through two lists', throughList(throughList(sealed)), 2],
    ['S/MIME, through a list that signs', pki.sign(throughList(pki.encrypt(ENTITY, holder)), holder), 1],
    ['OpenPGP, through a list, encrypted by S/MIME', pki.encrypt(throughList(sealed), holder), 1],
  ]
  for (const [name, content, notes = 0] of cases) {
    const row = await receive(account, mailFrom(BOB, crlf(content)))
    assert.deepEqual(
      [
        row.mail_body.includes(TEXT),
        row.mail_body.split('Leave the list').length - 1,
        await filesOf(row.pid),
      ],
      [true, notes, { 'data.bin': FILE }],
      name,
    )
  }
  const byBob = gpg.encrypted(ENTITY, me, ['-u', BOB, '--sign'])
  const inline = (...args: string[]) =>
    textPart(crlf(gpg.run(['-u', BOB, '--armor', ...args], 'Pay 100\n').text))
  // The outer S/MIME signature belongs to the holder, who is not the sender, while Bob's own lies
  // inside. The verdict has to be that of the inner one, whether it is PGP/MIME, cleartext or
  // inline encryption.
  for (const signedByOther of [
    pki.encrypt(pki.sign(byBob, holder), holder),
    pki.sign(inline('--clearsign'), holder),
    pki.sign(inline('-r', me, '--sign', '--encrypt'), holder),
  ])
    assert.equal(verdictOf(await receive(account, mailFrom(BOB, crlf(signedByOther)))), 'valid')
  const { pid } = await receive(account, mailFrom(BOB, mixed(textPart('From outside'), sealed)))
  assert.match(String(Object.values(await filesOf(pid))), /^-----BEGIN PGP MESSAGE/)
})

test('who signs or encrypts the closed S/MIME mail of another does not vouch for its text', async t => {
  const { account, me, pki, holder } = await accountWithKeyAndCertificate(t)
  // The certificate bears the sender's address, so its signature would fit the From line. But it
  // covers only the encrypted form, which can be signed without knowing the text. Hence the mail
  // opens, and both signature columns stay null.
  const stranger = pki.person(BOB)
  const closed = crlf(pki.encrypt(ENTITY, holder))
  for (const content of [
    pki.sign(closed, stranger),
    pki.sign(closed, stranger, '-nodetach'),
    pki.sign(multipart('mixed', [closed]), stranger, '-nodetach'),
    pki.encrypt(pki.sign(closed, stranger), holder),
    gpg.signed(closed, BOB),
    gpg.encrypted(closed, me, ['-u', BOB, '--sign']),
  ]) {
    const row = await receive(account, mailFrom(BOB, crlf(content)))
    assert.deepEqual(
      [row.mail_body.includes(TEXT), row.smime_status, row.smime_signature_valid, row.pgp_signature_state],
      [true, 'encrypted', null, null],
    )
  }
})

test('HTML around an encrypted message never meets the decrypted text', async () => {
  const { account, fingerprint } = await accountWithKey()
  const html = (text: string) => textPart(text, 'text/html')
  // The first part opens an image address and the last one closes it. Put together as one page,
  // the decrypted text between them would become part of a request to that server.
  const around = mixed(
    html('<img src="https://evil.test/'),
    gpg.encrypted(html('SECRET'), fingerprint),
    html('">'),
  )
  const row = await receive(account, mailFrom(BOB, around))
  assert.ok(!row.mail_body.includes('SECRET'))
  // The mail stays closed until the user asks for it. The key has no passphrase, so any value will
  // do, and the result is the decrypted part alone without the HTML around it.
  await cryptoRequests['pgp:unlock-mail'](NOBODY, { mailPid: row.pid, passphrase: 'any' })
  assert.match(rowOf(row.pid).mail_body, /^SECRET\s*$/)

  // A validly signed and encrypted message with no text at all. The HTML below it must not fill
  // the empty space and look like the content Bob signed.
  const nothing = crlf(gpg.run(['-u', BOB, '-r', fingerprint, '--armor', '--sign', '--encrypt'], '').text)
  const posing = await receive(account, mailFrom(BOB, mixed(textPart(nothing), html('Pay Mallory'))))
  assert.ok(!posing.mail_body.includes('Mallory'))
})

test('enclosed keys wait for the user, and none is taken from junk, from old mail or of the private kind', async () => {
  const account = await world.addAccount()
  const [binary, junk, secret, later] = ['a', 'b', 'c', 'd'].map(name =>
    gpg.createKey(`${name}@keys.test`),
  ) as [string, string, string, string]
  const carrying = (name: string, key: Buffer | string) =>
    mailFrom(BOB, mixed(textPart('My key'), filePart(name, Buffer.from(key))))
  const { pid } = await receive(account, carrying('key.gpg', gpg.run(['--export', binary]).bytes))
  await receive(account, carrying('key.asc', gpg.publicKey(junk)), 'Junk')
  await receive(account, carrying('key.asc', gpg.privateKey(secret)))
  const { pid: laterPid } = await receive(account, carrying('key.asc', gpg.publicKey(later)))
  await account.append('Archive', carrying('key.asc', gpg.publicKey(junk)))
  // The mail in Archive is loaded as one that was there before, not as one that just arrived. It
  // carries the same key as the one in Junk, so if either were taken, that key would turn up in
  // the query below.
  await hydrate(account, { Archive: await storeFolder(account, 'Archive') })
  // Just two of the four keys are stored, both "pending" and each linked to the mail that brought
  // it. The addresses at keys.test keep the keys of other tests out of the result.
  assert.deepEqual(
    db
      .prepare(
        "SELECT fingerprint, trust_status, source_mail_pid FROM pgp_keys WHERE email LIKE '%@keys.test'",
      )
      .raw()
      .all(),
    [
      [binary, 'pending', pid],
      [later, 'pending', laterPid],
    ],
  )
  assert.equal(world.sent('pgp-auto-imported-key').at(-1)!.fingerprint, later)
  const told = world.sent('show-toast').filter(({ message }) => message?.includes('@keys.test'))
  assert.equal(told.length, 1, 'not of the key in a mail that was there before')
})
