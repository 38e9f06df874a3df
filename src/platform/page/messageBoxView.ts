/*
 * Shows a modal dialog with a message, an optional detail and the caller's buttons, and resolves
 * to the index of the chosen button. Clicks and the dialog's cancel event both end in `finish`,
 * which takes the dialog away before it answers. `styleOf` decides which button stands out, and
 * that also decides where it is placed.
 */
import { createLayer, element } from './elements.ts'
import type { MessageBox } from './reports.ts'

const CSS = `
  dialog {
    width: 420px; max-width: calc(100% - 32px); max-height: calc(100% - 32px); overflow: auto; outline: none;
    margin: auto; top: -8%; border: 0; padding: 24px; border-radius: 12px;
    background: var(--sheet); color: var(--ink); font: 400 14px/20px system-ui, sans-serif;
    box-shadow: var(--shadow-dialog, 0 0 0 1px light-dark(rgb(22 24 29 / .06), #454545), 0 24px 64px rgb(0 0 0 / .3));
    animation: rise 180ms;
  }
  dialog::backdrop { background: var(--scrim, light-dark(rgb(22 24 29 / .32), rgb(0 0 0 / .55))); }
  @keyframes rise { from { opacity: 0; transform: translateY(8px) } }
  @media (prefers-reduced-motion: reduce) { dialog { animation: none } }
  h1 { margin: 0; font: 600 17px/24px system-ui, sans-serif; overflow-wrap: anywhere; }
  p { margin: 8px 0 0; color: var(--ink-2); white-space: pre-line; overflow-wrap: anywhere; }
  footer { display: flex; flex-wrap: wrap; justify-content: flex-end; gap: 8px; margin-top: 24px; }
  button {
    height: 32px; padding: 0 12px; border: 0; border-radius: 6px; font-weight: 500; background: var(--sheet);
    box-shadow: 0 0 0 1px var(--rule);
  }
  button:hover { background: var(--fill, light-dark(rgb(22 24 29 / .055), rgb(255 255 255 / .07))); }
  button.primary { background: var(--accent-solid, #4f46e5); color: #fff; box-shadow: none; }
  button.danger { background: var(--danger-solid, #b3261e); color: #fff; box-shadow: none; }
  button:focus-visible { outline: 2px solid var(--ring); outline-offset: 2px; }
`

/** Asks a question over the page, which takes no input until it is answered. */
export function showMessageBox(box: MessageBox): Promise<number> {
  const { root, remove } = createLayer(CSS)
  const answer = Promise.withResolvers<number>()
  const dialog = element('dialog', {
    role: 'alertdialog',
    'aria-labelledby': 'message',
    'aria-describedby': 'detail',
  })
  const finish = (response: number) => {
    dialog.close()
    remove()
    answer.resolve(response)
  }

  const buttons = box.buttons.map((label, id) => {
    const button = element('button', { type: 'button', class: styleOf(box, id) }, label)
    // `id` is the place in the caller's list and stays right however the buttons are arranged.
    button.addEventListener('click', () => finish(id))
    return button
  })
  dialog.append(element('h1', { id: 'message' }, box.message))
  if (box.detail) dialog.append(element('p', { id: 'detail' }, box.detail))
  // The way forward stands at the right, whatever place it has in the caller's list.
  const isForward = (button: HTMLElement) => button.className !== ''
  // Sorting is stable and works on a copy. With 'Save' as default and 'Cancel' to cancel, the
  // order ['Save', 'Cancel'] is shown as Cancel, Save, while `buttons` keeps the caller's order
  // for the focus below.
  dialog.append(
    element('footer', {}, ...buttons.toSorted((a, b) => Number(isForward(a)) - Number(isForward(b)))),
  )
  dialog.addEventListener('cancel', event => {
    // Keeps the browser from closing the dialog itself, so Escape takes the same way out as a
    // button.
    event.preventDefault()
    finish(box.cancelId)
  })
  // The page's shortcuts must not act behind the question.
  dialog.addEventListener('keydown', event => event.stopPropagation())
  // `showModal` throws for a dialog that isn't in the document yet.
  root.append(dialog)
  dialog.showModal()
  buttons[box.defaultId]?.focus()
  return answer.promise
}

/** A warning whose safe answer is the default shows the other one as what it is. */
function styleOf({ type, buttons, defaultId, cancelId }: MessageBox, id: number): string {
  // A default that also cancels isn't emphasized, unless it is the only button.
  if (id === defaultId && (id !== cancelId || buttons.length === 1)) return 'primary'
  // For a warning with ['Delete', 'Cancel'], where 1 is both default and cancel, Delete becomes
  // 'danger' and Cancel stays plain. With three buttons none is marked this way, as it wouldn't be
  // clear which one is meant.
  if (type === 'warning' && defaultId === cancelId && buttons.length === 2 && id !== cancelId) return 'danger'
  return ''
}
