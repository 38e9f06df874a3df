/**
 * The bridge and the page run in two script worlds of one document: they share its
 * nodes but no objects. This module joins them over a private event target. Functions
 * that cross become functions that call back, promises settle on the other side, and
 * everything else is copied.
 *
 * One world can only ever call what the other has handed to it, so a page that
 * tampers with its own end gains nothing.
 */

import { decode, HeldTexts, isLong, PiecedText, piecesOf, Unread } from '../browser/wire.ts'

const MARK = '\0crossed'

type Reference = {
  [MARK]: 'function' | 'promise' | 'error' | 'unread' | 'distant'
  id: number
  name?: string
  message?: string
}

type Crossing =
  | { kind: 'call'; id: number; args: unknown }
  | { kind: 'result'; failed: boolean; value: unknown }
  | { kind: 'settle'; id: number; failed: boolean; value: unknown }
  | { kind: 'release'; id: number }
  | { kind: 'expose'; name: string; value: unknown }
  | { kind: 'hold'; held: number; piece: string }
  | { kind: 'next-piece'; id: number }

export interface JoinedWorlds {
  /** Hands a named object to the other world. */
  expose(name: string, value: object): void
  /** Brings a piece of a long text that belongs to an `Unread` value. */
  hold(held: number, piece: string): void
}

/** `side` names this end, and `onExposed` takes what the other one exposes. */
export function joinWorlds(
  port: EventTarget,
  side: 'bridge' | 'page',
  onExposed?: (name: string, value: unknown) => void,
): JoinedWorlds {
  const otherSide = side === 'bridge' ? 'page' : 'bridge'
  const ownFunctions = new Map<number, (...args: unknown[]) => unknown>()
  const ownFunctionIds = new WeakMap<object, number>()
  const theirFunctions = new Map<number, WeakRef<(...args: unknown[]) => unknown>>()
  const theirPromises = new Map<number, PromiseWithResolvers<unknown>>()
  const heldTexts = new HeldTexts()
  /** Long texts of the page that the bridge has not got yet. */
  const ownTexts = new Map<number, Iterator<string>>()
  let lastId = 0
  let lastResult: { failed: boolean; value: unknown } | null = null

  const cross = (detail: Crossing) => {
    port.dispatchEvent(new CustomEvent(otherSide, { detail }))
  }

  const collected = new FinalizationRegistry<number>(id => {
    // The same function may have crossed again meanwhile and be in use.
    if (theirFunctions.get(id)?.deref()) return
    theirFunctions.delete(id)
    cross({ kind: 'release', id })
  })

  const pack = (value: unknown): unknown => {
    if (typeof value === 'function') {
      let id = ownFunctionIds.get(value)
      if (id === undefined) {
        id = ++lastId
        ownFunctionIds.set(value, id)
      }
      ownFunctions.set(id, value as (...args: unknown[]) => unknown)
      return { [MARK]: 'function', id } satisfies Reference
    }
    if (side === 'page' && isLong(value)) {
      ownTexts.set(++lastId, piecesOf(value))
      return { [MARK]: 'distant', id: lastId } satisfies Reference
    }
    if (typeof value !== 'object' || value === null) return value
    if (Array.isArray(value)) return value.map(pack)
    if (value instanceof Promise) {
      const id = ++lastId
      value.then(
        result => cross({ kind: 'settle', id, failed: false, value: pack(result) }),
        error => cross({ kind: 'settle', id, failed: true, value: pack(error) }),
      )
      return { [MARK]: 'promise', id } satisfies Reference
    }
    if (value instanceof Error) {
      return { [MARK]: 'error', id: 0, name: value.name, message: value.message } satisfies Reference
    }
    if (value instanceof Unread) return { [MARK]: 'unread', id: 0, message: value.text } satisfies Reference
    // Dates, bytes, files, maps and sets are cloned by the event itself.
    if (Object.prototype.toString.call(value) !== '[object Object]') return value
    return Object.fromEntries(Object.entries(value).map(([key, item]) => [key, pack(item)]))
  }

  const unpack = (value: unknown): unknown => {
    if (typeof value !== 'object' || value === null) return value
    if (MARK in value) return revive(value as Reference)
    if (Array.isArray(value) || Object.prototype.toString.call(value) === '[object Object]') {
      for (const [key, item] of Object.entries(value)) {
        ;(value as Record<string, unknown>)[key] = unpack(item)
      }
    }
    return value
  }

  /** Asks the other side, which answers at once. */
  const ask = (crossing: Crossing): unknown => {
    lastResult = null
    cross(crossing)
    const result = lastResult as { failed: boolean; value: unknown } | null
    lastResult = null
    if (!result) throw new Error('The function is gone')
    if (result.failed) throw result.value
    return result.value
  }

  function* distantPieces(id: number): Generator<string> {
    for (let piece = ask({ kind: 'next-piece', id }); piece !== null; piece = ask({ kind: 'next-piece', id }))
      yield piece as string
  }

  const revive = (reference: Reference): unknown => {
    const { id } = reference
    if (reference[MARK] === 'distant') return new PiecedText(distantPieces(id))
    if (reference[MARK] === 'unread') return decode(reference.message!, heldTexts.take)
    if (reference[MARK] === 'error') {
      const error = new Error(reference.message)
      error.name = reference.name ?? 'Error'
      return error
    }
    if (reference[MARK] === 'promise') {
      const promise = Promise.withResolvers<unknown>()
      theirPromises.set(id, promise)
      return promise.promise
    }
    const known = theirFunctions.get(id)?.deref()
    if (known) return known
    const stub = (...args: unknown[]) => ask({ kind: 'call', id, args: pack(args) })
    theirFunctions.set(id, new WeakRef(stub))
    collected.register(stub, id)
    return stub
  }

  const answer = ({ id, args }: { id: number; args: unknown }): Crossing => {
    try {
      const called = ownFunctions.get(id)
      if (!called) throw new Error('The function is gone')
      return { kind: 'result', failed: false, value: pack(called(...(unpack(args) as unknown[]))) }
    } catch (error) {
      return { kind: 'result', failed: true, value: pack(error) }
    }
  }

  port.addEventListener(side, event => {
    const crossing = (event as CustomEvent<Crossing>).detail
    switch (crossing.kind) {
      case 'call':
        cross(answer(crossing))
        break
      case 'result':
        lastResult = { failed: crossing.failed, value: unpack(crossing.value) }
        break
      case 'settle': {
        const promise = theirPromises.get(crossing.id)
        theirPromises.delete(crossing.id)
        if (crossing.failed) promise?.reject(unpack(crossing.value))
        else promise?.resolve(unpack(crossing.value))
        break
      }
      case 'release':
        ownFunctions.delete(crossing.id)
        break
      case 'expose':
        onExposed?.(crossing.name, unpack(crossing.value))
        break
      case 'hold':
        heldTexts.add(crossing.held, crossing.piece)
        break
      case 'next-piece': {
        const { value = null, done } = ownTexts.get(crossing.id)?.next() ?? {}
        if (done) ownTexts.delete(crossing.id)
        cross({ kind: 'result', failed: false, value: done ? null : value })
      }
    }
  })

  return {
    expose: (name, value) => cross({ kind: 'expose', name, value: pack(value) }),
    hold: (held, piece) => cross({ kind: 'hold', held, piece }),
  }
}
