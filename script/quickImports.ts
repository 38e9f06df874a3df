import { existsSync } from 'node:fs'
import { registerHooks } from 'node:module'
import packageFile from '../package.json' with { type: 'json' }

// Loaded into the process of every test file. Node.js asks the disk several times about each module
// before it loads one. The sources say exactly where each is, and most tests load hundreds.

const folders = new Map(
  Object.entries(packageFile.imports).map(([name, path]) => [
    name.replace('*', ''),
    new URL(path.replace('*', ''), new URL('..', import.meta.url)).href,
  ]),
)

registerHooks({
  resolve(specifier, context, next) {
    const url = specifier.endsWith('.ts') && locate(specifier, context.parentURL)
    // Node.js says best what is wrong with an import.
    return url && existsSync(new URL(url))
      ? { url, format: 'module-typescript', shortCircuit: true }
      : next(specifier, context)
  },
})

function locate(specifier: string, parent: string | undefined): string | undefined {
  if (specifier.startsWith('.')) return new URL(specifier, parent).href
  const inFolder = specifier.indexOf('/') + 1
  const folder = folders.get(specifier.slice(0, inFolder))
  return folder && folder + specifier.slice(inFolder)
}
