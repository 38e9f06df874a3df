import { setting } from '#main/foundation/settings.ts'

export const bounceSettings = {
  enabled: setting('bounce.enabled', true),
  /** "strict" trusts only the structure of a report, not its sender and subject. */
  detectionMode: setting<'heuristic' | 'strict'>('bounce.detectionMode', 'heuristic'),
  badgeDisplay: setting<'off' | 'hard' | 'hard-soft'>('bounce.badgeDisplay', 'hard-soft'),
  notifyEnabled: setting('bounce.notifyEnabled', false),
  notifyScope: setting<'hard' | 'hard-soft'>('bounce.notifyScope', 'hard'),
  autoCleanup: setting<'off' | 'mark-read' | 'mark-read-archive'>('bounce.autoCleanup', 'off'),
}
