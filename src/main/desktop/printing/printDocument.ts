import { escapeHtml } from '#main/bodies/shared/PlainTextToHtml.ts'
import { getLocale, t } from '#main/i18n/mainI18n.ts'
import type { PrintJob } from './printJob.ts'

// With margin boxes of our own, the browser prints neither its header nor the document's address.
const STYLE = `
@page { margin: 15mm; @top-center { content: "" } @bottom-center { content: counter(page); font: 9pt sans-serif } }
:root { color-scheme: only light; print-color-adjust: exact }
body { margin: 0; font: 12pt/1.4 system-ui, sans-serif; color: #000; background: #fff; overflow-wrap: break-word }
.print-sheet { margin: 24px }
.print-head { margin-bottom: 16px; padding-bottom: 12px; border-bottom: 1px solid #bbb }
.print-subject { margin-bottom: 8px; font-size: 14pt; font-weight: bold }
.print-row { font-size: 11pt }
.print-row > b { display: inline-block; min-width: 64px }
.print-file + .print-file::before { content: ", " }
.print-body :is(img, video, iframe, table) { max-width: 100%; height: auto }
.print-body pre { white-space: pre-wrap }
.print-body blockquote { margin: 8px 0; padding: 8px 12px; border: 1px solid #ddd; background: #f7f7f7 }
@media print { .print-sheet { margin: 0 } }`

/** The body goes in as it came: the policy keeps it from running or fetching anything. */
export function buildPrintDocument(job: PrintJob): string {
  const row = (label: string, html: string) =>
    html && `<div class="print-row"><b>${escapeHtml(label)}</b> ${html}</div>`
  const files = job.attachments.map(name => `<bdi class="print-file">${escapeHtml(name)}</bdi>`).join('')
  return [
    `<!doctype html><html lang="${getLocale()}"><head><meta charset="utf-8">`,
    `<meta http-equiv="Content-Security-Policy" content="${buildPrintCsp(job.imageSources)}">`,
    // Without a title, the window and the print job would be named after the document's address.
    `<title>${escapeHtml(job.subject.trim() || t('notifications.appName'))}</title><style>${STYLE}</style></head>`,
    `<body><div class="print-sheet"><div class="print-head"><div class="print-subject" dir="auto">${escapeHtml(job.subject)}</div>`,
    ...(['from', 'to', 'cc', 'date'] as const).map(field =>
      row(t(`printDocument.${field}`), escapeHtml(job[field])),
    ),
    row(t('printDocument.attachments'), files),
    `</div><div class="print-body">${job.bodyHtml}</div></div></body></html>`,
  ].join('')
}

function buildPrintCsp(imageSources: readonly string[]): string {
  return [
    "default-src 'none'",
    ['img-src data: blob:', ...imageSources].join(' '),
    "style-src 'unsafe-inline'",
    'font-src data:',
    "base-uri 'none'",
    "form-action 'none'",
    'upgrade-insecure-requests',
  ].join('; ')
}
