export type Listener = (...payload: unknown[]) => void
export type Unsubscribe = () => void

/** Installs a listener for what the main process pushes. */
export type Listen = (channel: string, listener: Listener) => Unsubscribe

interface Subscriptions {
  add(channel: string, callback: Listener): Unsubscribe
  /** For the next event only. */
  addOnce(channel: string, callback: Listener): Unsubscribe
}

/**
 * Lets any number of a page's callbacks share one listener for a channel. What one
 * callback throws never keeps an event from the others.
 */
export function createSubscriptions(listen: Listen): Subscriptions {
  const channels = new Map<string, { callbacks: Set<Listener>; stop: Unsubscribe }>()
  const pendingOnce = new Map<Listener, Unsubscribe>()

  const deliver = (channel: string, payload: unknown[]) => {
    // A copy: who unsubscribes during the delivery still gets this event, who subscribes gets the next.
    for (const callback of [...(channels.get(channel)?.callbacks ?? [])]) {
      try {
        callback(...payload)
      } catch (error) {
        console.error(`Error in renderer listener for "${channel}"`, error)
      }
    }
  }

  const add = (channel: string, callback: Listener): Unsubscribe => {
    let entry = channels.get(channel)
    if (!entry) {
      entry = { callbacks: new Set(), stop: listen(channel, (...payload) => deliver(channel, payload)) }
      channels.set(channel, entry)
    }
    entry.callbacks.add(callback)
    let isSubscribed = true
    return () => {
      if (!isSubscribed) return
      isSubscribed = false
      const current = channels.get(channel)
      if (!current) return
      current.callbacks.delete(callback)
      if (current.callbacks.size > 0) return
      channels.delete(channel)
      current.stop()
    }
  }

  const addOnce = (channel: string, callback: Listener): Unsubscribe => {
    const earlier = pendingOnce.get(callback)
    if (earlier) {
      console.warn(`[bridge] once("${channel}") replaces an earlier registration of the same callback`)
      earlier()
    }
    const unsubscribe = add(channel, (...payload) => {
      try {
        callback(...payload)
      } finally {
        cancel()
      }
    })
    const cancel = () => {
      if (pendingOnce.get(callback) === cancel) pendingOnce.delete(callback)
      unsubscribe()
    }
    pendingOnce.set(callback, cancel)
    return cancel
  }

  return { add, addOnce }
}
