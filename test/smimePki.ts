/*
 * Makes throwaway key pairs, certificates, signed or encrypted messages and revocation lists by
 * running the openssl program in a temporary folder. An issued holder carries the paths of its
 * files, so it can sign, receive or issue in later calls. Those paths stay valid until the folder
 * is removed, which has to come last.
 */
import { execFileSync } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

export interface Holder {
  /** The paths of the PEM files. */
  cert: string
  key: string
  pem: string
}

interface Issuing {
  by?: Holder
  /** What follows `-newkey`. */
  key?: string
  extensions?: string[]
}

/** Certificates, revocation lists and S/MIME messages, all made by `openssl`. */
export function createPki() {
  const folder = mkdtempSync(join(tmpdir(), 'pki-'))
  // Splits at every space, so no path, name, password or option may contain one. A non-zero exit
  // throws.
  const openssl = (args: string, input?: string | Buffer) =>
    execFileSync('openssl', args.split(' '), { cwd: folder, input, stdio: 'pipe' })
  function file(content: string | Buffer): string {
    const path = join(folder, randomUUID())
    writeFileSync(path, content)
    return path
  }

  // Without an issuer the certificate signs itself. Extensions go through the config file, so
  // unlike the name they may contain spaces.
  function issue(name: string, { by, key: kind = 'rsa:2048', extensions = [] }: Issuing): Holder {
    // Empty files reserve two unique paths, which openssl then fills.
    const [cert, key] = [file(''), file('')]
    const config = file(
      `[req]\ndistinguished_name = name\nx509_extensions = own\n[name]\n[own]\n${extensions.join('\n')}\n`,
    )
    const signer = by ? ` -CA ${by.cert} -CAkey ${by.key}` : ''
    openssl(
      `req -x509 -config ${config} -utf8 -subj /CN=${name} -days 30 -nodes -keyout ${key} -out ${cert} -newkey ${kind}${signer}`,
    )
    return { cert, key, pem: readFileSync(cert, 'utf8') }
  }

  return {
    openssl,
    file,
    issue,
    // A path length of 0 is kept as "CA:true, pathlen:0"; only undefined leaves the limit out.
    authority: (name: string, { extensions = [], ...options }: Issuing = {}, pathLength?: number) =>
      issue(name, {
        ...options,
        extensions: [
          `basicConstraints = CA:true${pathLength === undefined ? '' : `, pathlen:${pathLength}`}`,
          'keyUsage = keyCertSign, cRLSign',
          ...extensions,
        ],
      }),
    person: (address: string, { extensions = [], ...options }: Issuing = {}) =>
      issue(address.split('@')[0]!, {
        ...options,
        extensions: [
          `subjectAltName = email:${address}`,
          'extendedKeyUsage = emailProtection',
          ...extensions,
        ],
      }),
    // Trimmed because empty options would leave a trailing space, which the split turns into an
    // empty argument.
    sign: (entity: string, { cert, key }: Holder, options = '') =>
      openssl(`cms -sign -crlfeol -signer ${cert} -inkey ${key} ${options}`.trim(), entity).toString(),
    encrypt: (entity: string, { cert }: Holder, options = '-aes256') =>
      openssl(`cms -encrypt -crlfeol -recip ${cert} ${options}`, entity).toString(),
    /** As Base64. */
    pkcs12: ({ cert, key }: Holder, password: string, options = '') =>
      openssl(
        `pkcs12 -export -in ${cert} -inkey ${key} -passout pass:${password} ${options}`.trim(),
      ).toString('base64'),
    /** As PEM. */
    crl(issuer: Holder, revoked: Holder[] = [], { extension = '', args = '' } = {}): Buffer {
      // Each call starts with an empty database, so a list holds only the certificates passed to
      // that call.
      const config = file(
        `[ca]\ndefault_ca = own\n[own]\ndatabase = ${file('')}\ndefault_md = sha256\ndefault_crl_days = 2\ncrl_extensions = list\n[list]\n${extension}\n`,
      )
      const ca = `ca -config ${config} -cert ${issuer.cert} -keyfile ${issuer.key}`
      // Revoking records the certificate in the database that -gencrl reads, so it has to come
      // first.
      for (const { cert } of revoked) openssl(`${ca} -revoke ${cert} -crl_reason keyCompromise`)
      return openssl(`${ca} -gencrl ${args}`.trim())
    },
    remove: () => rmSync(folder, { recursive: true, force: true }),
  }
}
