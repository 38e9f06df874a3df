import { type Component, shallowRef } from 'vue'
import { unsavedForms } from './unsavedForms.ts'

interface OpenDialog {
  view: Component
  props: object
  close(result?: unknown): void
}

/** For the dialog host, which every window has. */
export const openDialog = shallowRef<OpenDialog | null>(null)

/**
 * Shows a component that is built on `Dialog`, one at a time, and returns what it emits with `close`: nothing
 * when it gives way to another one, or does not open because the user stays in a form with unsaved entries.
 */
export async function showDialog<Result = void>(
  view: Component,
  props: object = {},
): Promise<Result | undefined> {
  const leave = openDialog.value && [...unsavedForms].at(-1)
  if (leave && !(await leave())) return undefined
  openDialog.value?.close()
  return new Promise(resolve => {
    const close = (result?: unknown) => {
      if (openDialog.value?.close === close) openDialog.value = null
      resolve(result as Result | undefined)
    }
    openDialog.value = { view, props, close }
  })
}
