/*
 * Maps each client id to a function that imports that program's parser module and resolves to its
 * reader. The `Record` over `ClientId` makes the type check fail when a client has no entry.
 * Programs that share the Thunderbird profile format share one module, which builds a reader for
 * the client it is given.
 */
import type { ProfileReader } from './importModel.ts'
import type { ClientId } from './shared/clients.ts'

/**
 * The first call just fixes the client; the import starts when the returned function is called.
 * Later calls reuse the loaded module but ask it for a reader again.
 */
const thunderbirdFormat = (client: ClientId) => async () =>
  (await import('./thunderbird/ThunderbirdParser.ts')).thunderbirdReader(client)

/** Each program's reader. They are loaded at first use: most people need one of them, once. */
export const PROFILE_READERS: Record<ClientId, () => Promise<ProfileReader>> = {
  thunderbird: thunderbirdFormat('thunderbird'),
  postbox: thunderbirdFormat('postbox'),
  seamonkey: thunderbirdFormat('seamonkey'),
  'apple-mail': async () => (await import('./readers/appleMail/AppleMailParser.ts')).appleMailParser,
  outlook: async () => (await import('./readers/outlook/OutlookParser.ts')).outlookParser,
  spark: async () => (await import('./readers/spark/SparkParser.ts')).sparkParser,
  airmail: async () => (await import('./readers/airmail/AirmailParser.ts')).airmailParser,
  mailmate: async () => (await import('./readers/mailMate/MailMateParser.ts')).mailMateParser,
  'em-client': async () => (await import('./readers/emClient/EmClientParser.ts')).emClientParser,
  mailbird: async () => (await import('./readers/mailbird/MailbirdParser.ts')).mailbirdParser,
  mailspring: async () => (await import('./readers/mailspring/MailspringParser.ts')).mailspringParser,
  evolution: async () => (await import('./readers/linux/evolution/EvolutionParser.ts')).evolutionParser,
  'claws-mail': async () => (await import('./readers/linux/clawsMail/ClawsMailParser.ts')).clawsMailParser,
  geary: async () => (await import('./readers/linux/geary/GearyParser.ts')).gearyParser,
  kmail: async () => (await import('./readers/linux/kmail/KMailParser.ts')).kmailParser,
}
