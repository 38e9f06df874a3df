/*
 * Holds the phishing checks to two opposite demands: links and senders of ordinary mail stay
 * quiet, and known tricks are reported. The link lists go straight to checkSingleLink, while
 * sender lines and whole bodies become rows of a test database that analyzeMail reads by their
 * number. Each test that needs rows opens the database first, writes through the shared db handle
 * and closes it at its end, so no rows are meant to pass between tests. Two tests also limit the
 * processor time that hostile input may take.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { db } from '#main/database/sqliteDatabase.ts'
import { openTestDatabase } from '#test/database.ts'
import { type CheckId, phishingChecks } from '../settings.ts'
import { analyzeMail } from './analyzeMail.ts'
import { checkSingleLink } from './linkChecks.ts'

// What ordinary senders really write, and what phishing really does. Each line is an address and, behind a bar, the text
// that shows it.

const HONEST_LINKS = `
  https://outlook.office.com/mail/ | Open in Outlook
  https://outlook.live.com/owa/ | outlook.live.com
  https://outlook.office365.com/owa/
  https://teams.microsoft.com/l/meetup-join/19%3ameeting | Join the meeting now
  https://contoso.sharepoint.com/:x:/s/Team/EaB | Budget.xlsx
  https://contoso-my.sharepoint.com/personal/ann | Notes.md
  https://1drv.ms/w/s!Ab | Letter.docx
  https://aka.ms/LearnAboutSenderIdentification | Learn why this is important
  https://login.microsoftonline.com/common/oauth2
  https://outlook.company.example/owa/ | Webmail
  https://docs.google.com/document/d/1/edit | Minutes.pdf
  https://drive.google.com/file/d/1 | holiday.zip
  https://www.google.ca/maps | google.ca
  https://maps.google.de/?q=Berlin
  https://youtu.be/abc | Watch
  https://accounts.google.com/AccountChooser?Email=me@home.com
  https://calendar.google.com/calendar/event?action=VIEW
  https://www.amazon.ca/gp/r.html | Amazon.ca
  https://www.amazon.de/gp/css/order-history | Bestellung ansehen
  https://smile.amazon.co.uk/ | smile.amazon.co.uk
  https://d1.awstrack.me/L0/https:%2F%2Fwww.paypal.com%2F/1 | paypal.com
  https://urldefense.proofpoint.com/v2/url?u=https-3A__www.blue-2Dshop.com_a&d=Dw | blue-shop.com
  https://eur03.safelinks.protection.outlook.com/?url=https%3A%2F%2Fa.us5.list-manage.com%2Fclick%3Fu%3D1&data=05 | museum.com
  https://protect-eu.mimecast.com/s/ab12?domain=paypal.com | www.paypal.com
  https://www.google.com/url?q=https://shop.com/&sa=D | shop.com
  https://apple.co/3xYz | Get the app
  https://support.apple.com/de-de/HT201232
  https://www.icloud.com/photos
  https://apps.apple.com/app/id1
  https://www.paypal.com/activity/payment/1 | www.paypal.com
  https://www.paypal.de/rechnung
  https://www.paypal-communication.com/l/1
  https://www.ubs.com/ch | ubs.com
  https://www.ups.com/track?tracknum=1Z | 1Z999
  https://www.dhl.de/de/privatkunden.html | dhl.de
  https://nolp.dhl.de/nextt-online-public/set_identcodes.do
  https://tracking.dpd.de/parcelstatus
  https://www.sparkasse-hannover.de/de/home.html | sparkasse-hannover.de
  https://www.berliner-sparkasse.de/
  https://www.ostseesparkasse-rostock.de/
  https://www.volksbank-stuttgart.de/ | volksbank-stuttgart.de
  https://www.vr-bank-muenchen-land.de/
  https://www.raiffeisenbank-altdorf.de/
  https://app.lexoffice.de/permalink/invoices/view/1 | Rechnung
  https://www.shopify.com/admin | shopify.com
  https://gitlab.com/a/b | gitlab.com
  https://github.com/a/b/pull/1 | README.md
  https://github.com/a/b/blob/main/run.sh | run.sh
  https://a.github.io/b/
  https://github.company.example/a/b
  https://www.cloud.com/ | cloud.com
  https://www.aol.com/ | aol.com
  https://www.apple-valley.org/ | City of Apple Valley
  https://www.pineapple.example/ | pineapple.example
  https://www.snapple.com/
  https://paypay.ne.jp/
  https://www.abode.com/ | abode.com
  https://zoom.us/j/123?pwd=a | Join
  https://us02web.zoom.us/j/123
  https://company.zoom.us/rec/1
  https://eu.docusign.net/Signing/EmailStart.aspx | REVIEW DOCUMENT
  https://www.dropbox.com/scl/fi/1 | plan.mov
  https://wetransfer.com/downloads/1 | wetransfer.com
  https://we.tl/t-abc
  https://lnkd.in/abc | See the post
  https://www.linkedin.com/comm/feed/ | linkedin.com
  https://facebook.com/n/?a | facebook.com
  https://wa.me/491701 | Write to us
  https://t.me/a
  https://open.spotify.com/track/1
  https://spotify.zendesk.com/hc
  https://www.netflix.com/browse | netflix.com
  https://company.atlassian.net/browse/AB-1 | AB-1
  https://trello.com/c/1 | trello.com
  https://click.e.shop.example/?qs=1 | Zum Angebot
  https://t.esp.example/?u=https%253A%252F%252Fshop.com | shop.com
  https://www.booking.com/hotel/de/x.html | Booking.com
  https://www.bahn.de/buchung | bahn.de
  https://www.elster.de/eportal/login
  https://www.irs.gov/refunds | IRS.gov
  https://intranet.company.example/a | Node.js
  https://intranet.company.example/a | ASP.NET
  https://learn.microsoft.com/aspnet | asp.net
  https://www.microsoft365.com/launch/word
  https://pay.amazonpay.com/
  https://auth.services.adobelogin.com/
  https://copilot.githubapp.com/
  mailto:ann@bank.example | bank.example
  https://www.citibankonline.com/
  https://www.barclaycardus.com/
  https://apple.stackexchange.com/questions/1
  https://microsoft.github.io/vscode
  https://x.com/user | twitter.com/user
  https://youtu.be/x | youtube.com
`

/**
 * Each entry must give at least one signal, whichever it is. The escapes are resolved by the
 * template literal, so the check receives the real characters: a Cyrillic letter inside a brand
 * name, a mark that reverses the reading direction, a space of no width or full-width letters.
 * They are written as escapes because in an editor they would look like ordinary text or like
 * nothing at all. Entries without a bar have to be caught by their address alone, the others may
 * also be caught by what their text promises.
 */
