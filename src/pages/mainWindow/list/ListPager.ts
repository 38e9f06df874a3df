import { isSame } from '#pages/composables/unchangedRecords.ts'

/** Short, so that a folder opens at once, and the page goes on answering while its list is read again. */
const PAGE = 50
/**
 * Taken in between two frames of scrolling. Its text also stays below 128 KB: larger ones get memory of
 * their own, and giving back hundreds of those at once stops the page.
 */
const FURTHER_PAGE = 40
/** After this many new rows at the top, the list starts over instead of looking for its old ones. */
const MAX_NEW_ROWS = 5000
const MAX_REREADS = 3
const MAX_SEARCHES = 10

interface Row {
  pid: number
}

interface Source<R> {
  /** An answer shorter than the limit ends the view. */
  fetch(offset: number, limit: number): Promise<R[]>
  /** For a row that stays although the view no longer holds it. */
  keeps(row: R): boolean
  changed(): void
  failed(error: unknown): void
}

/**
 * The rows of one view, from its top as far as they were wanted. Nothing holds the view still between
 * two requests, so pages are joined by the rows that they share. A refresh reads the top again, and the
 * rest only as it comes into sight.
 */
export class ListPager<R extends Row> {
  /** A further page is pushed onto this array; every other change makes a new one. */
  rows: R[] = []
  hasMore = true

  readonly #source: Source<R>
  /** Where the view goes on after the last row, as far as is known. */
  #nextOffset = 0
  #isTopStale = false
  /** The rows that were read since the last refresh. */
  readonly #freshPids = new Set<number>()
  #visible: readonly R[] = []
  #wantsMore = false
  #wantedRows = 0
  #edits = 0
  #isBusy = false
  #isClosed = false

  constructor(source: Source<R>) {
    this.#source = source
  }

  /** Also the first load. */
  refresh(): void {
    this.#isTopStale = true
    void this.#work()
  }

  show(visible: readonly R[], wantsMore: boolean): void {
    this.#visible = visible
    this.#wantsMore = wantsMore
    void this.#work()
  }

  /** Reads on until there are so many rows, or no more. */
  loadUpTo(count: number): void {
    this.#wantedRows = count
    void this.#work()
  }

  /** Applies what an event told; null drops a row. An answer that is on its way is older, and is asked for again. */
  edit(change: (row: R) => R | null): void {
    this.#edits++
    const rows = this.rows.map(change)
    if (rows.includes(null)) this.#replace(rows.filter(row => row !== null))
    else if (rows.some((row, at) => row !== this.rows[at])) this.#replace(rows as R[])
  }

  /** No answer is taken from now on. */
  close(): void {
    this.#isClosed = true
  }

  async #work(): Promise<void> {
    if (this.#isBusy) return
    this.#isBusy = true
    try {
      for (let step = this.#nextStep(); step; step = this.#nextStep()) await step()
    } catch (error) {
      this.#wantsMore = false
      this.#wantedRows = 0
      if (!this.#isClosed) this.#source.failed(error)
    } finally {
      this.#isBusy = false
    }
  }

  #nextStep(): (() => Promise<void>) | null {
    if (this.#isClosed) return null
    if (this.#isTopStale) return () => this.#readTop()
    const stale = this.#visible.find(row => !this.#freshPids.has(row.pid))
    if (stale) return () => this.#readAround(stale)
    const wantsMore = this.#wantsMore || this.rows.length < this.#wantedRows
    return wantsMore && this.hasMore ? () => this.#readMore() : null
  }

  async #readTop(): Promise<void> {
    this.#isTopStale = false
    const [page, isEnd] = await this.#undisturbed(async () => {
      const rows = new Map<number, R>()
      for (let offset = 0; ; offset += PAGE) {
        const read = await this.#source.fetch(offset, PAGE)
        for (const row of read) rows.set(row.pid, row)
        // Pinned rows lead every first page, so only what follows them proves that the old rows are reached.
        const leading = Math.min(this.rows.length, PAGE) / 2
        const isJoined = this.rows.length === 0 || this.#holdsAnyOf(read.slice(leading))
        if (read.length < PAGE || isJoined || offset >= MAX_NEW_ROWS || this.#isClosed)
          return [[...rows.values()], read.length < PAGE] as const
      }
    })
    this.#freshPids.clear()
    // Mail may have arrived behind the last row as well.
    this.hasMore = !isEnd
    this.#merge(page, 0, isEnd)
  }

  /** The offset of a row is only a guess at first; each page that is read corrects it. */
  async #readAround({ pid }: R): Promise<void> {
    const placeOf = (wanted?: number) => this.rows.findIndex(row => row.pid === wanted)
    let shift = this.#nextOffset - this.rows.length
    for (
      let attempt = 0;
      attempt < MAX_SEARCHES && !this.#freshPids.has(pid) && placeOf(pid) >= 0;
      attempt++
    ) {
      const { offset, page } = await this.#readFrom(Math.max(placeOf(pid) + shift - Math.floor(PAGE / 4), 0))
      shift = offset - placeOf(page[0]?.pid)
    }
    this.#freshPids.add(pid)
  }

