import { createRequire } from 'node:module'
import type { ImapFlow, ImapFlowOptions } from 'imapflow'
import { canonicalizeCrlf } from '#main/foundation/lineEnds.ts'

const load = createRequire(import.meta.url)

/** Loads the library with the first client: at the start of the app it would hold up the first window. */
export function newImapFlow(options: ImapFlowOptions): ImapFlow {
  const library: typeof import('imapflow') = load('imapflow')
  const client = new library.ImapFlow(options)
  const append = client.append.bind(client)
  // Mail from files often has bare line feeds, and strict servers refuse it.
  client.append = (path, content, ...rest) =>
    append(path, typeof content === 'string' ? content : canonicalizeCrlf(content), ...rest)
  return client
}
