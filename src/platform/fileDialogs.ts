import { execFile } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { existsSync, statSync } from 'node:fs'
import { basename, dirname, extname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { hasSessionBus, sessionBus, Typed } from './dbus.ts'
import { scriptedSystem, UTF8_LOCALE } from './systems/system.ts'
import type { Dialogs, FileFilter } from './types.ts'
import { activeX11Window, keepBefore } from './x11/x11Windows.ts'

type OpenOptions = Parameters<Dialogs['showOpen']>[0]
type SaveOptions = Parameters<Dialogs['showSave']>[0]

interface Wish extends OpenOptions {
  save: boolean
  /** The window in front, by its number on the X server: behind it, the user would look for the dialog in vain. */
  parent?: number | null
}

const PORTAL = {
  destination: 'org.freedesktop.portal.Desktop',
  path: '/org/freedesktop/portal/desktop',
  interface: 'org.freedesktop.portal.FileChooser',
}
const FAILED = 2
/** Long enough for the bus to start the portal. */
const PORTAL_ANSWERS_WITHIN_MS = 5_000

/** This desktop has neither of the two. */
export class NoFileDialog extends Error {}

/** The system's own dialog for files or folders to open; null when the user cancels. */
export function showOpenDialog(options: OpenOptions): Promise<string[] | null> {
  return choose({ ...options, save: false })
}

/**
 * The system's own dialog for a place to save to, which asks before a file is replaced. A name that is typed without an
 * ending gets the proposed one: dialogs that look for such files would not show it.
 */
export async function showSaveDialog(options: SaveOptions): Promise<string | null> {
  const path = (await choose({ ...options, save: true }))?.[0] ?? null
  const ending = extname(options.defaultPath ?? '')
  if (!path || path.endsWith(ending) || /\.[a-z]\w*$/i.test(path)) return path
  const complete = path + ending
  // The dialog has not asked whether this one may be replaced.
  return existsSync(complete) ? showSaveDialog({ ...options, defaultPath: complete }) : complete
}

async function choose(asked: Wish): Promise<string[] | null> {
  const system = scriptedSystem()
  const wish = { ...asked, parent: await activeX11Window() }
  if (system) {
    const { title = '', multiple = false, filters = [] } = wish
    const kind = wish.save ? 'save' : wish.directory ? 'folder' : 'open'
    const paths = await system.chooseFiles({ kind, title, multiple, filters, ...startingPoint(wish) })
    return paths.length > 0 ? paths : null
  }
  const portal = hasSessionBus() ? await askPortal(wish) : 'missing'
  return portal === 'missing' ? askZenity(wish) : portal
}

async function askPortal(wish: Wish): Promise<string[] | null | 'missing'> {
  const answered = Promise.withResolvers<[code: number, results: { uris?: { value: string[] } }]>()
  const answers = new Map<string, Parameters<typeof answered.resolve>[0]>()
  let request: string | null = null
  const stopListening = await sessionBus
    .onSignal({ interface: 'org.freedesktop.portal.Request', member: 'Response' }, (body, path) => {
      const answer = body as [number, { uris?: { value: string[] } }]
      if (path === request) answered.resolve(answer)
      else answers.set(path, answer)
    })
    .catch(() => null)
  if (!stopListening) return 'missing'
  let stopWatching = () => {}
  try {
    // One that crashes takes its answer along.
    stopWatching = await sessionBus.onServiceLost(PORTAL.destination, () => answered.resolve([FAILED, {}]))
    const handle = await Promise.race([
      sessionBus.call({
        ...PORTAL,
        member: wish.save ? 'SaveFile' : 'OpenFile',
        signature: 'ssa{sv}',
        body: [wish.parent ? `x11:${wish.parent.toString(16)}` : '', wish.title ?? '', portalOptions(wish)],
      }),
      new Promise<never>((_, reject) => {
        setTimeout(reject, PORTAL_ANSWERS_WITHIN_MS, new Error('The portal does not answer')).unref()
      }),
    ]).catch(() => null)
    if (!handle) return 'missing'
    request = handle[0] as string
    const early = answers.get(request)
    if (early) answered.resolve(early)
    const [code, { uris }] = await answered.promise
    if (code >= FAILED) return 'missing'
    return code === 0 && uris ? uris.value.map(uri => fileURLToPath(uri)) : null
  } finally {
    stopListening()
    stopWatching()
  }
}

function portalOptions(wish: Wish): Record<string, Typed> {
  const { folder, name } = startingPoint(wish)
  const { buttonLabel, filters = [] } = wish
  return {
    handle_token: new Typed('s', `pendravell${randomBytes(8).toString('hex')}`),
    modal: new Typed('b', true),
    ...(buttonLabel && { accept_label: new Typed('s', buttonLabel) }),
    ...(folder && { current_folder: new Typed('ay', Buffer.from(`${folder}\0`)) }),
    ...(wish.save && name && { current_name: new Typed('s', name) }),
    ...(!wish.save && { multiple: new Typed('b', wish.multiple === true) }),
    ...(!wish.save && { directory: new Typed('b', wish.directory === true) }),
    ...(filters.length && {
      filters: new Typed(
        'a(sa(us))',
        filters.map(filter => [filter.name, patterns(filter).map(pattern => [0, pattern])]),
      ),
    }),
  }
}

/** GNOME's dialog program, for desktops without a portal. */
async function askZenity(wish: Wish): Promise<string[] | null> {
  const { folder, name } = startingPoint(wish)
  const args = ['--file-selection', '--separator=\n']
  if (wish.title) args.push(`--title=${wish.title}`)
  if (wish.save && name) args.push(`--filename=${join(folder, name)}`)
  else if (folder) args.push(`--filename=${join(folder, '/')}`)
  if (wish.save) args.push('--save', '--confirm-overwrite')
  if (wish.directory) args.push('--directory')
  if (wish.multiple) args.push('--multiple')
  for (const filter of wish.filters ?? [])
    args.push(`--file-filter=${filter.name} | ${patterns(filter).join(' ')}`)
  const env = { ...process.env, ...((await hasAsciiLocale()) && UTF8_LOCALE) }
  return new Promise((resolve, reject) => {
    const { pid } = execFile('zenity', args, { env }, (error, stdout) => {
      if (!error) resolve(stdout.replace(/\n$/, '').split('\n'))
      else if (error.code === 1) resolve(null)
      else if (error.code === 'ENOENT') reject(new NoFileDialog('Neither a portal nor zenity'))
      else reject(new Error(`No dialog for choosing files could be opened: ${error.message}`))
    })
    if (wish.parent && pid)
      keepBefore(wish.parent, pid).catch(error => console.warn('A file dialog may get lost:', error))
  })
}

/** Also true for a language that the system has no data of. Zenity then refuses every other letter in a name. */
function hasAsciiLocale(): Promise<boolean> {
  return new Promise(resolve => {
    execFile('locale', ['charmap'], (_error, stdout) => resolve(stdout.startsWith('ANSI')))
  })
}

function startingPoint({ defaultPath }: Wish): { folder: string; name: string } {
  if (!defaultPath) return { folder: '', name: '' }
  const isFolder = existsSync(defaultPath) && statSync(defaultPath).isDirectory()
  if (isFolder) return { folder: defaultPath, name: '' }
  const folder = dirname(defaultPath)
  return { folder: folder === '.' ? '' : folder, name: basename(defaultPath) }
}

function patterns({ extensions }: FileFilter): string[] {
  if (extensions.includes('*')) return ['*']
  return extensions.flatMap(extension => [`*.${extension}`, `*.${extension.toUpperCase()}`])
}
