/*
 * Checks DKIM verification end to end: mails signed by a Python library are appended to a test
 * mailbox, synced, and verified with keys from a local DNS server. The tests share that mailbox,
 * the database and the DNS server, whose switches for failing or silent names must be cleared
 * again for the tests that follow. Each test brings in its own mails with `arrive` and works on
 * the pids it returns. The key cache table has to exist before the first lookup.
 */
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { createPublicKey, generateKeyPairSync, type KeyObject, randomUUID } from 'node:crypto'
import dns from 'node:dns'
import { after, test } from 'node:test'
import { verifyHeaderBlock } from '#main/bodies/newsletters/signedHeaders.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { startDnsServer } from '#test/servers/dns.ts'
import { startMailWorld } from '#test/syncedAccount.ts'
import { checkNewSenders } from '../arrivalChecks.ts'
import { analyzePhishing, shutdownPhishingWorker } from '../phishing/PhishingAnalyzerService.ts'
import { knownDkimResult, verifyDkim, verifyDkimAgain } from './DkimVerifierService.ts'
import { ensureDkimDnsCacheTable } from './dkimKeys.ts'

/**
 * Takes the message on stdin and writes only the signature field, which `signed` puts on top of
 * the message. With `length` the signature also states how much of the body it covers.
 */
const SIGNER = `
import dkim, sys
selector, key, algorithm, forms, length = (value.encode() for value in sys.argv[1:])
fields = b'from subject message-id list-unsubscribe list-unsubscribe-post'.split()
sys.stdout.buffer.write(dkim.sign(sys.stdin.buffer.read(), selector, b'shop.example', key,
  signature_algorithm=algorithm, canonicalize=tuple(forms.split(b'/')), include_headers=fields, length=length == b'true'))`
/**
 * Neither field is among the signed ones, so putting them above a signed mail leaves its signature
 * intact.
 */
const SERVER_PASS =
  'Authentication-Results: mx.example.test; dkim=pass header.d=shop.example\r\nReceived: by mx.example.test\r\n'

const newRsa = (modulusLength = 2048) => generateKeyPairSync('rsa', { modulusLength })
const rsa = newRsa()
const ed = generateKeyPairSync('ed25519').privateKey.export({ format: 'jwk' })
/**
 * A JWK holds its values in base64url, while the key record and the signer take plain base64.
 */
const base64 = (url = '') => Buffer.from(url, 'base64url').toString('base64')
/**
 * One string of a TXT record holds at most 255 bytes, so longer keys are cut into pieces of 200.
 */
const record = (selector: string, text: string) => ({
  type: 'TXT' as const,
  name: `${selector}._domainkey.shop.example`,
  data: text.match(/.{1,200}/g)!,
})
const short = newRsa(768)
/** Its exponent is as long as its modulus, so that each check takes a hundred times longer. */
const slow = {
  publicKey: createPublicKey({
    key: { kty: 'RSA', n: `${'z'.repeat(340)}w`, e: 'z'.repeat(320) },
    format: 'jwk',
  }),
}
const rsaRecord = ({ publicKey }: { publicKey: KeyObject } = rsa, selector = 'rsa') =>
  record(selector, `v=DKIM1; p=${publicKey.export({ type: 'spki', format: 'der' }).toString('base64')}`)
/**
 * The selector `rsa` has two records, the first with a foreign key, so a pass needs every key to
 * be tried. `sha1` publishes the good RSA key: only the algorithm can fail there.
 */
const names = await startDnsServer([
  rsaRecord(newRsa()),
  rsaRecord(),
  record('ed', `k=ed25519; p=${base64(ed.x)}`),
  record('old', 'v=DKIM1; p='),
  rsaRecord(short, 'short'),
  rsaRecord(slow, 'slow'),
  rsaRecord(rsa, 'sha1'),
])
dns.setServers([names.address])
const world = await startMailWorld()
const account = await world.addAccount()
ensureDkimDnsCacheTable()
after(async () => {
  await shutdownPhishingWorker()
  await Promise.all([world.close(), names.stop()])
})

