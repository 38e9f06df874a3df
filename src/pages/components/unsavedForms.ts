/** Asks what becomes of a dialog's entries; false when the user stays. */
type Leave = () => Promise<boolean>

/** The open dialogs with entries that are not saved yet. */
export const unsavedForms = new Set<Leave>()

/** Closing the window does not drop what was entered in a dialog unasked. */
export function keepUnsavedForms(): void {
  window.addEventListener('beforeunload', event => {
    const leave = [...unsavedForms].at(-1)
    if (!leave) return
    event.preventDefault()
    // A page cannot close itself from within this event.
    setTimeout(async () => (await leave()) && window.close())
  })
}
