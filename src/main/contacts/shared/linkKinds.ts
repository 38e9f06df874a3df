/*
 * Describes each kind of contact link: its hosts, a placeholder, and how a bare handle or number
 * becomes an address and back. Most networks come from one factory, while messengers bring their
 * own conversions. Input that fits no pattern gives null, so a caller never gets a half-built
 * address. The lists of kinds at the end are computed from the table while the module loads, so
 * the table must stay above them.
 */
import { CONTACT_LINK_KINDS, type ContactLinkKind } from '#main/foundation/contactLinks.ts'

export interface LinkSpec {
  /** The kinds without one are named by the catalogue. */
  name?: string
  /**
   * Left out for ordinary links; `contactLinkKinds` sorts the kinds by it.
   */
  isMessenger?: true
  /** The network's own domains; their subdomains count too. */
  hosts: string[]
  /**
   * For a network with a domain per country, which a fixed list cannot cover: Pinterest's accepts
   * "pinterest.co.uk" but not "mypinterest.de".
   */
  hostPattern?: RegExp
  placeholder: string
  /** The address that a bare handle, number or ID opens. */
  profileUrl?(value: string): string | null
  /** The number, handle or ID that a messenger's address names. */
  valueFromUrl?(url: URL): string | null
}

/**
 * Admits no slash, blank or colon, so a match can go into a path unescaped and a whole URL is
 * refused.
 */
const HANDLE = /^[\w.-]{1,100}$/
/**
 * 6 to 15 digits including the country code, which never starts with zero.
 */
const INTERNATIONAL_DIGITS = /^[1-9]\d{5,14}$/
const TELEGRAM_NAME = /^\w{4,32}$/
/**
 * Knows capitals only, so both users raise the case first.
 */
