interface FailureOutcome {
  retry: number[]
  givenUp: number[]
  /** Fetched one at a time from now on. */
  split: number[]
}

/**
 * The uids of a folder in fetch order. One bad mail must not cost its neighbours their bodies, so a uid is given
 * up only after it has failed alone.
 */
export class HydrationWorkList {
  #line: number[]
  readonly #batchSize: number
  readonly #maxRetries: number
  readonly #tries = new Map<number, number>()
  readonly #alone = new Set<number>()

  constructor(uids: readonly number[], batchSize: number, maxRetries: number) {
    this.#line = [...uids]
    this.#batchSize = batchSize
    this.#maxRetries = maxRetries
  }

  get size(): number {
    return this.#line.length
  }

  /** Takes the next batch out of the line. */
  next(): number[] {
    const firstAlone = this.#line.slice(0, this.#batchSize).findIndex(uid => this.#alone.has(uid))
    return this.#line.splice(0, firstAlone < 0 ? this.#batchSize : Math.max(1, firstAlone))
  }

  /** What has failed before stays known. */
  replaceWith(uids: readonly number[]): void {
    this.#line = [...uids]
  }

  /** `applied` are the uids that were settled before the failure. Those to retry go to the end of the line. */
  failed(
    batch: readonly number[],
    applied: ReadonlySet<number>,
    kind: 'transient' | 'refused',
  ): FailureOutcome {
    const outcome: FailureOutcome = { retry: [], givenUp: [], split: [] }
    const open = batch.filter(uid => !applied.has(uid))
    const failedAlone = open.length === 1
    for (const uid of open) {
      const tries = (this.#tries.get(uid) ?? 0) + 1
      this.#tries.set(uid, tries)
      if (failedAlone && tries > this.#maxRetries) {
        outcome.givenUp.push(uid)
        continue
      }
      if (!this.#alone.has(uid) && (failedAlone || kind === 'refused' || tries >= this.#maxRetries)) {
        this.#alone.add(uid)
        if (!failedAlone) outcome.split.push(uid)
      }
      outcome.retry.push(uid)
    }
    this.#line.push(...outcome.retry)
    return outcome
  }
}