const TRICKY_LINKS = `
  https://evil.example/login | www.bank.com
  https://evil.example/login | MYBANK.NET
  https://evil.example/ | https://www.paypal.com/signin
  https://evil.example/bank.com | bank.com
  https://evil.example/?x=https://www.paypal.com | www.paypal.com
  https://eur03.safelinks.protection.outlook.com/?url=https%3A%2F%2Fevil.example&data=05 | museum.com
  https://u1.ct.sendgrid.net/ls/click?upn=evil&x=https://www.paypal.com | www.paypal.com
  https://click.evil.example/?url=https://www.paypal.com | www.paypal.com
  https://www.google.com/url?q=https://evil.example&x=https://bank.com | bank.com
  https://www.google.com/url?q=https://evil.example | https://accounts.google.com
  https://bank.com@evil.example/ | Sign in
  https://www.paypal.com.evil.example/signin
  https://paypal.com-signin.evil.example/
  https://paypal-login.github.io/
  https://paypal-secure.com/
  https://secure-paypal.net/
  https://paypa1.com/
  https://paypal1-login.com/
  https://paypai.com/
  https://payapl.com/
  https://p\u0430ypal.com/
  https://\u0430pple.com/
  https://xn--pple-43d.com/
  https://micros0ft-support.com/
  https://microsoft-account-verify.com/
  https://rnicrosoft.com/
  https://office365-login.net/
  https://appleid-verify.com/
  https://apple.com.id-check.example/
  https://icloud-find.login-apple.com/
  https://amazon-prime-billing.com/
  https://arnazon.com/
  https://amazom.de/
  https://netflix-payment.com/
  https://netfiix.com/
  https://sparkasse-sicherheit.de/
  https://sparkasse-pushtan.com/
  https://volksbank-login.de/
  https://dhl-paket-zoll.com/
  https://dhl.delivery-tracking.com/ | dhl.de
  https://faceb00k.com/
  https://linkedln.com/
  https://esp.example/?to=http://login-paypa1.xyz
  https://3232235777/
  https://0x7f.1/
  https://[::1]/login
  https://bit.ly/x
  https://prize.top/
  https://x.r2.dev/login.html
  https://files.s3.amazonaws.com/invoice.html
  https://calm-otter-12ab3f.netlify.app/
  https://evil.example/ | \u202emoc.knab
  https://evil.example/ | b\u200bank.com
  https://evil.example/ | \uff42ank\u3002com
  https://docusign-documents-login.com/
  https://google.com.signin.evil.example/
  https://wellsfargo-online-banking.com/
  https://www-paypal.com/
  https://apple-id-locked.com/
  https://dhl-sendungsverfolgung.com/
  https://dhl-express-delivery.com/
  https://royalmail-fee.com/
  https://vr-banking-securego.com/
  https://dkb-tan2go.com/
  https://usps.com-track.example/
  https://irs.gov-refund.example/
  https://evil.example/ | \u2192 bank.com
  https://evil.example/ | \u{1f449} bank.com \u{1f448}
`

