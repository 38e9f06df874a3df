/** Larger ones are photos, and take long to unpack. */
const MAX_SIZE = 1_200
const MIN_SIZE = 20
const SAMPLE = 64
/** What a photo's way of packing leaves of black and white. */
const BLACK = 64
const WHITE = 192
/** A code has about as much of the one as of the other; lines and most scanned pages have not. */
const LEAST_OF_EACH = 0.2
const MAX_GRAY = 0.1
/** Between dark and light, on an average line across and one down together. An icon has no more. */
const MAX_EDGES = 14
/** A table with fewer cells is a bar or a gap. */
const MIN_CELLS = 40

/**
 * Marks the codes of tickets, which no device reads in other colors or without a white rim: tables of colored cells, and
 * those pictures that have come.
 */
export function markCodes(page: Document): void {
  for (const table of page.querySelectorAll('table'))
    if (!table.closest('[data-code]') && isDrawnInCells(table)) table.dataset.code = ''
  for (const picture of page.images) if (picture.complete) void markIfCode(picture)
}

export async function markIfCode(picture: HTMLImageElement): Promise<void> {
  const { naturalWidth, naturalHeight } = picture
  const isPhoto = Math.max(naturalWidth, naturalHeight) > MAX_SIZE
  if (isPhoto || Math.min(naturalWidth, naturalHeight) < MIN_SIZE) return
  const readable = picture.src.startsWith('data:') ? picture : await readableCopy(picture)
  if (readable && isCode(readable)) picture.dataset.code = ''
}

/** The browser lets nobody look at a picture from the web that was not asked for with that in mind. */
async function readableCopy({ ownerDocument, src }: HTMLImageElement): Promise<HTMLImageElement | null> {
  const copy = ownerDocument.createElement('img')
  copy.crossOrigin = 'anonymous'
  copy.src = src
  return copy.decode().then(
    () => copy,
    () => null,
  )
}

const isDrawnInCells = (table: Element): boolean =>
  table.getElementsByTagName('td').length >= MIN_CELLS &&
  !table.textContent.trim() &&
  !table.querySelector('img')

function isCode(picture: HTMLImageElement): boolean {
  const context = new OffscreenCanvas(SAMPLE, SAMPLE).getContext('2d', { willReadFrequently: true })!
  context.fillStyle = '#fff'
  context.fillRect(0, 0, SAMPLE, SAMPLE)
  context.imageSmoothingEnabled = false
  context.drawImage(picture, 0, 0, SAMPLE, SAMPLE)
  const { data } = context.getImageData(0, 0, SAMPLE, SAMPLE)
  const isDark: boolean[] = []
  let black = 0
  let white = 0
  for (let at = 0; at < data.length; at += 4) {
    const colors = data.subarray(at, at + 3)
    isDark.push(Math.max(...colors) < 128)
    if (Math.max(...colors) < BLACK) black++
    else if (Math.min(...colors) > WHITE) white++
  }
  const all = SAMPLE * SAMPLE
  if (Math.min(black, white) <= LEAST_OF_EACH * all || black + white <= (1 - MAX_GRAY) * all) return false
  return edgesIn(isDark, 1) + edgesIn(isDark, SAMPLE) > MAX_EDGES
}

/** On an average line; the next sample on it is `step` further on. */
const edgesIn = (isDark: readonly boolean[], step: number) =>
  isDark.filter((dark, at) => at >= step && dark !== isDark[at - step]).length / SAMPLE
