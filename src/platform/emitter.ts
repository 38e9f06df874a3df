import type { Events, Preventable, Unsubscribe } from './types.ts'

/** The events of one object of this folder: it emits, everybody else listens. */
export class Emitter<E extends Record<string, unknown[]>> implements Events<E> {
  readonly #listeners = new Map<string, Set<unknown>>()

  on<K extends keyof E & string>(event: K, listener: (...args: E[K]) => void): Unsubscribe {
    const listeners = this.#listeners.get(event) ?? new Set()
    this.#listeners.set(event, listeners)
    listeners.add(listener)
    return () => void listeners.delete(listener)
  }

  once<K extends keyof E & string>(event: K, listener: (...args: E[K]) => void): Unsubscribe {
    const unsubscribe = this.on(event, (...args) => {
      unsubscribe()
      listener(...args)
    })
    return unsubscribe
  }

  /** A listener that throws is logged and does not keep the others from their event. */
  emit<K extends keyof E & string>(event: K, ...args: E[K]): void {
    for (const listener of [...(this.#listeners.get(event) ?? [])]) {
      try {
        ;(listener as (...args: E[K]) => void)(...args)
      } catch (error) {
        console.error(`A listener of "${event}" failed:`, error)
      }
    }
  }

  hasListeners(event: keyof E & string): boolean {
    return (this.#listeners.get(event)?.size ?? 0) > 0
  }
}

export const preventable = (): Preventable => new Event('', { cancelable: true })