/**
 * All of these get the same body, subject and passed checks in the test below, so only the name
 * and the domain differ. Several lines guard one rule each: a surname or a dealer that contains a
 * brand must not count as the brand, "via" must switch off the comparison with an address in the
 * name, and a brand that writes from a second domain of its own must be believed.
 */
const HONEST_SENDERS = `
  PayPal <service@paypal.de>
  service@paypal.com <service@paypal.com>
  Amazon.de <bestellbestaetigung@amazon.de>
  Amazon Web Services <no-reply-aws@amazon.com>
  Amazon Business <no-reply@amazon.ca>
  Apple <no_reply@email.apple.com>
  iCloud <noreply@email.apple.com>
  Microsoft <account-security-noreply@accountprotection.microsoft.com>
  Microsoft Teams <noreply@email.teams.microsoft.com>
  Microsoft 365 <no-reply@sharepointonline.com>
  Google <no-reply@accounts.google.com>
  YouTube <noreply@youtube.com>
  Netflix <info@account.netflix.com>
  Spotify <no-reply@spotify.com>
  eBay <ebay@reply.ebay.de>
  Facebook <notification@facebookmail.com>
  Instagram <security@mail.instagram.com>
  LinkedIn <messages-noreply@linkedin.com>
  DHL Paket <noreply@dhl.de>
  Deutsche Post <noreply@deutschepost.de>
  UPS <mcinfo@ups.com>
  Sparkasse <info@sparkasse-hannover.de>
  Volksbank Stuttgart <news@volksbank-stuttgart.de>
  UBS <news@ubs.com>
  DocuSign NA4 System <dse_na4@docusign.net>
  Dropbox <no-reply@dropboxmail.com>
  GitHub <noreply@github.com>
  Telekom <rechnung@telekom.de>
  ELSTER <portal@elster.de>
  Anna Apple <anna@gmail.com>
  Google-Partner Weber <weber@agentur.example>
  Amazon Fachhändler Müller <info@mueller.example>
  Ben via Garden List <list@garden.example>
  ann@work.example (via Google Docs) <drive-shares-dm-noreply@google.com>
  Microsoft Rewards <rewards@email.microsoftrewards.com>
`

/**
 * These mails pass DMARC and SPF for their own domains, so a warning cannot come from a failed
 * check. It has to come from the name and the domain: a brand that does not own the domain, a
 * domain that resembles a brand, an address of another organization in the name, or a Cyrillic
 * letter within a Latin word.
 */
const FALSE_SENDERS = `
  PayPal <service@mailer.example>
  PayPal Kundenservice <info@paypal-kundenservice.com>
  Sparkasse <info@sparkasse-sicherheit.de>
  DHL Paket <info@dhl-paket-zoll.com>
  Amazon <order@amazom.de>
  Microsoft Account Team <team@microsoft-account.example>
  Netflix <info@netfiix.com>
  boss@home.com <x@evil.example>
  P\u0430yPal <x@evil.example>
`

