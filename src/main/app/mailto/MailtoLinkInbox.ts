import { isMailtoLink } from './MailtoLink.ts'

const MAX_PARKED_LINKS = 10

interface MailtoInboxHost {
  /** Opens a compose window for the link. */
  open(url: string): void
  /** True once the app is on its way out. */
  isLeaving(): boolean
}

interface MailtoInbox {
  receive(url: unknown): 'opened' | 'parked' | 'dropped'
  /** The start is done: parked links open, later ones open at once. */
  release(): void
}

/** Links may arrive at any moment of the start; they wait here until a compose window can work. */
export function createMailtoInbox(host: MailtoInboxHost): MailtoInbox {
  const parked: string[] = []
  let released = false

  const open = (url: string) => {
    try {
      host.open(url)
    } catch (error) {
      console.error(
        '[mailto] Could not open the composer for a link:',
        (error as Error | undefined)?.message ?? 'Unknown error',
      )
    }
  }

  return {
    receive(value) {
      if (!isMailtoLink(value)) return 'dropped'
      const url = value.trim()
      if (host.isLeaving()) {
        console.warn('[mailto] Link dropped: the app is on its way out')
        return 'dropped'
      }
      if (released) {
        open(url)
        return 'opened'
      }
      if (parked.includes(url)) return 'parked'
      if (parked.length >= MAX_PARKED_LINKS) {
        console.warn('[mailto] Link dropped: too many links during the startup')
        return 'dropped'
      }
      parked.push(url)
      return 'parked'
    },

    release() {
      if (released) return
      released = true
      const links = parked.splice(0)
      if (links.length === 0) return
      if (host.isLeaving()) {
        console.warn(`[mailto] ${links.length} link(s) dropped: the app is on its way out`)
        return
      }
      links.forEach(open)
    },
  }
}
