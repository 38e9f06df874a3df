import type { Biometrics } from './types.ts'

/** No system that the shell knows so far lets a program ask for a fingerprint. */
export const biometrics: Biometrics = {
  canPrompt: () => false,
  prompt: () => Promise.reject(new Error('This system has no biometric prompt')),
}
