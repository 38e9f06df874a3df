/*
 * Builds the HTML document that the print window loads for both paper and PDF: policy, styles, a
 * head with the mail's headers, then the mail's body. Header texts are escaped, but the body goes
 * in unchanged, so the styles must keep it from altering the head. MARGIN_BOXES names all 16
 * boxes, 10 along top and bottom and 6 at the sides, and STYLE empties each one. The rule for the
 * page number at the bottom centre must stay after that list, since the later of two equal rules
 * wins.
 */
import { CLIP_ABOVE } from '#main/bodies/shared/heldMail.ts'
import { getLocale, t } from '#main/i18n/mainI18n.ts'
import { escapeHtml } from '#main/mime/shared/PlainTextToHtml.ts'
import type { PrintJob } from './printJob.ts'

/** A page can have text in each of them. */
const MARGIN_BOXES = [
  ...['top', 'bottom'].flatMap(edge =>
    ['left-corner', 'left', 'center', 'right', 'right-corner'].map(place => `${edge}-${place}`),
  ),
  ...['left', 'right'].flatMap(edge => ['top', 'middle', 'bottom'].map(place => `${edge}-${place}`)),
]

// With margin boxes of our own, the browser prints neither its header nor the document's address.
const STYLE = `
/* Nothing that the mail's own styles say is above what is important in the first layer. It has no name, by which they could add to it. */
@layer {
  html, body {
    display: block !important; position: static !important; visibility: visible !important; opacity: 1 !important;
    float: none !important; width: auto !important; height: auto !important; max-width: none !important; max-height: none !important;
    overflow: visible !important; contain: none !important; columns: auto !important; writing-mode: horizontal-tb !important;
    zoom: 1 !important; transform: none !important; translate: none !important; scale: none !important; rotate: none !important;
    filter: none !important; clip-path: none !important; mask: none !important; content-visibility: visible !important; page: auto !important; offset: none !important
  }
  html { color-scheme: only light !important }
  @media print { html, body { margin: 0 !important; padding: 0 !important; border: 0 !important } }
  html::before, html::after, body::before, body::after { content: none !important }
  body > .print-head { all: initial !important; display: block !important; color: #000 !important; background: #fff !important; font: 12pt/1.4 system-ui, sans-serif !important; margin: 0 0 16px !important; padding: 0 0 12px !important; border-bottom: 1px solid #bbb !important; overflow-wrap: break-word !important }
  body > .print-head * { all: revert !important }
  body > .print-head, body > .print-head * { direction: ltr !important; unicode-bidi: isolate !important }
  body > .print-head > .print-subject, body > .print-head .print-file { unicode-bidi: plaintext !important }
  body > .print-head { &, & * { &::before, &::after, &::first-line, &::first-letter { all: revert !important } } }
  body > .print-head > .print-subject { margin: 0 0 8px !important; font-size: 14pt !important; font-weight: bold !important }
  body > .print-head > .print-row { font-size: 11pt !important }
  body > .print-head > .print-row > b { display: inline-block !important; min-width: 64px !important }
  body > .print-head .print-file + .print-file::before { content: ", " !important }
  body > .print-body { all: revert !important }
  body > :not(.print-head) {
    display: revert !important; position: relative !important; inset: auto !important; margin: revert !important;
    transform: translate(0) !important; translate: none !important; scale: none !important; rotate: none !important; offset: none !important;
    overflow: visible !important; clip-path: ${CLIP_ABOVE} !important
  }
  body > .print-body { display: flow-root !important }
  /* Office programs name a page for their text, which would begin on a new one. */
  body * { page: auto !important }
  @page { ${MARGIN_BOXES.map(box => `@${box} { content: "" !important }`).join(' ')} @bottom-center { content: counter(page) !important } }
}
@page { margin: 15mm; @bottom-center { font: 9pt sans-serif } }
:root { print-color-adjust: exact; color: #000; background: #fff }
body { margin: 24px; font: 12pt/1.4 system-ui, sans-serif; overflow-wrap: break-word }
/* Light letters on a picture alone could not be read without it. */
:where(body:not([bgcolor])) { color: #000; background: #fff }
.print-body :is(img, video, iframe, table) { max-width: 100%; height: auto }
.print-body pre { white-space: pre-wrap }
:where(.print-body :is(p, div, li, blockquote):not([dir]:not([data-turned]), [dir]:not([data-turned]) *, [style*=direction], [style*=direction] *)) { unicode-bidi: plaintext }
.print-body blockquote { margin: 8px 0; padding: 8px 12px; border: 1px solid #ddd; background: #f7f7f7 }
@media print { body { margin: 0 } }`

/** The body goes in as it came: the policy keeps it from running or fetching anything. */
export function buildPrintDocument(job: PrintJob): string {
  // The label is escaped here, but html goes in as it is, so callers must escape it first. Empty
  // html gives an empty string, which drops the whole row: a mail without cc prints no such line.
  const row = (label: string, html: string) =>
    html && `<div class="print-row"><b>${escapeHtml(label)}</b> ${html}</div>`
  // The names are joined without a separator, as the style puts ", " before each one that follows
  // another: a.pdf and b.txt print as "a.pdf, b.txt". Each has its own bdi, so a name written from
  // right to left cannot reorder its neighbours.
  const files = job.attachments.map(name => `<bdi class="print-file">${escapeHtml(name)}</bdi>`).join('')
  // The policy has to come before the styles and the body, because a policy in a meta tag governs
  // only what follows it. The head likewise stands complete before the first character of the
  // mail. A stray closing div in the mail can end print-body early; the elements after it then
  // become children of body, which the rule for "body > :not(.print-head)" still covers.
  return [
    `<!doctype html><html lang="${getLocale()}" style=""><head><meta charset="utf-8">`,
    `<meta http-equiv="Content-Security-Policy" content="${buildPrintCsp(job.imageSources)}">`,
    // Without a title, the window and the print job would be named after the document's address.
    `<title>${escapeHtml(job.subject.trim() || t('notifications.appName'))}</title><style>${STYLE}</style></head>`,
    // An html or body tag in the mail gives these only the attributes that they lack.
    `<body style=""><div class="print-head"><div class="print-subject" dir="auto">${escapeHtml(job.subject)}</div>`,
    ...(['from', 'to', 'cc', 'bcc', 'date'] as const).map(field =>
      row(t(`printDocument.${field}`), escapeHtml(job[field] ?? '')),
    ),
    row(t('printDocument.attachments'), files),
    `</div><div class="print-body">${job.bodyHtml}</div></body></html>`,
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
