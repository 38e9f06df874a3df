/** Which events are heard until the user decides. */
export const SOUND_SWITCH_DEFAULTS = {
  playSoundOnNewMail: true,
  playSoundOnSend: true,
  playSoundOnDelete: false,
}

export type SoundSwitch = keyof typeof SOUND_SWITCH_DEFAULTS

/**
 * Only a stored boolean counts. Null settings, a missing key or the text "false" give the default,
 * so for deletion the answer stays false.
 */
export function soundSwitchOn(settings: unknown, name: SoundSwitch): boolean {
  const stored = (settings as Record<string, unknown> | null | undefined)?.[name]
  return typeof stored === 'boolean' ? stored : SOUND_SWITCH_DEFAULTS[name]
}
