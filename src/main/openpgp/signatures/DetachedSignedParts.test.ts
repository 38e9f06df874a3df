/*
 * Builds small signed mails as raw bytes and runs them through `extractPgpMimeSignedParts`, which
 * has to return the signed part exactly or refuse. Two honest mails must yield Bob's part, and the
 * simple parser must show the same text for them. The forged ones mix in content or headers from
 * which another reader could show something else, and each must come back with `ok: false`.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { parseWithSimpleParser } from '#main/mime/parser/parsedMessage.ts'
import { extractPgpMimeSignedParts } from './DetachedSignedParts.ts'

/**
 * Has no boundary, so that each case can add its own in the form it wants to try.
 */
const PLAIN = 'multipart/signed; protocol="application/pgp-signature"'
/**
 * Headers and text of the signed part. The CRLF before the next delimiter belongs to the
 * delimiter, so it is not part of what must come back.
 */
const BOB = 'Content-Type: text/plain\r\n\r\nI pay 100'
const SIGNATURE = 'Content-Type: application/pgp-signature\r\n\r\n-----BEGIN PGP SIGNATURE-----'
const signed = `--sig\r\n${BOB}\r\n--sig\r\n${SIGNATURE}\r\n--sig--\r\n`
/**
 * A complete part under another boundary. A reader that cuts at `evil` shows 900 where the
 * signature covers 100.
 */
const evil = '--evil\r\nContent-Type: text/html\r\n\r\n<b>I pay 900</b>\r\n--evil--\r\n'
/**
 * `more` goes in front of the real Content-Type, so an added second field is the first one a
 * reader meets.
 */
const mail = (type: string, body: string, more = '') =>
  Buffer.from(`From: bob@example.org\r\n${more}Content-Type: ${type}\r\n\r\n${body}`)

test('signed bytes are handed out only when every reader finds the same text', async () => {
  // A folded header, a boundary without quotes and a closing semicolon are ordinary, and must not
  // be refused.
  const honest = [mail(`${PLAIN}; boundary="sig"`, signed), mail(`${PLAIN};\r\n boundary=sig;`, signed)]
  for (const message of honest) {
    const parts = extractPgpMimeSignedParts(message)
    assert.equal(parts.ok && parts.signedBytes.toString(), BOB)
    assert.equal((await parseWithSimpleParser(message)).text, 'I pay 100')
  }

  // Cut at `sig`, the evil part is mere preamble; cut at `evil`, the signed parts are what follows
  // the end.
  const body = evil + signed
  // The key says what is odd about the mail. In "two boundaries" the lower-cased parameter names
  // are protocol, boundary, boundary: two distinct ones out of three, which is refused.
  const forged: Record<string, Buffer> = {
    'a comment before the name': mail(`${PLAIN}; (x)boundary=evil; boundary="sig"`, body),
    'a comment behind the name': mail(`${PLAIN}; boundary(x)=evil; boundary="sig"`, body),
    'a comment around another boundary': mail(`${PLAIN}; boundary="sig" (; boundary=evil)`, body),
    'a comment in the type': mail(
      `multipart/signed(x); protocol="application/pgp-signature"; boundary=sig`,
      body,
    ),
    'two boundaries': mail(`${PLAIN}; boundary="sig"; BOUNDARY=evil`, body),
    'a boundary in sections': mail(`${PLAIN}; boundary*0=ev; boundary*1=il; boundary="sig"`, body),
    'an encoded boundary': mail(`${PLAIN}; boundary*=us-ascii''evil; boundary="sig"`, body),
    'an escaped boundary': mail(`${PLAIN}; boundary="s\\ig"; x="\\"; boundary=evil; y=\\""`, body),
    'a boundary inside a value': mail(`${PLAIN}; x="a; boundary=evil; boundary="sig"`, body),
    'a second field': mail(
      `${PLAIN}; boundary="sig"`,
      body,
      'Content-Type: multipart/mixed; boundary=evil\r\n',
    ),
    'a second field with a blank': mail(
      `${PLAIN}; boundary="sig"`,
      body,
      'Content-Type : multipart/mixed; boundary=evil\r\n',
    ),
    'a second field behind a lone CR': mail(
      `${PLAIN}; boundary="sig"`,
      body,
      'X-Note: x\rContent-Type: multipart/mixed; boundary=evil\r\n',
    ),
    'a folded boundary': mail(`${PLAIN}; boundary="ev\r\n il"`, evil + signed.replaceAll('--sig', '--ev il')),
    'a longer delimiter': mail(
      `${PLAIN}; boundary="sig"`,
      signed.replace('--sig\r\n', '--sigx\r\n--sig\r\n'),
    ),
    'a part in front': mail(`${PLAIN}; boundary="sig"`, `--sig\r\n\r\nI pay 900\r\n${signed}`),
    'a part behind': mail(
      `${PLAIN}; boundary="sig"`,
      signed.replace('--sig--', '--sig\r\n\r\nme too\r\n--sig--'),
    ),
    'a second closing': mail(`${PLAIN}; boundary="sig"`, `--sig--\r\n${signed}`),
    'a text as the signature': mail(
      `${PLAIN}; boundary="sig"`,
      signed.replace('application/pgp-signature', 'text/html'),
    ),
  }
  // Only the refusal is checked, not its `problem`; the name tells which case failed.
  for (const [name, message] of Object.entries(forged))
    assert.equal(extractPgpMimeSignedParts(message).ok, false, name)
})
