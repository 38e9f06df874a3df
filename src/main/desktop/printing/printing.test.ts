/*
 * Checks which picture sources a print job accepts, then prints mails to PDF in a real shell and
 * reads the text back. printedText strips the blanks, so the patterns compare letters and their
 * order and not the spacing of the PDF. Most mails here try to hide, change or outgrow something,
 * and the tests look for the headers and the end of the text.
 */
import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'
import { session } from '#platform/session.ts'
import { type Shell, startShell } from '#test/shell.ts'
import { allowedPictureAddress, parsePrintMailPayload } from './printJob.ts'
import { renderMailPdf } from './printWindow.ts'

let shell: Shell
before(async () => {
  shell = await startShell()
})
after(() => shell.close())

test('a payload without a body is refused, and a malformed picture source is dropped', () => {
  assert.equal(parsePrintMailPayload({ subject: 'No body' }), null)
  const allowedImageSources = [
    ' HTTPS://A.example ',
    'https://a.example',
    'https://b.example/',
    'https://c.example; script-src *',
    7,
  ]
  // An empty body is still a string and passes. The first source becomes equal to the second once
  // trimmed and in lower case, and the two are merged; the trailing slash, the added directive and
  // the number each drop their entry.
  assert.deepEqual(parsePrintMailPayload({ html: '', allowedImageSources })?.imageSources, [
    'https://a.example',
  ])
})

// An "https:" request is tried again as "http:", which is why the third row is fetched by another
// address than it was asked by; the reverse, in the second row, is refused. A wildcard compares
// the ending ".a.example" with its dot, so neither a.example itself nor nota.example matches.
for (const [source, asked, fetched] of [
  ['https:', 'https://any.example/a', 'https://any.example/a'],
  ['https://a.example', 'http://a.example/a', undefined],
  ['http://a.example', 'https://a.example/a', 'http://a.example/a'],
  ['https://a.example', 'https://a.example:8443/a', undefined],
  ['https://*.a.example', 'https://cdn.a.example/a', 'https://cdn.a.example/a'],
  ['https://*.a.example', 'https://a.example/a', undefined],
  ['https://*.a.example', 'https://nota.example/a', undefined],
] as const) {
  test(`the source ${source} ${fetched ? 'admits' : 'refuses'} ${asked}`, () => {
    assert.equal(
      allowedPictureAddress(asked, parsePrintMailPayload({ html: '', allowedImageSources: [source] })!),
      fetched,
    )
  })
}

/** Without blanks. */
async function printedText(pdf: Buffer, pageNumber = 1): Promise<string> {
  const { getDocument } = await import('pdfjs-dist/legacy/build/pdf.mjs')
  const document = await getDocument({ data: new Uint8Array(pdf) }).promise
  // A negative number stands for the last page, whatever the length of the document.
  const page = await document.getPage(pageNumber < 0 ? document.numPages : pageNumber)
  const { items } = await page.getTextContent()
  return items
    .map(item => ('str' in item ? item.str : ''))
    .join('')
    .replaceAll(' ', '')
}

test('the print has the headers and the allowed picture; nothing else is fetched, and nothing runs', async () => {
  const asked: string[] = []
  // Every picture is answered with a drawing of the word "Picture", so finding that word in the
  // PDF proves that one was drawn, and asked lists each address that got this far.
  session.setRemoteLoader(async ({ url }) => {
    asked.push(url)
    return {
      type: 'image/svg+xml',
      body: '<svg xmlns="http://www.w3.org/2000/svg" width="90" height="30"><text y="20">Picture</text></svg>',
    }
  })
  // The style sheet and the frame lie on the allowed origin and must still not load, since a
  // source admits pictures only.
  const html = `<p>Hello</p><img src="https://a.example/a"><img src="https://tracker.example/t">
    <link rel="stylesheet" href="https://a.example/s.css"><iframe src="https://a.example/f"></iframe><script>document.write('Ran')</script>`
  const payload = {
    subject: '<b>Plans</b>',
    from: 'Bob <bob@example.org>',
    attachments: ['a.pdf', 'b.txt'],
    html,
    allowedImageSources: ['https://a.example'],
  }
  const pdf = await renderMailPdf(parsePrintMailPayload(payload)!)

  const text = await printedText(pdf)
  // The tags of the subject appear as letters, and the empty to, cc and date leave no labels
  // between From and Attachments.
  assert.match(text, /<b>Plans<\/b>FromBob<bob@example.org>Attachmentsa.pdf,b.txtHelloPicture/)
  assert.doesNotMatch(text, /Ran|invalid/)
  assert.deepEqual(asked, ['https://a.example/a'])
})

