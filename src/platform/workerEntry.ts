import { basename } from 'node:path'

/**
 * The file that a worker thread or child process starts from. From source it is
 * the module itself; in the bundle, where every such module is an entry point of
 * its own, it is the script of the same name beside the caller's.
 */
export function workerEntry(module: string, caller: string): URL {
  return new URL(caller.endsWith('.ts') ? module : `./${basename(module, '.ts')}.js`, caller)
}