const THREEMA_ID = /^[A-Z\d*][A-Z\d]{7}$/
const MATRIX_ID = /^[@#][^\s:/]+:[^\s/]+$/
const EXAMPLE_NUMBER = '+49 151 23456789'

/**
 * Passes null on, so that it can wrap `matching` and be chained with `??`.
 */
const prefixed = (prefix: string, text: string | null | undefined) => (text ? prefix + text : null)
const matching = (pattern: RegExp, text: string) => (pattern.test(text) ? text : null)
const withoutAt = (value: string) => value.replace(/^@/, '')

/** Null for a national number: nobody can tell its country. */
function internationalDigits(value: string): string | null {
  // "+49 (151) 234-567" and "0049151234567" both give 49151234567. "0151 234567" has neither
  // prefix, so the empty string fails the pattern and the result is null.
  const digits = /^(?:\+|00)(.*)$/.exec(value.replace(/[\s()./-]/g, ''))?.[1]
  return matching(INTERNATIONAL_DIGITS, digits ?? '')
}

/** The first host is that of the profiles. */
function network(name: string, hosts: string[], path = '/') {
  const start = `https://${hosts[0]}${path}`
  const profileUrl = (value: string) => prefixed(start, matching(HANDLE, withoutAt(value)))
  return { name, hosts, placeholder: `${start}username`, profileUrl }
}

/**
 * Kept apart because its entry wraps `profileUrl`, to accept "u/anna" and "/u/anna" as well as
 * "anna".
 */
const reddit = network('Reddit', ['reddit.com'], '/user/')

export const LINK_SPECS: Record<ContactLinkKind, LinkSpec> = {
  website: { hosts: [], placeholder: 'https://example.com' },
  behance: network('Behance', ['behance.net']),
  bluesky: {
    ...network('Bluesky', ['bsky.app'], '/profile/'),
    placeholder: 'https://bsky.app/profile/username.bsky.social',
  },
  dribbble: network('Dribbble', ['dribbble.com']),
  facebook: network('Facebook', ['facebook.com', 'fb.com', 'fb.me']),
  github: network('GitHub', ['github.com']),
  huggingface: network('Hugging Face', ['huggingface.co', 'hf.co']),
  instagram: network('Instagram', ['instagram.com', 'instagr.am']),
  linkedin: network('LinkedIn', ['linkedin.com', 'lnkd.in'], '/in/'),
  medium: network('Medium', ['medium.com'], '/@'),
  pinterest: {
    ...network('Pinterest', ['pinterest.com', 'pin.it']),
    hostPattern: /(?:^|\.)pinterest\.(?:com|[a-z]{2}|com?\.[a-z]{2})$/,
  },
  reddit: { ...reddit, profileUrl: value => reddit.profileUrl(value.replace(/^\/?u\//, '')) },
  snapchat: network('Snapchat', ['snapchat.com'], '/add/'),
  soundcloud: network('SoundCloud', ['soundcloud.com']),
  substack: {
    name: 'Substack',
    hosts: ['substack.com'],
    placeholder: 'https://username.substack.com',
    profileUrl(value) {
      // The handle becomes part of the host name here, so it is lowered and may hold no dot or
      // underscore.
      const handle = matching(/^[a-z\d-]{1,100}$/, withoutAt(value).toLowerCase())
      return handle && `https://${handle}.substack.com`
    },
  },
  threads: network('Threads', ['threads.com', 'threads.net'], '/@'),
  tiktok: network('TikTok', ['tiktok.com'], '/@'),
  twitch: network('Twitch', ['twitch.tv']),
  vimeo: network('Vimeo', ['vimeo.com']),
  x: network('X', ['x.com', 'twitter.com']),
  xing: network('XING', ['xing.com'], '/profile/'),
  youtube: network('YouTube', ['youtube.com', 'youtu.be'], '/@'),
  other: { hosts: [], placeholder: 'https://example.com' },
  whatsapp: {
    name: 'WhatsApp',
    isMessenger: true,
    hosts: ['wa.me', 'whatsapp.com'],
    placeholder: EXAMPLE_NUMBER,
    profileUrl: value => prefixed('https://wa.me/', internationalDigits(value)),
    valueFromUrl({ hostname, pathname, searchParams }) {
      // The short host carries the number in its path, the other forms in the `phone` parameter.
      // The plus is put back, so that the value can be turned into an address again.
      const inPath = hostname === 'wa.me' ? matching(/^\d{6,15}$/, pathname.slice(1)) : null
      const digits = inPath ?? (searchParams.get('phone') ?? '').replace(/\D/g, '')
      return prefixed('+', matching(INTERNATIONAL_DIGITS, digits))
    },
  },
  telegram: {
    name: 'Telegram',
    isMessenger: true,
    hosts: ['t.me', 'telegram.me'],
    placeholder: '@username',
    // The number has to be tried first: "0049151234567" would also pass as a name of 13
    // characters.
    profileUrl: value =>
      prefixed('https://t.me/+', internationalDigits(value)) ??
      prefixed('https://t.me/', matching(TELEGRAM_NAME, withoutAt(value))),
    valueFromUrl({ pathname }) {
      const path = pathname.replace(/^\/|\/$/g, '')
      // A path with a plus is a number and stays as it is; a name gets its @ back. Anything with a
      // further slash fits neither.
      return matching(/^\+\d{6,15}$/, path) ?? prefixed('@', matching(TELEGRAM_NAME, path))
    },
  },
  signal: {
    name: 'Signal',
    isMessenger: true,
    hosts: ['signal.me', 'signal.group'],
    placeholder: EXAMPLE_NUMBER,
    profileUrl: value => prefixed('https://signal.me/#p/+', internationalDigits(value)),
    // The number stands in the fragment, after "#p/", so path and query are not looked at.
    valueFromUrl: ({ hash }) => /^#p\/(\+\d{6,15})$/.exec(hash)?.[1] ?? null,
  },
  threema: {
    name: 'Threema',
    isMessenger: true,
    hosts: ['threema.id', 'threema.ch'],
    placeholder: 'ABCD1234',
    profileUrl: value => prefixed('https://threema.id/', matching(THREEMA_ID, value.toUpperCase())),
    valueFromUrl: ({ hostname, pathname }) =>
      hostname === 'threema.id' ? matching(THREEMA_ID, pathname.slice(1).toUpperCase()) : null,
  },
  matrix: {
    name: 'Matrix',
    isMessenger: true,
    hosts: ['matrix.to'],
    placeholder: '@username:matrix.org',
    // `encodeURIComponent` throws on a lone surrogate; `toWellFormed` replaces it beforehand.
    profileUrl: value =>
      MATRIX_ID.test(value) ? `https://matrix.to/#/${encodeURIComponent(value.toWellFormed())}` : null,
    valueFromUrl({ hash }) {
      // A broken escape such as "%zz" makes the decoding throw, and counts as no ID.
      try {
        return matching(MATRIX_ID, decodeURIComponent(hash.replace(/^#\//, '')))
      } catch {
        return null
      }
    },
  },
  discord: {
    name: 'Discord',
    isMessenger: true,
    hosts: ['discord.com', 'discord.gg', 'discordapp.com'],
    placeholder: 'username',
  },
}

export function isContactLinkKind(value: unknown): value is ContactLinkKind {
  // Looks at own keys only, so that "constructor" or "toString" is not taken for a kind.
  return typeof value === 'string' && Object.hasOwn(LINK_SPECS, value)
}

/**
 * Keeps the order of `CONTACT_LINK_KINDS`. Every kind falls into exactly one group, so "website"
 * and "other" are among the links.
 */
export function contactLinkKinds(group: 'link' | 'messenger'): ContactLinkKind[] {
  return CONTACT_LINK_KINDS.filter(kind => Boolean(LINK_SPECS[kind].isMessenger) === (group === 'messenger'))
}

/** The kinds behind the columns and filters that show links. */
export const LINK_FIELD_KINDS: Record<'website' | 'links' | 'messengers', ContactLinkKind[]> = {
  website: ['website'],
  links: contactLinkKinds('link'),
  messengers: contactLinkKinds('messenger'),
}
