import { globSync } from 'node:fs'
import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { LicensedPackage } from '#main/desktop/channels.ts'

const LICENSE_FILE = /^(licen[sc]e|copying|notice)(?![a-z])/i

/** Lists the packages that the app runs on, with their license texts, for Help → Open-source licenses. */
export async function writeLicenses(dist: string): Promise<void> {
  const lock = JSON.parse(await readFile('package-lock.json', 'utf8')) as {
    packages: Record<string, { dev?: boolean }>
  }
  const folders = Object.keys(lock.packages).filter(folder => folder && !lock.packages[folder]!.dev)
  const found = (await Promise.all(folders.map(describePackage))).filter(one => one !== null)
  const packages = [...new Map(found.map(one => [`${one.name}@${one.version}`, one])).values()]
  packages.sort((a, b) => a.name.localeCompare(b.name, 'en'))
  await writeFile(join(dist, 'third-party-licenses.json'), JSON.stringify({ packages }))
}

/** Null for the package of another system, which is not installed. */
async function describePackage(folder: string): Promise<LicensedPackage | null> {
  // What a package has taken from others lies in folders with licenses of their own.
  const files = globSync('{*,*/*}', { cwd: folder, withFileTypes: true })
  if (files.length === 0) return null
  const { name, version, license } = JSON.parse(await readFile(join(folder, 'package.json'), 'utf8'))
  const licenseFiles = files.filter(file => file.isFile() && LICENSE_FILE.test(file.name))
  const texts = await Promise.all(
    licenseFiles.map(file => readFile(join(file.parentPath, file.name), 'utf8')),
  )
  return { name, version, license: license?.type ?? license ?? '', text: texts.join('\n\n').trim() }
}
