import type Squire from 'squire-rte'

/** The parts of Squire's handles around a picture that surprise somebody who writes a mail. */
interface Handles {
  _currentImage: HTMLImageElement | null
  _startX: number
  _onPointerDown(event: PointerEvent): void
  _onPointerMove(event: Pick<PointerEvent, 'clientX' | 'clientY' | 'preventDefault'>): void
  _deselectImage(): void
}

export function setPictureHandles(squire: Squire): void {
  const handles = squire._imageResizer as unknown as Handles
  const begin = handles._onPointerDown.bind(handles)
  const pull = handles._onPointerMove.bind(handles)
  handles._onPointerDown = event => {
    squire.modifyDocument(() => squire.saveUndoState())
    begin(event)
  }
  // It takes the picture for a centered one, whose other side moves as well.
  handles._onPointerMove = event =>
    pull({
      clientX: (handles._startX + event.clientX) / 2,
      clientY: event.clientY,
      preventDefault: () => event.preventDefault(),
    })

  // They would keep every key from the text, also Ctrl+Z and Ctrl+C.
  squire.getRoot().ownerDocument.defaultView!.addEventListener(
    'keydown',
    ({ key, ctrlKey, metaKey }) => {
      const picture = handles._currentImage
      if (!picture || !(ctrlKey || metaKey) || key === 'Control' || key === 'Meta') return
      handles._deselectImage()
      const range = picture.ownerDocument.createRange()
      range.selectNode(picture)
      squire.focus().setSelection(range)
    },
    true,
  )
}
