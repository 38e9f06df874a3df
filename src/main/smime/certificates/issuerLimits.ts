import type { X509Certificate } from 'node:crypto'
import {
  type Asn1Node,
  contextChild,
  integerOf,
  isContext,
  nodeContent,
  oidOf,
  parseAsn1,
  readExtensions,
  universal,
} from '../asn1/Asn1Tlv.ts'
import { emailsOf } from './SmimeX509.ts'

// What an authority may vouch for (RFC 5280, 4.2.1.9 and 4.2.1.10). A company's own authority, say, is often bound to
// the company's domain; without these limits it could issue a certificate for anybody in the world.

const OID_BASIC_CONSTRAINTS = '2.5.29.19'
const OID_NAME_CONSTRAINTS = '2.5.29.30'
/** Certificates may demand that a reader who does not know an extension refuses them. These are honoured or harmless. */
const KNOWN_EXTENSIONS = [
  OID_BASIC_CONSTRAINTS,
  OID_NAME_CONSTRAINTS,
  ...[9, 14, 15, 16, 17, 18, 31, 32, 33, 35, 36, 37, 46, 54].map(arc => `2.5.29.${arc}`),
  '1.3.6.1.5.5.7.1.1', // where to find the issuer
  '1.3.6.1.5.5.7.1.3', // statements of a qualified certificate
  '2.16.840.1.113730.1.1', // an old form of the key usage
]
const EMAIL = 1
const DIRECTORY_NAME = 4

function extensionsOf(cert: X509Certificate) {
  return readExtensions(contextChild(parseAsn1(cert.raw).children[0], 3)?.children[0])
}

const isSelfIssued = (cert: X509Certificate) => cert.subject === cert.issuer

/** Why the authorities of a chain, which runs from the leaf up to its anchor, may not vouch for the leaf. */
export function limitProblemOf(
  chain: readonly X509Certificate[],
): 'outside-limits' | 'unknown-extension' | undefined {
  for (const [index, cert] of chain.entries()) {
    const extensions = extensionsOf(cert)
    const isAnchor = index > 0 && index === chain.length - 1
    if (!isAnchor && extensions.some(({ oid, critical }) => critical && !KNOWN_EXTENSIONS.includes(oid)))
      return 'unknown-extension'
    const below = chain.slice(0, index).filter((cert, place) => place === 0 || !isSelfIssued(cert))
    if (below.length === 0) continue

    const extension = (type: string) => extensions.findLast(({ oid }) => oid === type)
    const basics = extension(OID_BASIC_CONSTRAINTS)?.value
    const pathLength = basics?.children.map(integerOf).find(length => length !== undefined)
    if (pathLength !== undefined && below.length - 1 > pathLength) return 'outside-limits'
    const names = extension(OID_NAME_CONSTRAINTS)
    if (names && (!names.value || !below.every(cert => allows(names.value!, cert)))) return 'outside-limits'
  }
}

function allows(constraints: Asn1Node, cert: X509Certificate): boolean {
  const subtrees = (kind: number, tag: number) =>
    (contextChild(constraints, kind)?.children ?? []).flatMap(({ children: [base] }) =>
      base && isContext(base, tag) ? base : [],
    )
  const permits = <Name>(names: Name[], tag: number, isWithin: (name: Name, base: Asn1Node) => boolean) => {
    const [permitted, excluded] = [subtrees(0, tag), subtrees(1, tag)]
    return names.every(
      name =>
        (permitted.length === 0 || permitted.some(base => isWithin(name, base))) &&
        !excluded.some(base => isWithin(name, base)),
    )
  }
  const subject = subjectOf(cert)
  return (
    permits(emailsOf(cert), EMAIL, isWithinMailDomain) &&
    permits(subject.length > 0 ? [subject] : [], DIRECTORY_NAME, (name, base) =>
      relativeNames(base.children[0]).every((part, index) => part === name[index]),
    )
  )
}

/** The base is an address, the name of a host, or with a leading dot all that lies below a domain. */
function isWithinMailDomain(address: string, base: Asn1Node): boolean {
  // Some authorities write "@corp.example" for the host, or a domain with its final dot.
  const limit = nodeContent(base)
    .toString('latin1')
    .toLowerCase()
    .replace(/^@|\.$/g, '')
  const name = address.toLowerCase().replace(/\.$/, '')
  if (limit.includes('@')) return name === limit
  const domain = name.slice(name.lastIndexOf('@') + 1)
  return limit.startsWith('.') ? domain.endsWith(limit) : domain === limit
}

function subjectOf(cert: X509Certificate): string[] {
  const fields = parseAsn1(cert.raw).children[0]?.children ?? []
  return relativeNames(fields[isContext(fields[0], 0) ? 5 : 4])
}

/** The parts of a distinguished name, in a form in which equal ones are equal whatever string type they use. */
function relativeNames(name: Asn1Node | undefined): string[] {
  return (universal(name, 'SEQUENCE')?.children ?? []).map(part =>
    part.children
      .map(({ children: [type, value] }) => {
        const text = value ? nodeContent(value).toString('latin1').replaceAll('\0', '') : ''
        return `${oidOf(type)}=${text.trim().replace(/\s+/g, ' ').toLowerCase()}`
      })
      .sort()
      .join('+'),
  )
}
