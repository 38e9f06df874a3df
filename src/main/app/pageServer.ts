import fs from 'node:fs/promises'
import path from 'node:path'
import { APP_ORIGIN } from '#main/runtime/rendererUrl.ts'
import { app } from '#platform/app.ts'
import { session } from '#platform/session.ts'
import type { ServedFile } from '#platform/types.ts'

const TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.mjs': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.webp': 'image/webp',
  '.woff2': 'font/woff2',
  '.mp3': 'audio/mpeg',
  '.wasm': 'application/wasm',
  '.bcmap': 'application/octet-stream',
}

/**
 * Frames that show mails take over this policy: their styles and pictures must work,
 * scripts and forms must not.
 */
const POLICY = [
  "default-src 'none'",
  // Speculation rules run nothing; the shell has windows loaded ahead with them.
  "script-src 'self' 'inline-speculation-rules'",
  "style-src 'self' 'unsafe-inline'",
  "img-src 'self' data: blob: https: http:",
  "font-src 'self' data:",
  "media-src 'self' data: blob:",
  "connect-src 'self'",
  "worker-src 'self'",
  "base-uri 'none'",
  "form-action 'none'",
  "frame-ancestors 'none'",
].join('; ')

const HEADERS = {
  'Content-Security-Policy': POLICY,
  'Permissions-Policy':
    'display-capture=(), camera=(), microphone=(), geolocation=(), usb=(), serial=(), hid=()',
  'X-Content-Type-Options': 'nosniff',
  'Referrer-Policy': 'no-referrer',
}

/** Lets the app's windows load their page; must be called before the first one is created. */
export function servePages(): void {
  const folder = path.join(app.appPath, 'dist', 'pages')
  session.serve(APP_ORIGIN, url => readPageFile(folder, url))
}

/** What a page gets for an address of the app's origin; null when there is no such file. */
export async function readPageFile(folder: string, url: URL): Promise<ServedFile | null> {
  try {
    // The address parser has resolved every "..", but not one behind an escaped separator.
    const file = path.join(folder, decodeURIComponent(url.pathname))
    const type = TYPES[path.extname(file)]
    if (!type || !file.startsWith(folder + path.sep)) return null
    return { body: await fs.readFile(file), type, headers: HEADERS }
  } catch {
    return null
  }
}
