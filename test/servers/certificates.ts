/*
 * Makes throwaway certificates with the `openssl` command. Every run gets a temporary folder that
 * is gone once the PEM texts are read, so an authority lives on only as text in memory and is
 * written out again for each certificate it signs. Servers without a certificate of their own
 * share one pair, made at the first request and kept for the life of the process.
 */
import { execFileSync } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

/** A certificate and its private key, both as PEM text. */
export interface Certificate {
  cert: string
  key: string
}

export interface Authority extends Certificate {
  /** A server certificate; without names for localhost and 127.0.0.1. */
  issue(options?: { names?: string[]; expired?: boolean }): Certificate
}

/** A certificate authority of its own that no system trusts. */
export function createAuthority(): Authority {
  const authority = withOpenssl({}, openssl => {
    openssl('req', '-x509', ...newKey, '-out', 'cert.pem', '-days', '30', '-subj', '/CN=Test Authority')
  })
  return {
    ...authority,
    issue: ({ names = ['localhost', '127.0.0.1'], expired = false } = {}) => {
      const subjectNames = names.map(name => (/^[\d.]+$/.test(name) ? 'IP:' : 'DNS:') + name).join(',')
      const extensions = `subjectAltName=${subjectNames}\nbasicConstraints=CA:FALSE\nextendedKeyUsage=serverAuth\n`
      const files = { 'ca.pem': authority.cert, 'ca-key.pem': authority.key, 'extensions.txt': extensions }
      return withOpenssl(files, openssl => {
        openssl('req', '-new', ...newKey, '-out', 'request.pem', '-subj', `/CN=${names[0]}`)
        const signing = ['-CA', 'ca.pem', '-CAkey', 'ca-key.pem', '-extfile', 'extensions.txt']
        // Zero days end the validity at the moment of signing.
        const days = expired ? '0' : '30'
        openssl('x509', '-req', '-in', 'request.pem', ...signing, '-days', days, '-out', 'cert.pem')
      })
    },
  }
}

let shared: (Certificate & { ca: string }) | undefined

/** With the authority to trust. Servers that bring no certificate share one: making it takes as long as starting them. */
export function serverCertificate(own?: Certificate): Certificate & { ca: string } {
  // A given certificate counts as its own authority here; a client that should trust its real
  // issuer needs that authority's `cert` instead.
  if (own) return { ...own, ca: own.cert }
  if (!shared) {
    const authority = createAuthority()
    shared = { ...authority.issue(), ca: authority.cert }
  }
  return shared
}

const newKey = ['-newkey', 'ec', '-pkeyopt', 'ec_paramgen_curve:prime256v1', '-nodes', '-keyout', 'key.pem']

/**
 * `work` must leave `cert.pem` and `key.pem` in the folder, which is why `newKey` names the
 * latter. When a command fails, its piped error output becomes part of the thrown error, and the
 * folder is removed all the same.
 */
function withOpenssl(
  files: Record<string, string>,
  work: (openssl: (...args: string[]) => void) => void,
): Certificate {
  const folder = mkdtempSync(join(tmpdir(), 'pendravell-certificate-'))
  try {
    for (const [name, text] of Object.entries(files)) writeFileSync(join(folder, name), text)
    work((...args) => {
      execFileSync('openssl', args, { cwd: folder, stdio: ['ignore', 'ignore', 'pipe'] })
    })
    return {
      cert: readFileSync(join(folder, 'cert.pem'), 'utf8'),
      key: readFileSync(join(folder, 'key.pem'), 'utf8'),
    }
  } finally {
    rmSync(folder, { recursive: true, force: true })
  }
}
