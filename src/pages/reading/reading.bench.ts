/*
 * Measures how long a key press takes to bring a mail onto the screen, in a running app filled
 * with generated mails. Helpers are first placed in the app's page; each round then evaluates the
 * same steps there, in order, and collects their times by name. The medians are reported as
 * ratios, against a bare frame with the same HTML or a short conversation, so that the speed of
 * the machine largely cancels out.
 */
import { setTimeout as delay } from 'node:timers/promises'
import { ALICE, startAppWithMail } from '#test/appWithMail.ts'
import { median, reportRatio } from '#test/bench.ts'
import { testMail } from '#test/syncedAccount.ts'

/**
 * These are the rounds that count; one more runs before them and is dropped.
 */
const ROUNDS = 11
/** Between two keys, so that the work after one mail is not counted for the next. */
const PAUSE_MS = 700
/** The earlier messages of a long conversation are loaded once its end is painted. */
const LONG_PAUSE_MS = 3_000
const HTML = { 'Content-Type': 'text/html; charset=utf-8' }

/**
 * Stops after the piece that reaches the size, so the text can run over by part of a piece. Length
 * equals bytes here because the pieces are plain ASCII.
 */
function repeatedUpTo(bytes: number, piece: (n: number) => string): string {
  let text = ''
  for (let n = 0; text.length < bytes; n++) text += `${piece(n)}\r\n`
  return text
}

const NEWSLETTER = `<p>Newsletter at last</p><table width="600" bgcolor="#f4f4f4">${repeatedUpTo(
  100_000,
  n => `<tr><td style="padding: 12px 24px; font: 15px/22px Arial, sans-serif; color: #333333">
    <h2 style="margin: 0 0 6px; font-size: 18px">Story ${n}</h2>
    <p style="margin: 0">What happened this week, told in as many words as a teaser usually has.</p>
    <a href="https://news.example.org/${n}" style="color: #0055aa">Read on</a></td></tr>`,
)}</table>`

/** As office programs write them: with a color for each piece. */
const LETTER = `<p>Letter at last</p>${repeatedUpTo(
  100_000,
  n =>
    `<p class=MsoNormal style='margin:0cm'><span style='font-size:11.0pt;color:#1F497D'>Line ${n} of what there is to say, with <span style='color:red'>red words</span>.</span></p>`,
)}`

/** Replies of 5 KB, most of it quoted. */
function conversation(subject: string, length: number): string[] {
  const id = (n: number) => `<${subject}${n}@example.org>`
  const quote = repeatedUpTo(
    5_000,
    n => `<p>Line ${n} of what was said before, as every reply repeats it.</p>`,
  )
  // Each mail answers the one before it, which links them into one conversation. Only the last
  // says 'at last', the text awaited below; with a length of 1, the first mail is also the last.
  return Array.from({ length }, (_, n) =>
    testMail({
      subject: n === 0 ? subject : `Re: ${subject}`,
      body: `<p>${subject} ${n === length - 1 ? 'at last' : n}</p><blockquote>${quote}</blockquote>`,
      headers: { ...HTML, 'Message-ID': id(n), 'In-Reply-To': n === 0 ? null : id(n - 1) },
    }),
  )
}

const long = conversation('Long', 200)
const short = conversation('Short', 3)
/**
 * The order of delivery sets the order of the list, and the keys in the steps rely on it: Note on
 * top, then Newsletter, Letter, Short and Long. Popping the last reply of Long and Short leaves
 * 199 and 2 mails for the start, and lets those conversations arrive in turn too.
 */
const latest = [
  long.pop()!,
  short.pop()!,
  testMail({ subject: 'Letter', body: LETTER, headers: HTML }),
  testMail({ subject: 'Newsletter', body: NEWSLETTER, headers: HTML }),
  ...conversation('Note', 1),
]
const { main, imap, shows, close } = await startAppWithMail({
  settings: {
    appSettings: { hasCompletedFirstRun: true, theme: 'dark', mail: { markAsReadDelaySeconds: 0 } },
  },
  mails: [...long, ...short],
})
// The list goes by the time of arrival, which counts in seconds.
for (const mail of latest) await delay(1_100).then(() => imap.deliver(ALICE, mail))
for (const subject of ['Long', 'Short', 'Letter', 'Newsletter', 'Note']) await shows(`${subject} at last`)
// Five rows mean that each conversation has been gathered into one.
await main.until(`document.querySelectorAll('.mail-list [role=option]').length === 5`, 60_000)

