import { execFile } from 'node:child_process'
import { homedir } from 'node:os'
import { promisify } from 'node:util'
import { fieldsOf } from '#main/connections/errorFields.ts'
import { errorMessage } from '#main/foundation/failures.ts'
import { powerShellProgram } from '#platform/systems/windowsProgram.ts'
import { certificateBlocks, epochSeconds, factsOf, readCerts } from '../certificates/SmimeX509.ts'
import type { SystemIdentity } from '../channels.ts'

const MIB = 1024 * 1024
const WINDOWS_SCRIPT = [
  'Get-ChildItem Cert:\\CurrentUser\\My',
  "| Where-Object { $_.EnhancedKeyUsageList.ObjectId -contains '1.3.6.1.5.5.7.3.4' }",
  "| ForEach-Object { '-----BEGIN CERTIFICATE-----'; [Convert]::ToBase64String($_.RawData, 'InsertLineBreaks'); '-----END CERTIFICATE-----' }",
].join(' ')

interface SystemStore {
  source: SystemIdentity['source']
  name: string
  program: string
  args: string[]
  maxBuffer: number
}

/** Undefined where the system has no store of personal certificates. */
export function systemStore(): SystemStore | undefined {
  if (process.platform === 'darwin') {
    const args = ['find-certificate', '-a', '-p', `${homedir()}/Library/Keychains/login.keychain-db`]
    return {
      source: 'macos-keychain',
      name: 'macOS Keychain',
      program: '/usr/bin/security',
      args,
      maxBuffer: 50 * MIB,
    }
  }
  if (process.platform !== 'win32') return undefined
  const args = ['-NoProfile', '-Command', WINDOWS_SCRIPT]
  return {
    source: 'windows-cert-store',
    name: 'Windows certificate store',
    program: powerShellProgram(),
    args,
    maxBuffer: 20 * MIB,
  }
}

/** The store's certificates for e-mail, never their keys. A missing tool gives none; any other failure throws. */
export async function listSystemIdentities({
  source,
  name,
  program,
  args,
  maxBuffer,
}: SystemStore): Promise<SystemIdentity[]> {
  const { stdout } = await promisify(execFile)(program, args, { maxBuffer, windowsHide: true }).catch(
    cause => {
      if (fieldsOf(cause).code === 'ENOENT') return { stdout: '' }
      throw new Error(`${name} access failed: ${errorMessage(cause)}`, { cause })
    },
  )
  return readCerts([...new Set(certificateBlocks(stdout))])
    .map(factsOf)
    .filter(facts => facts.ext_key_usage_json.includes('emailProtection'))
    .map(({ subject_cn, email, fingerprint, not_before, not_after, cert_pem }) => ({
      source,
      subject_cn,
      email,
      fingerprint,
      not_before,
      not_after,
      cert_pem,
      is_expired: not_after < epochSeconds(),
    }))
}
