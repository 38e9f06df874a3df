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
  assert.deepEqual(parsePrintMailPayload({ html: '', allowedImageSources })?.imageSources, [
    'https://a.example',
  ])
})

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

test('the print has the headers and the allowed picture; nothing else is fetched, and nothing runs', async () => {
  const asked: string[] = []
  session.setRemoteLoader(async ({ url }) => {
    asked.push(url)
    return {
      type: 'image/svg+xml',
      body: '<svg xmlns="http://www.w3.org/2000/svg" width="90" height="30"><text y="20">Picture</text></svg>',
    }
  })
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

  const { getDocument } = await import('pdfjs-dist/legacy/build/pdf.mjs')
  const page = await (await getDocument({ data: new Uint8Array(pdf) }).promise).getPage(1)
  const text = (await page.getTextContent()).items
    .map(item => ('str' in item ? item.str : ''))
    .join('')
    .replaceAll(' ', '')
  assert.match(text, /<b>Plans<\/b>FromBob<bob@example.org>Attachmentsa.pdf,b.txtHelloPicture/)
  assert.doesNotMatch(text, /Ran|invalid/)
  assert.deepEqual(asked, ['https://a.example/a'])
})
