import { reportActivity } from '#pages/activity.ts'
import { followDrag } from './followDrag.ts'
import { mailView } from './mailView.ts'
import { readPlace } from './readPlace.ts'
import type { ViewerCalls } from './viewAway.ts'

/** Runs in the frame of `viewAway.ts`: does what the window asks for, and tells what the user does there. */
addEventListener('message', ({ source, ports: [port] }) => {
  if (source !== parent || !port) return
  const tell = (event: string, ...values: unknown[]) => port.postMessage([event, ...values])
  const place = readPlace()
  const calls: ViewerCalls = {
    ...mailView(document, (event, value) => {
      tell(event, value)
      if (event === 'height') tell('moved', place.takeMoved())
    }),
    noteSight: place.note,
    goOnSelecting: followDrag(y => tell('dragged', y)),
  }
  port.onmessage = ({ data: [name, ...args] }: MessageEvent<[keyof ViewerCalls, ...never[]]>) =>
    tell('answer', (calls[name] as (...args: never[]) => unknown)(...args))

  reportActivity(window, () => tell('active'))
  for (const type of ['keydown', 'keyup'] as const)
    addEventListener(type, event => tell('key', type, keyOf(event)), true)
  const tellPlace = ({ screenX, screenY, button, ctrlKey }: MouseEvent) =>
    tell('pointer', { screenX, screenY, button, ctrlKey })
  addEventListener('contextmenu', tellPlace, true)
})

function keyOf(event: KeyboardEvent): KeyboardEventInit {
  const { key, code, keyCode, location, repeat, isComposing, ctrlKey, metaKey, shiftKey, altKey } = event
  const modifiers = {
    ctrlKey,
    metaKey,
    shiftKey,
    altKey,
    modifierAltGraph: event.getModifierState('AltGraph'),
  }
  return { key, code, keyCode, location, repeat, isComposing, ...modifiers }
}