/**
 * The separator is a bar with a space on each side, so a bare bar inside an address would not
 * split it. Without one the array has a single entry and the text is undefined, which reaches
 * checkSingleLink as a link without shown text.
 */
const linesOf = (list: string) =>
  list
    .trim()
    .split('\n')
    .map(line => line.trim().split(' | ') as [string, string?])

test('ordinary links give no warning', () => {
  // Collects the address together with the ids found, so a failing comparison names each wrongly
  // blamed link and the reason for it. Quiet links return an empty array, which flatMap drops.
  const blamed = linesOf(HONEST_LINKS).flatMap(([href, text]) => {
    const found = checkSingleLink(href, text).map(({ id }) => id)
    return found.length > 0 ? `${href}: ${found}` : []
  })
  assert.deepEqual(blamed, [])
})

test('tricks with links give one', () => {
  const missed = linesOf(TRICKY_LINKS).filter(([href, text]) => checkSingleLink(href, text).length === 0)
  assert.deepEqual(missed, [])
})

test('a proven sender is believed about his own site, and not about that of his free mail service', () => {
  // The link leads to a third host while its text shows the sender's own domain. For shop.com the
  // proof explains this, as companies send their links through other services. For yahoo.com the
  // proof covers only the mail service that its users share, so the mismatch has to be told and
  // the counts are 0 and 1.
  const warnings = ['shop.com', 'yahoo.com'].map(
    domain => checkSingleLink('https://other.example/', domain, { domain, isProven: true }).length,
  )
  assert.deepEqual(warnings, [0, 1])
})

test('a link that shows a heap of accents, or with a host that never ends, is judged at once', () => {
  // Processor time is measured instead of elapsed time, so waiting for other processes does not
  // count. The unit is the microsecond, which makes the limit below one second.
  const before = process.cpuUsage()
  // One letter carries 200,000 marks that alternate between above and below it. Unicode
  // normalization has to sort such a run, and a pattern that backtracks over it would take far
  // longer than the limit.
  checkSingleLink('https://example.org', `a${'\u0301\u0316'.repeat(100_000)}`)
  // This host has about four million characters in two million labels, so work that grows with the
  // square of the length would show at once.
  checkSingleLink(`https://${'a.'.repeat(2_000_000)}org`, 'example.org')
  assert.ok(process.cpuUsage(before).user < 1_000_000)
})

test('ordinary senders of ordinary newsletters give no warning, false ones do', () => {
  const database = openTestDatabase()
  db.exec(`INSERT INTO mail_accounts (id, name, email_address) VALUES (1, 'Me', 'me@home.com')`)
  const riskOf = (line: string) => {
    // The name runs up to the last " <" of the line. A line without an address in angle brackets
    // makes exec return null, and the destructuring throws instead of skipping the line.
    const [, name = '', address = ''] = /^(.*) <(.*)>$/.exec(line)!
    const domain = address.split('@')[1]!
    // This is the usual clutter of a newsletter: a counted link that shows the sender's domain, a
    // shortened link, an image of one pixel and a link to unsubscribe. The image fits the tracking
    // pixel rule and the short link's address also stands in TRICKY_LINKS, so honest senders prove
    // as well that small findings do not add up to a warning.
    const body = `<a href="https://click.${domain}/1">${domain}</a><a href="https://bit.ly/x">More</a>
      <img src="https://click.${domain}/o" width="1" height="1"><a href="https://${domain}/out">Abmelden</a>`
    const { lastInsertRowid } = db
      .prepare(`
        INSERT INTO mails (mail_account_id, date, mail_from, mail_body, subject, auth_dmarc_result, auth_spf_result, auth_spf_domain)
        VALUES (1, 1, ?, ?, 'Ihre Bestellung', 'pass', 'pass', ?)`)
      .run(JSON.stringify([{ name, address }]), body, domain)
    // All checks take part, since the level is the outcome of their signals together. The cast is
    // needed because Object.keys returns plain strings.
    const enabledChecks = Object.keys(phishingChecks) as CheckId[]
    const task = {
      mailPid: Number(lastInsertRowid),
      enabledChecks,
      settingsHash: '',
      userAccountEmails: ['me@home.com'],
    }
    return analyzeMail(db, task).riskLevel
  }
  // Lower levels are allowed for honest senders and are not enough for false ones.
  const warns = (line: string) => ['warning', 'danger'].includes(riskOf(line))
  // Sender lines hold no separator, so linesOf gives arrays of one entry and flat turns them back
  // into whole lines.
  assert.deepEqual(
    linesOf(HONEST_SENDERS)
      .flat()
      .filter(line => warns(line!)),
    [],
  )
  assert.deepEqual(
    linesOf(FALSE_SENDERS)
      .flat()
      .filter(line => !warns(line!)),
    [],
  )
  return database.close()
})

