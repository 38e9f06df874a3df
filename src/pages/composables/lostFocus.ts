let around: HTMLElement | null = null

/**
 * The focus falls out of the page when the element that has it is removed, such as a button that goes with
 * its use. Gives it to what the user moves in around that element; false when that is gone too.
 */
export function returnLostFocus(): boolean {
  // The frame that had it may have it again.
  if (document.activeElement === document.body) around?.focus()
  return document.activeElement !== document.body
}

document.addEventListener('focusin', ({ target }) => {
  around = (target as Element).closest('[tabindex="0"]')
})
