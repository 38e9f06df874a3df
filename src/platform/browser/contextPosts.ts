import { decode, encode } from './wire.ts'

type Evaluate = (code: { expression: string; replMode: true }) => Promise<unknown>

/**
 * What travels between the main process and the bridge in one document. Long texts go ahead in pieces, and what other
 * windows and requests get comes in between. The other end is `page/bridgeRuntime.ts`.
 */
export class ContextPosts {
  readonly #evaluate: Evaluate
  #lastHeld = 0
  /** What is still on its way there; null when all has come. */
  #sending: Promise<void> | null = null
  /** Settles no earlier than the last event among it. */
  #sendingEvents: Promise<void> | null = null
  /** What has come so far of a post in pieces: the text that more follows of, and the long texts that are whole. */
  #begun = ''
  #longTexts: string[] = []

  constructor(evaluate: Evaluate) {
    this.#evaluate = evaluate
  }

  /** Only answers overtake each other: a page must not hear of a change before it has what is older. */
  send(kind: 'answer' | 'failure' | 'event', key: number | string, value: unknown): void {
    const longTexts = new Map<number, Iterable<string>>()
    const text = encode(value, long => {
      longTexts.set(++this.#lastHeld, long)
      return this.#lastHeld
    })
    const last = () => this.#run(`shellReceive('${kind}',${JSON.stringify(key)},${quoted(text)})`)
    const earlier = kind === 'event' ? this.#sending : this.#sendingEvents
    if (!earlier && longTexts.size === 0) return void last()

    const sending = this.#sendInPieces(kind, longTexts, earlier).then(last)
    const all = Promise.all([this.#sending, sending]).then(() => {
      if (this.#sending === all) this.#sending = null
      if (this.#sendingEvents === all) this.#sendingEvents = null
    })
    this.#sending = all
    if (kind === 'event') this.#sendingEvents = all
  }

  async #sendInPieces(
    kind: string,
    longTexts: ReadonlyMap<number, Iterable<string>>,
    earlier: Promise<void> | null,
  ): Promise<void> {
    await earlier
    // What is written ahead of the page would be in the way of everything else in the pipe.
    for (const [held, pieces] of longTexts)
      for (const piece of pieces) await this.#run(`shellHold('${kind}',${held},${quoted(piece)})`)
  }

  /** Never rejects: a page that is gone needs nothing more. */
  async #run(expression: string): Promise<void> {
    // Only `replMode` bypasses the cache of compiled scripts, which would keep every text twice over for minutes.
    await this.#evaluate({ expression, replMode: true }).catch(() => {})
  }

  /** Puts together again what `page/posting.ts` took apart. Returns undefined while more follows. */
  take(piece: string): unknown {
    if (piece.startsWith('+')) {
      this.#begun += piece.slice(1)
      return undefined
    }
    if (piece.startsWith('=')) {
      this.#longTexts.push(this.#begun + piece.slice(1))
      this.#begun = ''
      return undefined
    }
    const longTexts = this.#longTexts
    this.#longTexts = []
    return decode(piece, held => longTexts[held]!)
  }
}

/** Within double quotes, each quote of the text would take four letters in the message to the browser. */
function quoted(text: string): string {
  return `'${text.replaceAll('\\', '\\\\').replaceAll("'", "\\'").replaceAll('\n', '\\n').replaceAll('\r', '\\r')}'`
}
