// Writes the built-in e-mail roots from the list of NSS: node script/smimeRoots.ts PATH/TO/libnssckbi.so
// Needs certutil and modutil (Debian: libnss3-tools).
import { execFileSync } from 'node:child_process'
import { createHash, X509Certificate } from 'node:crypto'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

const TARGET = new URL('../src/main/smime/roots/smimeRoots.json', import.meta.url)
/** The trust flags are for TLS, e-mail and code; a C marks a trusted delegator. */
const EMAIL_ROOT = /^(Builtin Object Token:(.+?)) +\w*,\w*C\w*,\w* *$/gm

const library = process.argv[2]
if (!library) throw new Error('Name the path of libnssckbi.so')
const folder = mkdtempSync(join(tmpdir(), 'roots-'))
const database = `sql:${folder}`
/**
 * Sets the time zone to UTC because `readRoots` takes the dates that certutil prints for UTC.
 */
const run = (program: string, ...args: string[]) =>
  execFileSync(program, args, { encoding: 'utf8', env: { ...process.env, TZ: 'UTC' } })
const sha256 = (data: string | Buffer) => createHash('sha256').update(data).digest('hex')

/** An authority that renewed its root has several under one name. */
function readRoots(nickname: string, label: string) {
  const show = (...options: string[]) => run('certutil', '-L', '-d', database, '-n', nickname, ...options)
  // What stands before the first heading is dropped, so that description n belongs to PEM block n
  // below. This needs both listings to name the certificates in the same order.
  const descriptions = show()
    .split(/^Certificate:$/m)
    .slice(1)
  return show('-a')
    .match(/-----BEGIN[\s\S]+?END CERTIFICATE-----/g)!
    .map((pem, index) => {
      const cert = new X509Certificate(pem)
      // The date becomes whole seconds since 1970, so "Thu Jan 1 00:01:00 1970" gives 60. A root
      // without such a line gets null.
      const distrusted = /E-Mail Distrust After:\s*(.+)/i.exec(descriptions[index]!)?.[1]
      return {
        label,
        fingerprint: cert.fingerprint256.replaceAll(':', ''),
        distrustAfter: distrusted ? Date.parse(`${distrusted} UTC`) / 1000 : null,
        pem: cert.toString(),
      }
    })
}

try {
  run('certutil', '-N', '-d', database, '--empty-password')
  // Makes the library a module of the temporary database, so that certutil can list the roots in
  // it. `-force` keeps modutil from waiting for an answer.
  run('modutil', '-force', '-dbdir', database, '-add', 'roots', '-libfile', library)
  const listed = [...run('certutil', '-L', '-d', database, '-h', 'all').matchAll(EMAIL_ROOT)]
  // One nickname fetches all its certificates, so a name listed twice must be read just once, or
  // its roots would appear double.
  const roots = [...new Map(listed.map(([, nickname, label]) => [nickname!, label!]))]
    .flatMap(([nickname, label]) => readRoots(nickname, label))
    .sort((a, b) => a.label.localeCompare(b.label, 'en', { sensitivity: 'base' }))
  // If a name has two certificates and only one is trusted for e-mail, one was listed but two were
  // read.
  if (roots.length !== listed.length) throw new Error('Two roots of one name are trusted differently')
  const set = {
    source: 'Mozilla NSS certdata.txt, CKA_TRUST_EMAIL_PROTECTION = CKT_NSS_TRUSTED_DELEGATOR',
    certdataSha256: sha256(readFileSync(library)),
    version: sha256(JSON.stringify(roots)).slice(0, 16),
    roots,
  }
  writeFileSync(TARGET, `${JSON.stringify(set, null, 2)}\n`)
  console.log(
    `${roots.length} roots, ${roots.filter(root => root.distrustAfter).length} with a distrust date`,
  )
} finally {
  rmSync(folder, { recursive: true })
}
