import type {
  ComposeSnapshot,
  DraftAdoption,
  DraftSavePayload,
  DraftSaveResult,
} from '#main/compose/channels.ts'

/** Counted from the first unsaved change, so that somebody who never pauses is saved too. */
const SAVE_AFTER_MS = 1_000
const SNAPSHOT_AFTER_MS = 250
/** Handing over a long text, such as one with a long quote, holds the page up: it goes less often. */
const CHARACTERS_PER_EXTRA_MS = 500

export interface SaveState {
  savedAt: number | null
  hasFailed: boolean
  /** The draft is not uploaded. */
  isOnDevice: boolean
}

interface DraftHost {
  /** Null while there is no sender. */
  payload(): DraftSavePayload | null
  /** Null once all that the window began with is in the payload; until then what settles when it may be. */
  restComes(): Promise<unknown> | null
  savesByItself(): boolean
  create(draft: DraftSavePayload): Promise<DraftSaveResult>
  update(draft: DraftSavePayload & { pid: number }): Promise<DraftSaveResult>
  flush(pid: number): Promise<boolean | 'lost'>
  handOver(snapshot: ComposeSnapshot): void
  adopt(files: DraftAdoption[]): void
  report(state: Partial<SaveState>): void
}

/** Keeps one draft in step with a window: one save at a time, and no change counts as saved that a save did not hold. */
export class DraftSaver {
  pid: number | null = null
  readonly #host: DraftHost
  #changes = 0
  #savedChanges = 0
  #length = 0
  #isStopped = false
  #lastWork: Promise<unknown> = Promise.resolve()
  #saveTimer: ReturnType<typeof setTimeout> | undefined
  #snapshotTimer: ReturnType<typeof setTimeout> | undefined

  constructor(host: DraftHost) {
    this.#host = host
  }

  get isChanged(): boolean {
    return this.#changes !== this.#savedChanges
  }

  /** Nothing was changed since the window opened. */
  get isUntouched(): boolean {
    return this.#changes === 0
  }

  changed(): void {
    this.#changes++
    const extraMs = this.#length / CHARACTERS_PER_EXTRA_MS
    this.#snapshotTimer ??= setTimeout(() => this.handOver(), SNAPSHOT_AFTER_MS + extraMs)
    if (this.#host.savesByItself())
      this.#saveTimer ??= setTimeout(() => void this.save(), SAVE_AFTER_MS + extraMs)
  }

  /** Gives the main process what it shall save if the page dies. */
  handOver(): void {
    clearTimeout(this.#snapshotTimer)
    this.#snapshotTimer = undefined
    const payload = !this.#isStopped && (this.isChanged || this.pid !== null) && this.#host.payload()
    if (payload) this.#host.handOver({ payload, draftPid: this.pid, onlyIfLost: !this.isChanged })
  }

  /** Returns whether the draft holds the window's content. Never rejects. */
  save({ forceAppend = false } = {}): Promise<boolean> {
    clearTimeout(this.#saveTimer)
    this.#saveTimer = undefined
    return this.#inTurn(async () => !this.isChanged || this.#write(forceAppend))
  }

  /** For a window that is about to go: as `save`, and the draft leaves for the server now. */
  saveForGood(): Promise<boolean> {
    return this.#inTurn(async () => {
      if (this.isChanged) return this.#write(true)
      if (this.pid === null || (await this.#host.flush(this.pid)) !== 'lost') return true
      this.pid = null
      this.#changes++
      return this.#write(true)
    })
  }

  /** Nothing is saved after it. Returns the draft, which a save that was under way may have made. */
  async stop(): Promise<number | null> {
    this.#isStopped = true
    await this.#lastWork
    return this.pid
  }

  #inTurn(work: () => Promise<boolean>): Promise<boolean> {
    const done = this.#lastWork
      .then(() => this.#isStopped || work())
      .catch(error => {
        console.error('The draft could not be saved:', error)
        return false
      })
      .then(isSaved => {
        this.#host.report({ hasFailed: !isSaved })
        return isSaved
      })
    this.#lastWork = done
    return done
  }

  /** What the user writes is saved at once and again, however long the rest takes; but only the whole counts as saved. */
  async #write(forceAppend: boolean): Promise<boolean> {
    let written: number | undefined
    for (let rest = this.#host.restComes(); rest; rest = this.#host.restComes()) {
      if (written !== this.#changes) {
        written = this.#changes
        await this.#put(false).catch(error => console.error('What was written so far is not saved:', error))
        this.handOver()
      }
      await Promise.race([rest, new Promise(resolve => setTimeout(resolve, SAVE_AFTER_MS))])
      if (this.#isStopped) return true
    }
    const changes = this.#changes
    // The server may have got the beginning, and would keep it for a minute.
    if (!(await this.#put(forceAppend || written !== undefined))) return false
    this.#savedChanges = changes
    this.handOver()
    return true
  }

  async #put(forceAppend: boolean): Promise<boolean> {
    const payload = this.#host.payload()
    if (!payload) return false
    this.#length = payload.mail_body?.length ?? 0
    const draft = { ...payload, forceAppend }
    let result = this.pid === null ? null : await this.#host.update({ ...draft, pid: this.pid })
    if (!result || result.gone) result = await this.#host.create(draft)
    if (!result.ok) return false
    this.pid = result.pid
    this.#host.adopt(result.adopted)
    this.#host.report({ savedAt: Date.now(), isOnDevice: result.heldOnDevice === true })
    return true
  }
}
