/** Switches for developers: a packaged build knows none of them, whatever their value. */
const DEV_ONLY_ENV = [
  'REMOTE_DEBUGGING_PORT',
  'ZV_DEBUG_SYNC',
  'ZV_DEBUG_MOVE_TIMING',
  'PENDRAVELL_DEVTOOLS',
  'ZV_DEMO_PROFILE',
  'ZV_LOCAL_MAIL_GC_GRACE_MS',
  'ZV_SIGN_IN_SERVER',
]

/**
 * Removed from a packaged build even when the arguments name none of them.
 */
const REMOTE_DEBUGGING_SWITCHES = [
  'remote-debugging-port',
  'remote-debugging-pipe',
  'remote-debugging-address',
  'remote-debugging-io-pipes',
]

/**
 * Takes `--`, `-` or `/` as prefix and captures the name without its value:
 * `/Remote-Debugging-New` gives `Remote-Debugging-New`, lowercased later.
 */
const REMOTE_DEBUGGING_ARG = /^(?:--|-|\/)(remote-debugging-[a-z0-9-]+)(?:=|$)/i

interface DebugSurfacePlan {
  envToDelete: string[]
  switchesToRemove: string[]
  switchesToAppend: [name: string, value: string][]
  warnings: string[]
}

export function isDevOnlyEnv(name: string): boolean {
  return DEV_ONLY_ENV.includes(name)
}

/**
 * Only plans; the caller has to apply the result to the environment and the command line.
 */
export function planDebugSurface(
  isPackaged: boolean,
  env: NodeJS.ProcessEnv,
  argv: readonly string[],
): DebugSurfacePlan {
  return isPackaged ? closedSurface(env, argv) : surfaceForDevelopment(env.REMOTE_DEBUGGING_PORT)
}

function closedSurface(env: NodeJS.ProcessEnv, argv: readonly string[]): DebugSurfacePlan {
  // Tests for undefined, so a variable set to '0' or to nothing is deleted as well.
  const envToDelete = DEV_ONLY_ENV.filter(name => env[name] !== undefined)
  // Arguments after a bare `--` are not switches and are left out.
  const end = argv.indexOf('--')
  const asked = (end < 0 ? argv : argv.slice(0, end)).flatMap(
    argument => REMOTE_DEBUGGING_ARG.exec(argument)?.[1]?.toLowerCase() ?? [],
  )
  // Names only what was really set or passed, so an ordinary start gives no warning.
  const ignored = [...envToDelete, ...new Set(asked.map(name => `--${name}`))]
  return {
    envToDelete,
    switchesToRemove: [...new Set([...REMOTE_DEBUGGING_SWITCHES, ...asked])],
    switchesToAppend: [],
    warnings: ignored.length > 0 ? [`Ignoring ${ignored.join(', ')} in a packaged build`] : [],
  }
}

function surfaceForDevelopment(wanted: string | undefined): DebugSurfacePlan {
  const plan: DebugSurfacePlan = { envToDelete: [], switchesToRemove: [], switchesToAppend: [], warnings: [] }
  if (!wanted) return plan
  const text = wanted.trim()
  // Anything but one to five digits becomes 0, which the range check below rejects.
  const port = /^\d{1,5}$/.test(text) ? Number(text) : 0
  if (port >= 1 && port <= 65_535) {
    // Written back from the number, so '09222' becomes '9222'.
    plan.switchesToAppend.push(['remote-debugging-port', String(port)])
  } else {
    plan.warnings.push(
      `REMOTE_DEBUGGING_PORT=${JSON.stringify(wanted)} is not a port between 1 and 65535, remote debugging stays off`,
    )
  }
  return plan
}
