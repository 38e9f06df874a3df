import { percentDecoded } from '#main/foundation/percentDecoded.ts'
import { folderLevels } from '../ruleParts.ts'
import { type Dictionary, dictionaries, dictionary, isSet, port, text } from '../values.ts'

/** MailMate names servers and IMAP folders alike: "imap://login@host:port/levels". */
export interface MailMateUrl {
  scheme: string
  /** The scheme and authority as written: the name by which all files refer to an account. */
  source: string
  username: string
  host: string
  port?: number
  /** Not percent-encoded, unlike the login. */
  levels: string[]
}

export const isTrue = (value: unknown): boolean => isSet(value) || value === '1' || value === ':true'

/** Each file is a dictionary around one list. */
export const entries = (file: unknown, key: string): Dictionary[] => dictionaries(dictionary(file)[key])

export function readMailMateUrl(value: unknown): MailMateUrl | undefined {
  const [, scheme, authority = '', path = ''] =
    /^([a-z][a-z\d+.-]*):\/\/([^/]*)(.*)$/is.exec(text(value)) ?? []
  const at = authority.lastIndexOf('@')
  const server = authority.slice(at + 1)
  const [, host = server, digits] = /^(.*):(\d+)$/s.exec(server) ?? []
  if (!scheme || !host.trim()) return undefined
  return {
    scheme: scheme.toLowerCase(),
    source: `${scheme}://${authority}`,
    username: percentDecoded(authority.slice(0, Math.max(at, 0))),
    host: host.trim(),
    port: port(digits),
    levels: folderLevels(path),
  }
}

export function readImapUrl(value: unknown): MailMateUrl | undefined {
  const url = readMailMateUrl(value)
  return url?.scheme === 'imap' ? url : undefined
}
