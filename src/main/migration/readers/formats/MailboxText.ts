// Addresses as settings files hold them: "Name <address>", alone or in lists.
import addressparser from 'nodemailer/lib/addressparser'
import { parseFromHeader } from '#main/foundation/addresses/addressHeaders.ts'
import { decodeEncodedWords } from '#main/foundation/encodedWords.ts'
import type { ParsedAlias } from '../../importModel.ts'
import { uniqueByAddress, withName } from '../values.ts'

const ADDRESS = /^[^\s<>"@]+@[^\s<>"@]+$/

/** Undefined when the text holds no address. */
export const parseMailbox = (text: string): ParsedAlias | undefined => mailboxOf(parseFromHeader(text))

/** Each address once, whatever its case. */
export const parseMailboxList = (text: string): ParsedAlias[] =>
  uniqueByAddress(addressparser(text, { flatten: true }).flatMap(entry => mailboxOf(entry) ?? []))

const mailboxOf = ({ name, address }: { name: string; address: string }) =>
  ADDRESS.test(address) ? withName(address, decodeEncodedWords(name).trim()) : undefined