test('a second author of another organization is told, unless the mail provably comes from the first', () => {
  const database = openTestDatabase()
  // The first parameter is the domain for which DMARC and SPF passed, the others are the authors
  // in the order of the From header. Only the sender check is enabled, so the returned ids cannot
  // come from elsewhere.
  const signalsOf = (checked: string, ...addresses: string[]) => {
    const authors = JSON.stringify(addresses.map(address => ({ name: '', address })))
    const { lastInsertRowid } = db
      .prepare(`
        INSERT INTO mails (date, mail_from, auth_dmarc_result, auth_dmarc_domain, auth_spf_result, auth_spf_domain)
        VALUES (1, ?, 'pass', ?, 'pass', ?)
      `)
      .run(authors, checked, checked)
    const task = { mailPid: Number(lastInsertRowid), settingsHash: '', userAccountEmails: [] }
    return analyzeMail(db, { ...task, enabledChecks: ['sender_spoof'] }).signals.map(({ id }) => id)
  }
  // In the first case the checks passed for the second author's domain and prove nothing about the
  // one who is shown, so the other address is told. In the second they passed for the first
  // author, and two people have simply written together. In the third nothing is proven, but the
  // second address lies in a subdomain of the first and so belongs to the same organization.
  assert.deepEqual(signalsOf('evil.example', 'boss@home.com', 'x@evil.example'), ['sender_other_address'])
  assert.deepEqual(signalsOf('home.com', 'ann@home.com', 'bob@other.example'), [])
  assert.deepEqual(signalsOf('evil.example', 'boss@home.com', 'ann@mail.home.com'), [])
  return database.close()
})

test('a false link is found however the mail around it is written', () => {
  // The closing tag is left out so that each body can decide what stands before it.
  const link = '<a href="https://evil.example/login">www.paypal.com'
  // Each body shows the same link to a reader but strains the parser in another way: an address
  // without its scheme, a stray tag in the text, a head element in an odd place, apostrophes
  // outside quotes, a tag within an attribute and a very deep nesting. HTML ends the comment in
  // the sixth body at once, while a plain search for the end mark would run on to the last one and
  // swallow the link. In the eighth, slice(2) drops the opening "<a" so that the remaining
  // attributes join the tag begun before it.
  const bodies = [
    `${link}</a>`,
    `${link.replace('https:', '')}</a>`,
    `${link} <i></a>`,
    `<pre>${link}</a></pre>`,
    `<xml><head>${link}</a></head></xml>`,
    `<!-->${link}</a><!-- -->`,
    `<p title=don't>Hi</p>${link}</a>, isn't it?`,
    `<a/title="<head>"${link.slice(2)}</a></head>`,
    `${'<div>'.repeat(100_000)}${link}</a>`,
  ]
  const database = openTestDatabase()
  const before = process.cpuUsage()
  const signals = bodies.map(body => {
    const { lastInsertRowid } = db.prepare('INSERT INTO mails (date, mail_body) VALUES (1, ?)').run(body)
    const task = { mailPid: Number(lastInsertRowid), settingsHash: '', userAccountEmails: [] }
    return analyzeMail(db, { ...task, enabledChecks: ['link_analysis'] }).signals.length
  })
  // Exactly one signal each: none would mean a lost link, two a link that was read twice.
  assert.deepEqual(
    signals,
    bodies.map(() => 1),
  )
  // Five seconds for all nine bodies together, which the 100,000 nested elements would exceed if
  // the cost grew with the square of the depth.
  assert.ok(process.cpuUsage(before).user < 5_000_000)
  return database.close()
})