/** Its text has 8-bit bytes that are no UTF-8, and the white space that the canonical forms differ on. */
function signed(selector = 'rsa', forms = 'relaxed/relaxed', length = false): string {
  // The body ends in three line breaks, of which the canonical forms keep one. The random
  // Message-ID makes each mail distinct.
  const message = [
    'From: Shop <news@shop.example>',
    'Subject:  Two \t',
    '\twords ',
    `Message-ID: <${randomUUID()}@shop.example>`,
    'List-Unsubscribe: <https://shop.example/out>',
    'List-Unsubscribe-Post: List-Unsubscribe=One-Click',
    'Content-Type: text/plain; charset=iso-8859-1',
    '',
    'Grüße,  pay 100 \t',
    '',
    '',
    '',
  ].join('\r\n')
  // Selectors without a key of their own, such as `slow`, `old` and `gone`, are signed with the
  // good RSA key, so their outcome depends on what the DNS holds.
  const [key, algorithm] =
    selector === 'ed'
      ? [base64(ed.d), 'ed25519-sha256']
      : [
          (selector === 'short' ? short : rsa).privateKey.export({ type: 'pkcs1', format: 'pem' }).toString(),
          selector === 'sha1' ? 'rsa-sha1' : 'rsa-sha256',
        ]
  // The signer must get the same latin1 bytes that `arrive` appends later, or the body hash would
  // differ.
  return (
    execFileSync('/usr/bin/python3', ['-c', SIGNER, selector, key, algorithm, forms, String(length)], {
      input: Buffer.from(message, 'latin1'),
    }) + message
  )
}

/**
 * Returns the pids in the order of the messages. The new mails have the highest uids; the rows
 * with negative uids that a later test inserts sort ahead of them.
 */
async function arrive(...messages: string[]): Promise<number[]> {
  for (const message of messages) await account.append('INBOX', Buffer.from(message, 'latin1'))
  await account.sync()
  return db
    .prepare<[], { pid: number }>('SELECT pid FROM mails ORDER BY uid')
    .all()
    .slice(-messages.length)
    .map(({ pid }) => pid)
}

test('signatures of an independent signer pass, and tampering does not', async () => {
  // In the case with text added behind the signed length, the signature covers the 16 bytes of the
  // relaxed body. With the added line the canonical body has 38, so `signedBody` returns nothing.
  // In the last case the signature is sound, but its domain is not the one in From.
  const cases: [message: string, outcome: string][] = [
    ...['simple/simple', 'relaxed/relaxed', 'relaxed/simple'].flatMap(forms =>
      ['rsa', 'ed'].map((selector): [string, string] => [signed(selector, forms), 'pass']),
    ),
    [signed().replace('pay 100', 'pay 900'), 'body_hash_mismatch'],
    [signed('ed').replace('Two', 'Six'), 'signature_invalid'],
    [`From: Boss <boss@shop.example>\r\n${signed()}`, 'from_not_signed'],
    [`From\v: Boss <boss@shop.example>\r\n${signed()}`, 'from_not_signed'],
    [signed('rsa', 'relaxed/relaxed', true), 'pass'],
    [`${signed('rsa', 'relaxed/relaxed', true)}Pay here instead\r\n`, 'body_not_covered'],
    [signed('short'), 'key_too_short'],
    [signed('slow'), 'crypto_error: The key is too large'],
    [signed('sha1'), 'unsupported_algorithm'],
    [signed('old'), 'key_revoked'],
    [signed('gone'), 'key_not_found'],
    [signed().replace('news@shop', 'news@bank'), 'no_sender_signature'],
  ]
  // One after the other, since `verifyDkim` answers `rate_limited` while three checks are running.
  const outcomes = []
  for (const pid of await arrive(...cases.map(([message]) => message))) {
    const { status, reason } = await verifyDkim(pid, 'sender')
    outcomes.push(reason ?? status)
  }
  assert.deepEqual(
    outcomes,
    cases.map(([, outcome]) => outcome),
  )
})