// Both timers start after a painted frame, so that earlier work is not counted. A timeout set
// within an animation frame runs after that callback, which leaves room for the paint. The subject
// is compared by its end because replies carry 'Re: '. The bare frame takes the place and size of
// the reading pane, so both lay out the same width, and it is removed after its time is taken.
await main.evaluate(`
  window.nextFrame = () => new Promise(requestAnimationFrame)
  window.painted = () => nextFrame().then(() => new Promise(done => setTimeout(done)))
  window.timeToMail = async (key, subject) => {
    // A frame gets its height with its mail, and a conversation has frames of its own.
    const isThere = () =>
      document.querySelector('.reading-pane .subject')?.textContent.endsWith(subject) &&
      [...document.querySelectorAll('.mail-frame iframe')].some(frame => frame.style.height !== '0px')
    await painted()
    const started = performance.now()
    document.querySelector('.mail-list').dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }))
    do {
      if ((await nextFrame()) - started > 15000) throw new Error(subject + ' does not open')
    } while (!isThere())
    await new Promise(done => setTimeout(done))
    return performance.now() - started
  }
  window.timeToBareFrame = async html => {
    const { left, top, width, height } = document.querySelector('.reading-pane').getBoundingClientRect()
    const frame = Object.assign(document.createElement('iframe'), { sandbox: 'allow-same-origin', srcdoc: html, width, height })
    Object.assign(frame.style, { position: 'fixed', left: left + 'px', top: top + 'px' })
    await painted()
    const started = performance.now()
    await new Promise(loaded => document.body.append(Object.assign(frame, { onload: loaded })))
    await painted()
    const took = performance.now() - started
    frame.remove()
    return took
  }
  null`)

// Of a conversation with unread mails, several open.
await main.evaluate(`channelAPI.invoke('mark-all-as-read-in-all-inboxes')`)
await main.until(`!document.querySelector('.mail-list .unread')`)

/**
 * The order matters, since an arrow key moves on from the row that the step before left selected:
 * Home, then ArrowDown twice, reaches Letter. The bare frames leave the selection alone and run
 * right before the mail they are compared with. JSON.stringify turns the HTML into a string
 * literal for the evaluated code.
 */
const steps = {
  note: `timeToMail('Home', 'Note')`,
  bare: `timeToBareFrame(${JSON.stringify(NEWSLETTER)})`,
  newsletter: `timeToMail('ArrowDown', 'Newsletter')`,
  bareLetter: `timeToBareFrame(${JSON.stringify(LETTER)})`,
  letter: `timeToMail('ArrowDown', 'Letter')`,
  noteAgain: `timeToMail('Home', 'Note')`,
  long: `timeToMail('End', 'Long')`,
  short: `timeToMail('ArrowUp', 'Short')`,
}
const times = new Map(Object.keys(steps).map(name => [name, [] as number[]]))
// The first round loads the pane's code.
for (let round = 0; round <= ROUNDS; round++) {
  // Steps run one at a time, each followed by its pause, because they share one window and one
  // selection.
  for (const [name, step] of Object.entries(steps)) {
    const took = await main.evaluate<number>(step)
    if (round > 0) times.get(name)!.push(took)
    await delay(name === 'long' ? LONG_PAUSE_MS : PAUSE_MS)
  }
}
const timeOf = (name: keyof typeof steps) => median(times.get(name)!)
// It is cleaned and laid out in a process of its own, which costs some 40 ms, and leaves the window free meanwhile.
reportRatio(
  'a key to a painted 100 KB newsletter, against a bare frame',
  timeOf('newsletter'),
  timeOf('bare'),
  3.5,
)
reportRatio(
  'a key to a painted 100 KB letter in the colors of the dark theme, against a bare frame',
  timeOf('letter'),
  timeOf('bareLetter'),
  5,
)
// Both sides open a conversation whose mails have the same size, so the ratio shows what the
// number of mails costs.
reportRatio('opening a conversation of 200 mails, against one of 3', timeOf('long'), timeOf('short'), 2)
await close()
