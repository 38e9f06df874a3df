/*
 * Makes a printable PDF of a recovery key and saves it where the user says. The key is checked,
 * drawn as a QR code, set into an HTML page and printed by a window that is never shown; only then
 * is the user asked for a place. A failure up to that point therefore shows no dialog and leaves
 * no file. A failed QR code and a cancelled dialog become results, while errors in printing or
 * writing go to the caller.
 */
import { hash } from 'node:crypto'
import { join } from 'node:path'
import { isSqlCipherHexKey } from '#main/database/connection.ts'
import { writeOwnerOnlyFile } from '#main/foundation/ownerOnlyFile.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { staticWindowWebPreferences } from '#main/runtime/secureWebPreferences.ts'
import { app } from '#platform/app.ts'
import { dialogs } from '#platform/dialogs.ts'
import type { RequestEvent } from '#platform/types.ts'
import { windows } from '#platform/windows.ts'
import type { RecoveryPdfResult } from '../channels.ts'

/** Asks where to, and writes a page that carries the key as text and as a QR code. */
export async function saveRecoveryPdf(event: RequestEvent, key: string): Promise<RecoveryPdfResult> {
  // The key is later put into the page's HTML as it stands, so whatever is not a key has to stop
  // here.
  if (!isSqlCipherHexKey(key)) return { success: false, error: 'Invalid recovery key' }
  let qrCode: string
  try {
    qrCode = await drawQrCode(key)
  } catch (error) {
    console.error('[Security] QR code generation error:', error)
    return { success: false, error: 'QR code generation failed. Recovery PDF was not saved.' }
  }
  const pdf = await printPage(buildRecoveryPage(key, qrCode))

  const { window } = event.page
  // The dialog comes after the printing, and the window may have been minimized meanwhile. A page
  // without a window skips both steps.
  if (window?.isMinimized()) window.restore()
  window?.focus()
  // Who has had several keys needs each of them for the backups of its time.
  const name = `Pendravell-Recovery-Key-${hash('sha256', key.toLowerCase()).slice(0, 4)}.pdf`
  const filePath = await dialogs.showSave({
    title: t('modals.recoveryKey.saveTitle'),
    defaultPath: join(app.getPath('downloads'), name),
    filters: [{ name: 'PDF', extensions: ['pdf'] }],
  })
  // No path means that the user closed the dialog. The PDF was only in memory and is dropped.
  if (!filePath) return { success: false, cancelled: true }
  await writeOwnerOnlyFile(filePath, pdf)
  return { success: true, filePath }
}

async function drawQrCode(key: string): Promise<string> {
  // Loaded when a code is first drawn, not at the start of the app.
  const { default: QRCode } = await import('qrcode')
  // SVG comes back as text that goes straight into the HTML. An image to be loaded would be
  // blocked by the page's own content policy.
  return QRCode.toString(key, {
    type: 'svg',
    width: 200,
    margin: 2,
    color: { dark: '#000000', light: '#ffffff' },
  })
}

/** The page never touches the disk. */
async function printPage(html: string): Promise<Buffer> {
  const window = windows.create({
    width: 800,
    height: 1200,
    page: staticWindowWebPreferences({ javascript: false, offscreen: true }),
  })
  // Loading must be over before printing. The window is destroyed on failure as well, or it would
  // stay behind unseen with the key in it.
  try {
    await window.loadHTML(html)
    return await window.page.printToPDF()
  } finally {
    window.destroy()
  }
}

/** In English whatever the app's language: it may be read years later, by somebody else. */
function buildRecoveryPage(key: string, qrCode: string): string {
  // Taken once, so that date and time in the footer belong to the same moment.
  const now = new Date()
  // The policy in the head allows inline styles and nothing else, so styles and QR code must be
  // part of this text. The key appears twice: bare with its 64 characters, and with `0x` in front
  // for programs that ask for a raw key.
  return `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline'">
<title>Pendravell Recovery Key</title>
<style>
  @page { size: A4; margin: 0 }
  body { margin: 0; padding: 18mm 20mm; font: 11pt/1.5 system-ui, sans-serif; color: #16181d }
  h1 { margin: 0; font-size: 22pt; line-height: 1.25; letter-spacing: -0.012em }
  h2 { margin: 0 0 1mm; font-size: 12pt }
  p { margin: 0 }
  code { font-family: ui-monospace, monospace; overflow-wrap: anywhere }
  .subtitle, figcaption, footer, .label { color: #5c6370 }
  .warning { margin: 8mm 0; padding: 5mm 6mm; border-radius: 3mm; background: #fdf6ea; color: #8a4b00 }
  .key { display: block; margin-top: 2mm; padding: 5mm 6mm; border-radius: 3mm; background: #f3f4f6; font-size: 11pt; word-break: break-all }
  figure { margin: 8mm 0; text-align: center }
  ul { margin: 2mm 0 0; padding-left: 6mm }
  footer { margin-top: 10mm; font-size: 9pt }
</style>
</head>
<body>
<h1>Pendravell Recovery Key</h1>
<p class="subtitle">Database Encryption Key</p>
<section class="warning">
<h2>Important - Keep this safe!</h2>
<p>This key is required to access your encrypted email data. Store this document in a secure location and never share the key with others.</p>
</section>
<p class="label">Recovery Key (64 characters)</p>
<code class="key">${key}</code>
<figure>
${qrCode}
<figcaption>QR Code for scanning</figcaption>
</figure>
<b>Encryption:</b>
<ul>
<li>"SQLCipher 4" as encryption format</li>
<li>Enter the key in the format <code>0x${key}</code> as "Raw Key"</li>
<li>KDF Iterations: 256000,</li>
<li>Page Size: 4096</li>
</ul>
<footer>Created on ${now.toLocaleDateString('en-US')} at ${now.toLocaleTimeString('en-US')}<br>Pendravell</footer>
</body>
</html>`
}