test('a pass of the server that the own check refutes reaches the phishing analysis', async () => {
  const [pid = 0] = await arrive(SERVER_PASS + signed().replace('pay 100', 'pay 900'))
  const hasDiscrepancy = async () =>
    (await analyzePhishing(pid)).signals.some(({ id }) => id === 'dkim_discrepancy')
  // Analysed before the check on purpose: storing the check's result must drop what phishing_cache
  // holds for this mail, or the last analysis could repeat this answer.
  assert.equal(await hasDiscrepancy(), false)
  assert.equal((await verifyDkim(pid, 'sender')).discrepancy?.severity, 'danger')
  assert.equal(await hasDiscrepancy(), true)

  // `verifyDkimAgain` empties the key cache, so the lookup does meet the failing server. That open
  // result must not replace the stored failure.
  names.failing.add('rsa._domainkey.shop.example')
  assert.equal((await verifyDkimAgain(pid)).discrepancy?.severity, 'danger')
  assert.equal(knownDkimResult(pid).status, 'fail')
  names.failing.clear()
})

test('a new mail asks only the domains of known senders, and reading asks nobody', async () => {
  const known = signed('ed')
  const stranger = signed('ed').replaceAll('shop.example', 'stranger.example')
  // The server vouches for stranger.example while From names shop.example. The sender is known,
  // but the signature is not the sender's, hence `no_sender_signature` instead of `not_asked`.
  const forged = `${SERVER_PASS.replaceAll('shop.example', 'stranger.example')}${stranger}`.replace(
    'news@stranger.example',
    'boss@shop.example',
  )
  // A mail that was read in Junk must not make its sender a known one, as the `not_asked` below
  // shows.
  await account.append('Junk', known, ['\\Seen'])
  const before = names.queries.length
  const [first = 0] = await arrive(known)
  await checkNewSenders()
  assert.equal(knownDkimResult(first).reason, 'not_asked')

  // Now a mail of shop.example in the inbox has been read, which makes the sender known for the
  // next round.
  db.exec(`UPDATE mails SET flags = '["seen"]' WHERE pid = ${first}`)
  const pids = await arrive(stranger, forged, signed('ed'), signed('ed'))
  // The first sync of a long folder stores its latest mails first.
  db.exec(`
    WITH RECURSIVE older(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM older WHERE n < 2001)
    INSERT INTO mails (mail_account_id, uid, date) SELECT 1, -n, unixepoch() * 1000 - 3600000 FROM older`)
  const logins = (await world.server()).logins(account.user)
  await checkNewSenders()
  assert.deepEqual(
    pids.map(pid => knownDkimResult(pid)).map(({ status, reason }) => reason ?? status),
    ['not_asked', 'no_sender_signature', 'pass', 'pass'],
  )
  // The sources of all the new mails are fetched over a single login.
  assert.equal((await world.server()).logins(account.user), logins + 1)
  const asked = names.queries.length
  // Covers both rounds: no key of stranger.example was ever asked for.
  assert.deepEqual(new Set(names.queries.slice(before)), new Set(['TXT ed._domainkey.shop.example']))
  await analyzePhishing(first)
  assert.equal(names.queries.length, asked)
})

test('a DNS time-out is no failure of the signature', async () => {
  const [pid = 0] = await arrive(SERVER_PASS + signed('ed'))
  // An earlier test left this key in the cache; only because `verifyDkimAgain` clears it does the
  // silent server matter.
  names.silent.add('ed._domainkey.shop.example')
  const { status, discrepancy } = await verifyDkimAgain(pid)
  assert.deepEqual([status, discrepancy], ['temperror', null])

  names.silent.clear()
  // Ages both the stored result and the cached DNS error beyond their five minutes. Otherwise
  // `verifyDkim` would return the stored `temperror` without a new lookup.
  db.exec('UPDATE mails SET dkim_client_checked_at = 1; UPDATE dkim_dns_cache SET checked_at = 1')
  assert.equal((await verifyDkim(pid, 'sender')).status, 'pass')
})

test('unsubscribing trusts only a target that the sender signed', async () => {
  // Only the header block with its closing blank line is handed over, so the answer rests on the
  // signed fields and not on the body.
  const block = `${signed().split('\r\n\r\n')[0]}\r\n\r\n`
  assert.deepEqual(await verifyHeaderBlock(Buffer.from(block), 'shop.example', Number.POSITIVE_INFINITY), {
    coversOneClick: true,
  })
  assert.equal(
    await verifyHeaderBlock(
      Buffer.from(block.replace('/out', '/evil')),
      'shop.example',
      Number.POSITIVE_INFINITY,
    ),
    null,
  )
})
