import type Squire from 'squire-rte'

/** The parts of Squire's handles around a picture that surprise somebody who writes a mail. */
interface Handles {
  _currentImage: HTMLImageElement | null
  _startX: number
  _onPointerDown(event: PointerEvent): void
  _onPointerMove(event: Pick<PointerEvent, 'clientX' | 'clientY' | 'preventDefault'>): void
  _deselectImage(): void
}

const KEYS_OF_HANDLES = ['ArrowUp', 'ArrowDown', 'Delete', 'Backspace']
const MODIFIERS = ['Control', 'Meta', 'Shift', 'Alt', 'AltGraph', 'CapsLock']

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

  // They would keep every other key from the text: a command such as Ctrl+C is for the picture, a letter goes behind it.
  squire.getRoot().ownerDocument.defaultView!.addEventListener(
    'keydown',
    ({ key, ctrlKey, metaKey }) => {
      const picture = handles._currentImage
      const isCommand = ctrlKey || metaKey
      if (!picture || MODIFIERS.includes(key) || (!isCommand && KEYS_OF_HANDLES.includes(key))) return
      handles._deselectImage()
      const range = picture.ownerDocument.createRange()
      range.selectNode(picture)
      if (!isCommand) range.collapse(false)
      squire.focus().setSelection(range)
    },
    true,
  )
}
