import { app } from '#platform/app.ts'
import { planDebugSurface } from './DebugSurfacePolicy.ts'

/** Must run before the browser starts and before anything reads a switch for developers. */
export function closeDebugSurface(): void {
  const plan = planDebugSurface(app.isPackaged, process.env, process.argv)
  for (const name of plan.envToDelete) delete process.env[name]
  for (const name of plan.switchesToRemove) app.commandLine.remove(name)
  for (const [name, value] of plan.switchesToAppend) app.commandLine.append(name, value)
  for (const warning of plan.warnings) console.warn('[DebugSurfaceGuard]', warning)
}
