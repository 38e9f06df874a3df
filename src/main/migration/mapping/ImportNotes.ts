import type { ImportNote } from '../importResults.ts'

/** English texts, and in step with them the codes by which the wizard translates them. */
export class ImportNotes {
  readonly texts: string[] = []
  readonly notes: ImportNote[] = []

  get length(): number {
    return this.notes.length
  }

  /** Returns nothing, so that a mapper can note why it leaves something out and return in one statement. */
  add(code: string, text: string, params?: ImportNote['params']): undefined {
    this.texts.push(text)
    this.notes.push({ code, ...(params && { params }) })
  }

  addError(message: string, prefix = ''): void {
    this.add('error', prefix + message, { message })
  }
}
