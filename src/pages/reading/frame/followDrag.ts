/**
 * Where a selection is dragged beyond what is in sight, a browser scrolls only within one process. So the window is told
 * where the pointer is, and calls the returned function for each distance that it has scrolled.
 */
export function followDrag(tell: (y: number | null) => void): (distance: number) => void {
  let pointer: { x: number; y: number } | null = null

  function note(event: MouseEvent): void {
    const isDragged = event.buttons === 1 && !getSelection()!.isCollapsed
    if (isDragged || pointer) tell(isDragged ? event.clientY : null)
    pointer = isDragged ? { x: event.clientX, y: event.clientY } : null
  }
  for (const type of ['mousemove', 'mouseup'] as const) addEventListener(type, note)

  return distance => {
    if (!pointer) return
    pointer.y += distance
    const found = document.caretPositionFromPoint(pointer.x, pointer.y)
    if (found) getSelection()!.extend(found.offsetNode, found.offset)
  }
}
