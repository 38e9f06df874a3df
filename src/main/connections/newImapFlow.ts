import { createRequire } from 'node:module'
import type { ImapFlow, ImapFlowOptions } from 'imapflow'

const load = createRequire(import.meta.url)

/** Loads the library with the first client: at the start of the app it would hold up the first window. */
export function newImapFlow(options: ImapFlowOptions): ImapFlow {
  const library: typeof import('imapflow') = load('imapflow')
  return new library.ImapFlow(options)
}
