/** The two kinds of mailbox at Microsoft: "outlook" is a person's own, "microsoft365" one of work or school. */

/** Those that end in a dot stand for a domain in many countries. */
const MICROSOFT_PERSONAL_DOMAINS = [
  'outlook.',
  'hotmail.',
  'live.',
  'msn.com',
  'windowslive.com',
  'passport.com',
]

const MICROSOFT_MAIL_PROVIDERS = ['microsoft365', 'outlook']

export function isMicrosoftMailProvider(provider: unknown): boolean {
  return MICROSOFT_MAIL_PROVIDERS.includes(providerKey(provider))
}

/**
 * Sign-in and refresh of an account must use the same tenant. Personal accounts use the common one:
 * the mail servers refuse tokens of the tenant for consumers.
 */
export function microsoftTenantForProvider(provider: unknown): 'common' | 'organizations' {
  return providerKey(provider) === 'outlook' ? 'common' : 'organizations'
}

export function microsoftProviderForEmail(email: string): 'outlook' | 'microsoft365' {
  const domain = email.trim().toLowerCase().split('@').pop()!
  const isPersonal = MICROSOFT_PERSONAL_DOMAINS.some(personal =>
    personal.endsWith('.') ? domain.startsWith(personal) : domain === personal,
  )
  return isPersonal ? 'outlook' : 'microsoft365'
}

function providerKey(provider: unknown): string {
  return String(provider ?? '')
    .trim()
    .toLowerCase()
}