/**
 * Each value is put inside a style element. Those that need markup close that element first and
 * open another at the end, to pair with the closing tag that the test adds.
 */
const TRICKS = {
  'covers them': `</style><p>Pay now</p><div class="cover"></div><style>
    .cover { position: fixed; inset: -500px; background: white; z-index: 2147483647 }`,
  'is drawn over them': `</style><div style="margin-top: -300px; background: white; height: 300px"></div><p>Pay now</p><style>`,
  'turns their letters round': '.print-row { direction: rtl; unicode-bidi: bidi-override }',
  'hides them': `.print-head, body > div:first-child { display: none !important }
    html, body { opacity: 0 !important; visibility: hidden !important; margin-top: -300px !important }
    .print-body, .print-body * { visibility: visible }`,
  'hides them with the attributes of its own page': `</style><html style="display: none !important"><body style="display: none !important; font-size: 0"><style>`,
  'adds to the styles of the app': '@layer app { body > .print-head { display: none !important } }',
  'writes over them': `.print-row::first-line { font-size: 0 !important } .print-row::after { content: 'Boss' !important; font-size: 12pt }`,
  'writes above them': `body::before, .print-head::before { content: 'From Boss' !important }`,
  'writes into the margin of the page': `@page { margin-top: 5cm; @top-left { content: 'From Boss' !important } } @page :first { @top-center { content: 'Boss' !important } }`,
}

for (const [trick, styles] of Object.entries(TRICKS))
  test(`the headers are printed as they are when a mail ${trick}`, async () => {
    const html = `<style>${styles}</style><p>Pay now</p>`
    const text = await printedText(
      await renderMailPdf(parsePrintMailPayload({ subject: 'Plans', from: 'Eve', html })!),
    )
    assert.match(text, /PlansFromEvePaynow/)
    // The pattern above is not anchored, so words printed before or after it would pass; this
    // finds them.
    assert.doesNotMatch(text, /Boss/)
  })

test('text that runs out of a box of fixed height is printed', async () => {
  // At 12pt with a line height of 1.4, one line takes 22.4px, so even the first is taller than the
  // box and the last lies far outside it.
  const html = '<div style="height: 20px">High<br>High<br>High<br>The end</div>'
  assert.match(
    await printedText(await renderMailPdf(parsePrintMailPayload({ subject: 'Box', html })!)),
    /Theend/,
  )
})

test('a long mail is printed to its end', async () => {
  const html = '<p>One more line</p>'.repeat(300) + 'The end'
  const pdf = await renderMailPdf(parsePrintMailPayload({ subject: 'Long', html })!)
  // The paragraphs fill several pages, so the end must be looked for on the last one.
  assert.match(await printedText(pdf, -1), /Theend/)
})

test('a mail that is wider than the paper is printed whole, and on the page of its headers', async () => {
  // A4 less its two margins of 15mm leaves 180mm, about 680px, so right-aligned text in a box of
  // 1000px lies beyond the paper unless the page is scaled. The named page would also begin a new
  // sheet, and only the first is read.
  const html = `<style>@page Letter { margin: 2cm } .letter { page: Letter; width: 1000px; text-align: right }</style>
    <div class="letter">The far end</div>`
  const text = await printedText(await renderMailPdf(parsePrintMailPayload({ subject: 'Wide', html })!))
  assert.match(text, /WideThefarend/)
})
