import { type Component, shallowRef } from 'vue'

interface OpenDialog {
  view: Component
  props: object
  close(result?: unknown): void
}

/** For the dialog host, which every window has. */
export const openDialog = shallowRef<OpenDialog | null>(null)

/**
 * Shows a component that is built on `Dialog`, one at a time, and returns what it emits with
 * `close`. A dialog that gives way to another one returns nothing.
 */
export function showDialog<Result = void>(view: Component, props: object = {}): Promise<Result | undefined> {
  openDialog.value?.close()
  return new Promise(resolve => {
    const close = (result?: unknown) => {
      if (openDialog.value?.close === close) openDialog.value = null
      resolve(result as Result | undefined)
    }
    openDialog.value = { view, props, close }
  })
}
