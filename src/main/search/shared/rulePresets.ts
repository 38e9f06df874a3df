import { isFreemailDomain } from '#main/foundation/addresses/freemail.ts'

// The starting points that the menus offer for a new rule.

const ADDRESS_ROLES = ['from', 'reply_to', 'to', 'cc', 'bcc'] as const
export type AddressRole = (typeof ADDRESS_ROLES)[number]
export type AddressPreset = 'sender' | 'domain' | 'recipient'

export function toAddressRole(value: unknown): AddressRole {
  return ADDRESS_ROLES.find(role => role === value) ?? 'from'
}

/** The empty text for an address without one. */
export function senderDomainOf(address: string): string {
  const cleaned = address.trim().toLowerCase()
  const at = cleaned.lastIndexOf('@')
  return at > 0 ? cleaned.slice(at + 1).trim() : ''
}

export function presetsForAddress(role: AddressRole, address: string): AddressPreset[] {
  if (!address.includes('@')) return []
  if (role !== 'from' && role !== 'reply_to') return ['recipient']
  const domain = senderDomainOf(address)
  // A rule on the whole domain would catch strangers.
  return domain && !isFreemailDomain(domain) ? ['sender', 'domain'] : ['sender']
}
