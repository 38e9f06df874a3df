/*
 * Pins down how mail text is converted: plain text to HTML, flowed lines, HTML to a text
 * alternative, and previews in one line. Tables of input and exact output drive three of the
 * tests, so one blank more or less fails them. The last test limits the processor time that long,
 * repetitive input may take.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { parseBounceMessage } from '#main/intake/kinds/BounceParser.ts'
import { findCidImageRefs } from '../shared/cidImages.ts'
import { plainTextToHtml, unflowText } from '../shared/PlainTextToHtml.ts'
import { htmlToSendPlainText } from './htmlToSendText.ts'
import { mailPreview } from './MailPreviewText.ts'
import { previewFromSource } from './sourcePreview.ts'

const link = (href: string, text = href) =>
  `<a href="${href}" target="_blank" rel="noreferrer noopener">${text}</a>`

test('plain text becomes escaped HTML with quotes and links', () => {
  // `>> b` is two quotes deep, but `> > c` only one, with `> c` left as its text. One blank before
  // `>` still makes a quote, two do not. A double quote ends a link, so what follows cannot become
  // an attribute.
  const cases = {
    'a\n\n\n\n<b>': 'a<br><br>&lt;b&gt;<br>',
    'a:\n\n    b\n  >\n >c': 'a:<br><br>    b<br>  &gt;<br><blockquote>c<br></blockquote>',
    'a\n>> b\n> > c\nd': 'a<br><blockquote><blockquote>b<br></blockquote>&gt; c<br></blockquote>d<br>',
    '(https://x.test/a_(b)).': `(${link('https://x.test/a_(b)')}).<br>`,
    'www.x.test?a&b, www. no': `${link('http://www.x.test?a&amp;b', 'www.x.test?a&amp;b')}, www. no<br>`,
    'https://x.test/Köln, https://x.test/Москва.': `${link('https://x.test/Köln')}, ${link('https://x.test/Москва')}.<br>`,
    'https://x.test/をご覧': `${link('https://x.test/')}をご覧<br>`,
    'http://x.test/"onclick="y': `${link('http://x.test/')}"onclick="y<br>`,
    'a@x.de_b@y.de': '<a href="mailto:a@x.de">a@x.de</a><a href="mailto:_b@y.de">_b@y.de</a><br>',
  }
  for (const [text, html] of Object.entries(cases)) assert.equal(plainTextToHtml(text), html)
})

test('soft line breaks are joined within one quote depth, never into a signature', () => {
  // The blank that ends `a ` joins `b` to it, but `b ` stays apart from `> c ` because the depth
  // changes. ` From e ` loses its stuffed blank in front, and is not joined with `-- `, which
  // opens the signature.
  assert.equal(unflowText('a \nb \n> c \n> d\n From e \n-- \nf'), 'a b \n> c d\nFrom e \n-- \nf')
  for (const blanks of ['', ' ', '  ']) assert.equal(unflowText(`${blanks}> a`), '> a')
  assert.equal(unflowText('   > no quote'), '  > no quote')
})

test('the text alternative keeps links, lists and quoted history', () => {
  const cases = {
    '<style>p{}</style><!-- <b>x</b> --><img src="a">': '',
    '<img alt=" A  logo"><ul><li>a</li><li>b</li></ul>': '[A logo]\n- a\n- b',
    '<ul><li>a<ol><li>b<ul><li>c</li></ul></li></ol>more</li><ul><li>d</li></ul><li>e</li></ul>f':
      '- a\n  1. b\n    - c\nmore\n  - d\n- e\nf',
    '<table><tr><td> <p><b>a</b></p> </td><td><p>b</p></td></tr><tr><td><p>c</p><p>d</p></td></tr></table>':
      'a b\nc\n\nd',
    '<ul><li dir="ltr"><p>a</p></li><li><p>b</p></li></ul>': '- a\n- b',
    '<ol start="9"><li>a</li><li><div>b</div></li></ol>': '9. a\n10. b',
    '<a href="https://x.test">Docs</a> <a href="mailto:a@x.test">a@x.test</a>':
      'Docs (https://x.test) a@x.test',
    'Yes<blockquote><p>one</p><p>two</p><blockquote>old</blockquote></blockquote>end':
      'Yes\n> one\n>\n> two\n>\n>> old\n\nend',
    '<blockquote>one</blockquote><div>No</div><blockquote>two</blockquote><div>Yes</div>':
      '> one\n\nNo\n\n> two\n\nYes',
    '&amp;lt; &#8364;&nbsp;caf&eacute;': '&lt; € café',
    '<blockquote>never closed': 'never closed',
    '<p>&nbsp;</p><div>if (x)</div><div>&nbsp; &nbsp; go&nbsp;</div><div>&nbsp;</div><div><br></div><div>&nbsp;</div>end':
      'if (x)\n    go\n\nend',
    '<p>a  b</p><blockquote><div style="white-space: pre-wrap">  @@<br>-\ta  b<br> <br><div>+<i>  a</i></div></div></blockquote>a  b':
      'a b\n\n>   @@\n> -\ta  b\n>\n> +  a\n\na b',
    '<pre>  x\n\ty</pre>': '  x\n\ty',
    'Hi Wil<b>liam</b>,<div>one<ul><li><p>two</p></li></ul><div><div><i>three</i>.</div></div>four<pre>five</pre>six</div>':
      'Hi William,\none\n- two\n\nthree.\n\nfour\nfive\nsix',
  }
  // `&amp;lt;` must come out as `&lt;`: entities are decoded once, not again in the result. A list
  // with `start="9"` counts on to 10, and a blockquote that is never closed gets no `>` marks.
  for (const [html, text] of Object.entries(cases)) assert.equal(htmlToSendPlainText(html), text)
})

test('a preview is the visible text in one line', () => {
  const cases: [html: string, text: string, preview: string][] = [
    ['<head><title>t</title></head><p>Hello</p><P>Wor<!-- -->ld<br>&amp; you</P>', '', 'Hello World & you'],
    ['<img src="a">', '> > quoted [cid:a] <https://x.test> www.x.test end', 'quoted end'],
    ['<head><title>t</title><body>Hello', '', 'Hello'],
    ['__ZV_METADATA__', '', ''],
    ['<![if !lists]>•<![endif]> a<!-- never ends <p>b</p>', '', '• a'],
    [
      '<div>On Tuesday,<br>Ann wrote:</div><blockquote type="cite">When?</blockquote>At ten.<blockquote>Where?</blockquote>Here.',
      '',
      'At ten. Where? Here.',
    ],
    ['Ann wrote:<br><blockquote>When?</blockquote>--&nbsp;<br>Bob', '', 'Ann wrote: When? -- Bob'],
    ['At ten.<p>Ann wrote:<blockquote>When?</blockquote>Confidential', '', 'At ten. Confidential'],
    ['<blockquote style="margin: 0 40px">Set in</blockquote>and out', '', 'Set in and out'],
    ['\u200c \u200c 👩\u200d💻', '', '👩\u200d💻'],
    [`${'<table>\n          '.repeat(400)}deep`, '', 'deep'],
    [`${'a'.repeat(699)}😀`, '', `${'a'.repeat(699)}…`],
  ]
  // An attributed quote is dropped when the mail has words of its own, but stays when only a
  // signature follows. The last case has 701 UTF-16 units, as the emoji takes two; it goes as a
  // whole, so that no half surrogate pair remains.
  for (const [html, text, preview] of cases) assert.equal(mailPreview({ html, text }), preview)
})

test('a raw message gives a preview even when its HTML is cut off', () => {
  const source = [
    'Content-Type: multipart/mixed; boundary=b',
    '',
    '--b',
    'Content-Disposition: attachment',
    '',
    'a file',
    '--b',
    'Content-Type: multipart/alternative; boundary="b2"',
    '',
    '--b2',
    'Content-Type: text/html; charset=latin1',
    'Content-Transfer-Encoding: quoted-printable',
    '',
    `Gr=FC=DFe${'<i></i>'.repeat(20_000)}`,
    '--b2--',
    '--b--',
  ].join('\r\n')
  // The HTML has over 140,000 characters and `previewFromSource` reads 64 KiB, so no closing
  // boundary is reached. `=FC` and `=DF` are ü and ß in latin1, and the attached text must not
  // appear.
  assert.equal(previewFromSource(source), 'Grüße')
})

test('hostile text takes no longer than its length', () => {
  const units = [
    'a',
    'a@',
    '<',
    '<a href="x">',
    '<img ',
    '<img alt="',
    '<!--',
    '<div>',
    '<style>',
    '[cid:',
    ' ',
    '>',
    'Recipient:',
  ]
  // Openers that are never closed show whether a search runs to the end again from each of them:
  // `<!--` gives 75,000 starts in 300,000 characters.
  for (const unit of units) {
    const text = `${unit.repeat(300_000 / unit.length)}cid:`
    // User time is in microseconds and leaves out waiting: the six calls together have two seconds
    // for each unit.
    const { user: before } = process.cpuUsage()
    plainTextToHtml(text)
    unflowText(text)
    htmlToSendPlainText(text)
    mailPreview({ html: text, text })
    findCidImageRefs(text)
    parseBounceMessage({ from: [{ address: 'mailer-daemon@x' }], html: text, headers: null, attachments: [] })
    assert.ok(process.cpuUsage().user - before < 2_000_000, unit)
  }
})
