import { reactive } from 'vue'
import type { ServerEndpoint } from '#main/accounts/channels.ts'
import { domainOf } from '#main/accounts/shared/mailProviders.ts'
import { t } from '#pages/i18n.ts'
import {
  emptyServer,
  fieldsOf,
  missingIn,
  needsOwnSignIn,
  type ServerErrors,
  type Side,
} from './serverForm.ts'

interface KnownServers {
  incoming: ServerEndpoint | readonly ServerEndpoint[]
  outgoing: ServerEndpoint | readonly ServerEndpoint[]
}

/** The servers that the user enters himself, beginning with what is known or likely. */
export function useServerEntry() {
  const servers = reactive({
    incoming: emptyServer('incoming'),
    outgoing: emptyServer('outgoing'),
    /** The outgoing server has a user name and password of its own. */
    signsInTwice: false,
  })
  /** The address for which they were filled in; later changes of the user's own stay. */
  let proposedFor = ''
  let hostAskedAbout = ''
  /** What was found for an address, but refused its user. */
  let refusing: (KnownServers & { address: string }) | null = null

  /** What keeps them from being tried. A foreign outgoing server may first want a password of its own. */
  function missing(): Record<Side, ServerErrors> {
    const { incoming, outgoing } = servers
    if (!servers.signsInTwice && needsOwnSignIn(servers, hostAskedAbout)) {
      hostAskedAbout = outgoing.host
      servers.signsInTwice = true
    }
    const lacksPassword = servers.signsInTwice && !outgoing.password
    return {
      incoming: missingIn(incoming),
      outgoing: {
        ...missingIn(outgoing),
        ...(lacksPassword && { password: t('imapSmtpForm.passwordMissing') }),
      },
    }
  }

  /** Of the names that an outgoing server may have, one that exists. */
  async function noteRefusing(
    address: string,
    incoming: ServerEndpoint,
    names: ServerEndpoint[],
  ): Promise<void> {
    const found = { address, incoming, outgoing: names[0]! }
    refusing = found
    const answers = await window.autodiscover.reach(names)
    found.outgoing = names[answers.findIndex(({ ok }) => ok)] ?? found.outgoing
  }

  function propose(address: string, username: string, ofProvider: KnownServers | undefined): void {
    if (proposedFor === address) return
    proposedFor = address
    if (!address.includes('@')) return
    const known = ofProvider ?? (refusing?.address === address ? refusing : undefined)
    const domain = domainOf(address)
    const guesses = { incoming: `imap.${domain}`, outgoing: `smtp.${domain}` }
    for (const side of ['incoming', 'outgoing'] as const) {
      const [server] = known ? [known[side]].flat() : []
      Object.assign(servers[side], emptyServer(side), server ? fieldsOf(server) : { host: guesses[side] })
    }
    servers.incoming.username = username
  }

  /** `usual` is for whoever has entered no others. */
  function loginAt(side: Side, usual: { username: string; password: string }): [string, string] {
    const { incoming, outgoing, signsInTwice } = servers
    const username = incoming.username.trim() || usual.username
    return side === 'outgoing' && signsInTwice
      ? [outgoing.username.trim() || username, outgoing.password]
      : [username, usual.password]
  }

  return { servers, missing, noteRefusing, propose, loginAt }
}
