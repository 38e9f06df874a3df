import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { buildSync } from 'esbuild'
import type { Authority } from '../servers/certificates.ts'

/**
 * What the app needs in its environment to take the tests' own servers for those of any
 * provider: every host name leads to them, and their authority is one the system trusts.
 */
export function mailProviderEnv(
  authority: Authority,
  imap: { tlsPort: number },
  smtp: { port: number },
): NodeJS.ProcessEnv {
  const folder = mkdtempSync(join(tmpdir(), 'pendravell-roots-'))
  process.once('exit', () => rmSync(folder, { recursive: true }))
  const roots = join(folder, 'roots.pem')
  writeFileSync(roots, authority.cert)
  // As TypeScript it would bring the type stripper into every thread of the app, and its memory.
  const names = join(folder, 'mailNames.mjs')
  buildSync({ entryPoints: [join(import.meta.dirname, 'mailNames.ts')], outfile: names })
  return {
    SSL_CERT_FILE: roots,
    SSL_CERT_DIR: '',
    NODE_OPTIONS: `--import ${pathToFileURL(names)}`,
    TEST_MAIL_PORTS: JSON.stringify({ 993: imap.tlsPort, 587: smtp.port }),
  }
}
