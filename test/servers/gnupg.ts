import { spawnSync } from 'node:child_process'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

interface KeyOptions {
  /** For the primary key and for the encryption subkey. */
  algorithms?: [string, string]
  passphrase?: string
  /** Made at the start of 2020, to last one day. */
  expired?: boolean
}

export const WHILE_EXPIRED_KEYS_LASTED = ['--faked-system-time', '20200101T120000!']

/** The real GnuPG with a keyring of its own, as the program of the people on the other side. */
export function startGnuPG() {
  const home = mkdtempSync(join(tmpdir(), 'gpg-'))
  writeFileSync(join(home, 'gpg-agent.conf'), 's2k-count 65536\n')
  const common = [
    '--homedir',
    home,
    '--batch',
    '--yes',
    '--trust-model',
    'always',
    '--pinentry-mode',
    'loopback',
  ]

  /** Throws when the program fails. `status` holds its lines for machines, such as GOODSIG. */
  function run(args: string[], input: string | Buffer = '') {
    const { status, stdout, stderr } = spawnSync('gpg', [...common, '--status-fd', '2', ...args], { input })
    if (status !== 0) throw new Error(`gpg ${args.join(' ')}: ${stderr}`)
    return { bytes: stdout, text: stdout.toString(), status: stderr.toString() }
  }

  return {
    run,
    /** Returns the fingerprint. */
    createKey(
      address: string,
      { algorithms = ['ed25519', 'cv25519'], passphrase = '', expired }: KeyOptions = {},
    ): string {
      const how = [
        '--passphrase',
        passphrase,
        ...(expired ? ['--faked-system-time', '20200101T000000!'] : []),
      ]
      const { status } = run([
        ...how,
        '--quick-gen-key',
        `Someone <${address}>`,
        algorithms[0],
        'sign',
        expired ? '1d' : 'never',
      ])
      const fingerprint = /KEY_CREATED . (\w+)/.exec(status)![1]!
      run([...how, '--quick-add-key', fingerprint, algorithms[1], 'encr'])
      return fingerprint
    },
    publicKey: (who: string) => run(['--armor', '--export', who]).text,
    privateKey: (who: string, passphrase = '') =>
      run(['--passphrase', passphrase, '--armor', '--export-secret-keys', who]).text,
    revoke(fingerprint: string): void {
      const certificate = spawnSync('sed', [
        's/^:-----/-----/',
        join(home, 'openpgp-revocs.d', `${fingerprint}.rev`),
      ]).stdout
      run(['--import'], certificate)
    },

    /** The content fields and the body of a multipart/signed around an entity. */
    signed(entity: string, signer: string, args: string[] = []): string {
      const signature = run([...args, '-u', signer, '--armor', '--detach-sign'], entity).text.replaceAll(
        '\n',
        '\r\n',
      )
      const type = 'multipart/signed; protocol="application/pgp-signature"; boundary="sig"'
      return `Content-Type: ${type}\r\n\r\n--sig\r\n${entity}\r\n--sig\r\nContent-Type: application/pgp-signature\r\n\r\n${signature}\r\n--sig--\r\n`
    },
    /** The same of a multipart/encrypted. */
    encrypted(entity: string, recipient: string, args: string[] = []): string {
      const message = run([...args, '-r', recipient, '--armor', '--encrypt'], entity).text.replaceAll(
        '\n',
        '\r\n',
      )
      const type = 'multipart/encrypted; protocol="application/pgp-encrypted"; boundary="enc"'
      const version = 'Content-Type: application/pgp-encrypted\r\n\r\nVersion: 1'
      return `Content-Type: ${type}\r\n\r\n--enc\r\n${version}\r\n--enc\r\nContent-Type: application/octet-stream\r\n\r\n${message}\r\n--enc--\r\n`
    },
    /** Checks the detached signature of a whole PGP/MIME mail; throws when it is bad. */
    verify(mail: Buffer): string {
      const text = mail.toString('latin1')
      const [, entity, signature] = text.split(`\r\n--${/boundary="(.*?)"/.exec(text)![1]}`)
      const file = join(home, 'signature.asc')
      writeFileSync(file, signature!.slice(signature!.indexOf('-----BEGIN')))
      return run(['--verify', file, '-'], Buffer.from(entity!.slice(2), 'latin1')).status
    },
    stop(): void {
      spawnSync('gpgconf', ['--homedir', home, '--kill', 'all'])
      rmSync(home, { recursive: true, force: true })
    },
  }
}
