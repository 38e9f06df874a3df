/*
 * Fills a Dovecot INBOX with mails that depend on nothing but their number and their date. A
 * seeded generator makes the words, from which subject and body are put together with headers and
 * MIME parts. The mails are written as Maildir files with flags, time and owner set, and then the
 * server is told to index the folder.
 */
import { chownSync, mkdirSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Dovecot } from '../servers/dovecot.ts'
import { unprivileged } from '../servers/process.ts'

const NEWEST = Date.UTC(2026, 0, 1)
const HOUR_MS = 3_600_000
/** Most mails are short, a few newsletters make most of the weight. */
const TEXT_WORDS = [30, 60, 60, 120, 120, 250, 250, 500, 1_500]
/**
 * One syllable for each digit of base 20; another count would break the lookup in `words`.
 */
const SYLLABLES = 'an be chi do en fur ge hal in jo ka le mi no or pra qui re sto tu'.split(' ')

/** Like words of a language: a few are everywhere, most are rare. */
export function words(seed: number, count: number): string {
  let state = seed * 2654435761 + 1
  return Array.from({ length: count }, (_, index) => {
    state = (Math.imul(state, 1664525) + 1013904223) >>> 0
    // The exponent lies between 0 and 1, so small ranks are far more frequent than large ones. A
    // state halfway through the range gives 30,000 ** 0.5, rank 173, which is "8d" in base 20 and
    // becomes "inno".
    const rank = Math.floor(30_000 ** (state / 2 ** 32))
    const word = [...rank.toString(20)].map(digit => SYLLABLES[Number.parseInt(digit, 20)]).join('')
    return index % 12 === 11 ? `${word}\n` : `${word} `
  }).join('')
}

/** The same mail for the same number: plain or with HTML, two in three a reply, one in twenty with a file. */
function generatedMail(number: number, date = new Date(NEWEST)): string {
  // Three numbers share a root: 6 starts a thread, 7 and 8 answer it and take its subject, since
  // the subject is seeded with the root.
  const root = number - (number % 3)
  const text = `The text of ${number}\n${words(number, TEXT_WORDS[(number * 5) % TEXT_WORDS.length]!)}`
  const plain = `Content-Type: text/plain; charset=utf-8\n\n${text}\n`
  const html = `Content-Type: text/html; charset=utf-8\n\n<html><body>${text.replace(/^.+$/gm, '<p style="margin:0">$&</p>')}</body></html>\n`
  // 19 groups of four make a line of 76 characters or 57 bytes; 400 lines decode to 22,800 bytes.
  const file = `Content-Type: application/pdf; name="file${number}.pdf"\nContent-Disposition: attachment\nContent-Transfer-Encoding: base64\n\n${`${'QUJD'.repeat(19)}\n`.repeat(400)}`
  const multipart = (kind: string, second: string) =>
    `Content-Type: multipart/${kind}; boundary=b\n\n--b\n${plain}--b\n${second}--b--\n`
  return [
    ...[1, 2, 3].map(
      hop =>
        `Received: from relay${hop}.example.org by mx.example.test with ESMTPS id ${number}; ${date.toUTCString()}`,
    ),
    `From: Person ${(number * 31) % 2000} <person${(number * 31) % 2000}@example.org>`,
    'To: Alice <alice@example.test>',
    `Subject: ${root === number ? '' : 'Re: '}${words(root, 5).trim()}`,
    `Date: ${date.toUTCString()}`,
    `Message-ID: <generated${number}@example.org>`,
    ...(root === number
      ? []
      : ['In-Reply-To', 'References'].map(name => `${name}: <generated${root}@example.org>`)),
    'MIME-Version: 1.0',
    number % 20 === 0 ? multipart('mixed', file) : number % 2 ? multipart('alternative', html) : plain,
  ].join('\n')
}

/** Writes straight into the user's INBOX, and has the server index it as one in use would have. */
export async function fillInbox(server: Dovecot, user: string, count: number): Promise<void> {
  await server.doveadm('mailbox', 'status', '-u', user, 'messages', 'INBOX')
  const folder = join((await server.doveadm('mailbox', 'path', '-u', user, 'INBOX')).trim(), 'cur')
  mkdirSync(folder, { recursive: true })
  for (let number = 1; number <= count; number++) {
    // The last mail gets the newest date and each one before it is an hour older: of 100 mails,
    // number 1 lies 99 hours back.
    const date = new Date(NEWEST - (count - number) * HOUR_MS)
    // In Maildir the letters after ":2," are the flags; S means seen, so numbers divisible by four
    // are unread.
    const file = join(folder, `${date.getTime() / 1000}.M${number}.generated:2,${number % 4 ? 'S' : ''}`)
    writeFileSync(file, generatedMail(number, date))
    // Dovecot takes the received date of a Maildir mail from the file's modification time.
    utimesSync(file, date, date)
    chownSync(file, unprivileged.uid, unprivileged.gid)
  }
  const fields = 'imap.envelope imap.bodystructure size.virtual date.received'
  await server.doveadm(
    '-o',
    `mail_always_cache_fields=${fields.replaceAll('size.virtual ', '')}`,
    'index',
    '-u',
    user,
    'INBOX',
  )
}
