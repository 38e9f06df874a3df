import type { FileFilter } from '../types.ts'
import type { PageTarget } from './pageTarget.ts'

/** A field for files that wants the user to choose. */
export interface FileField {
  backendNodeId: number
  mode: 'selectSingle' | 'selectMultiple'
}

interface Wish {
  multiple: boolean
  filters: FileFilter[]
}

/** Gives the field what the user chooses. The browser's own dialog takes Enter for a cancel where there is no portal. */
export async function fillFileField(
  target: PageTarget,
  { backendNodeId, mode }: FileField,
  choose: (wish: Wish) => Promise<string[] | null>,
): Promise<void> {
  // A field outside the document would be gone before the user has chosen.
  const { object } = await target.call<{ object: { objectId: string } }>('DOM.resolveNode', { backendNodeId })
  const run = <T>(functionDeclaration: string) =>
    target.call<{ result: { value: T } }>('Runtime.callFunctionOn', {
      ...object,
      functionDeclaration,
      returnByValue: true,
    })
  const { result } = await run<string>('function () { return this.accept }')
  const endings = result.value.split(',').filter(ending => ending.startsWith('.'))
  const filter = { name: endings.join(' '), extensions: endings.map(ending => ending.slice(1)) }
  const files = await choose({
    multiple: mode === 'selectMultiple',
    filters: endings.length > 0 ? [filter, { name: '*', extensions: ['*'] }] : [],
  })
  if (files) await target.call('DOM.setFileInputFiles', { ...object, files })
  else await run(`function () { this.dispatchEvent(new Event('cancel')) }`)
  target.tell('Runtime.releaseObject', object)
}