  async #readMore(): Promise<void> {
    const offset = Math.max(this.#nextOffset - 1, 0)
    const page = await this.#undisturbed(() => this.#source.fetch(offset, FURTHER_PAGE))
    const lengthBefore = this.rows.length
    if (page.length > 0 && page[0]!.pid === this.rows.at(-1)?.pid) {
      this.hasMore = page.length === FURTHER_PAGE
      this.#wantsMore = false
      for (const row of page.slice(1)) {
        this.rows.push(row)
        this.#freshPids.add(row.pid)
      }
      return this.#replace(this.rows, offset + page.length)
    }
    const read = await this.#readFrom(offset)
    this.#nextOffset = read.offset + read.page.length
    if (this.rows.length > lengthBefore) this.#wantsMore = false
  }

  /** Goes back until a page holds a known row, since rows before the offset may be gone. Returns the page that it took. */
  async #readFrom(offset: number): Promise<{ offset: number; page: R[] }> {
    const page = await this.#undisturbed(() => this.#source.fetch(offset, PAGE))
    const isJoined = this.#holdsAnyOf(page)
    if (!isJoined && offset > 0 && !this.#isClosed) return this.#readFrom(Math.max(offset - PAGE + 1, 0))
    if (page.length < PAGE) this.hasMore = false
    this.#merge(page, offset, page.length < PAGE)
    return { offset, page }
  }

  #holdsAnyOf(page: readonly R[]): boolean {
    const pids = new Set(page.map(row => row.pid))
    return this.rows.some(row => pids.has(row.pid))
  }

  async #undisturbed<T>(read: () => Promise<T>): Promise<T> {
    for (let attempt = 1; ; attempt++) {
      const edits = this.#edits
      const answer = await read()
      if (edits === this.#edits || this.#isClosed) return answer
      if (attempt < MAX_REREADS) continue
      this.#isTopStale = true
      return answer
    }
  }

  /** The page takes the place of the rows between the first and the last one that it shares with the list. */
  #merge(read: readonly R[], offset: number, isEnd: boolean): void {
    const { rows } = this
    const pids = new Set(read.map(row => row.pid))
    const places = new Map<number, number>()
    for (let at = 0; at < rows.length && places.size < pids.size; at++)
      if (pids.has(rows[at]!.pid)) places.set(rows[at]!.pid, at)
    // A row that is as it was stays the same object, and is not drawn again.
    const page = read.map(row => {
      const known = rows[places.get(row.pid) ?? -1]
      return known && isSame(known, row) ? known : row
    })
    const shared = page.flatMap(({ pid }) => places.get(pid) ?? [])
    const start = offset === 0 ? 0 : (shared[0] ?? 0)
    const end = isEnd || shared.length === 0 ? rows.length : Math.max(shared.at(-1)! + 1, start)

    const middle = [...page]
    let insertAt = 0
    for (const row of rows.slice(start, end)) {
      if (pids.has(row.pid)) insertAt = middle.findIndex(({ pid }) => pid === row.pid) + 1
      else if (this.#source.keeps(row)) middle.splice(insertAt++, 0, row)
    }
    for (const { pid } of middle) this.#freshPids.add(pid)
    // Nobody has looked yet what lies between the page and the old rows behind it.
    if (end < rows.length) this.#freshPids.delete(page.at(-1)!.pid)
    const hasMovedRows = shared.some(at => at < start || at >= end)
    const outside = (part: R[]) => (hasMovedRows ? part.filter(row => !pids.has(row.pid)) : part)
    const merged = outside(rows.slice(0, start)).concat(middle, outside(rows.slice(end)))
    this.#replace(merged, end === rows.length ? offset + page.length : undefined)
  }

  #replace(rows: R[], nextOffset = this.#nextOffset + rows.length - this.rows.length): void {
    this.rows = rows
    this.#nextOffset = Math.max(nextOffset, 0)
    if (!this.#isClosed) this.#source.changed()
  }
}
