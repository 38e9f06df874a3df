import { touchId } from './systems/macOS.ts'
import type { Biometrics } from './types.ts'

/** Only macOS lets the shell ask for a fingerprint. */
export const biometrics: Biometrics = {
  canPrompt: () => process.platform === 'darwin' && touchId.canPrompt(),
  prompt: reason => touchId.prompt(reason),
}
