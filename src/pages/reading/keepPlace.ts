/**
 * For a mail that is drawn anew although the user reads it. Notes how far its article was read, and returns what takes
 * the new one there as soon as its text has come, unless the user scrolls back first.
 */
export function keepPlace(article: HTMLElement): (drawnAnew: HTMLElement) => void {
  const readTo = article.closest('.scroller')!.scrollTop - article.offsetTop
  return drawnAnew => {
    const scroller = drawnAnew.closest('.scroller')!
    let place = scroller.scrollTop
    const observer = new ResizeObserver(() => {
      const wanted = drawnAnew.offsetTop + readTo
      // What becomes shorter for a moment goes back by itself.
      const lowest = scroller.scrollHeight - scroller.clientHeight
      const hasGoneBack = scroller.scrollTop < Math.min(place, lowest) - 1
      if (!hasGoneBack && scroller.scrollTop < wanted) scroller.scrollTop = wanted
      place = scroller.scrollTop
      if (hasGoneBack || place > wanted - 1) observer.disconnect()
    })
    observer.observe(drawnAnew)
  }
}
