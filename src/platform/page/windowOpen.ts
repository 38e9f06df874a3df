/** Tells the shell's script that the page has called `window.open`. */
export const OPEN_EVENT = 'pendravell-open'
