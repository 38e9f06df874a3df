import { Emitter } from './emitter.ts'
import type { Appearance } from './types.ts'

class SystemAppearance extends Emitter<{ changed: [] }> implements Appearance {
  #isDark = false

  isDark(): boolean {
    return this.#isDark
  }

  /** The shell's script in any window tells what the system prefers. */
  note(isDark: boolean): void {
    if (isDark === this.#isDark) return
    this.#isDark = isDark
    this.emit('changed')
  }
}

export const appearance = new SystemAppearance()
