/*
 * Runs whole mails through storage, analysis and the question asked before a link opens, and
 * expects silence for the honest list and a warning for the false one. warningsOf does the work:
 * it takes a line apart, stores the mail and its files, has analyzeMail judge it and then asks
 * getLinkOpenVerdict about each link. It returns the ids of whatever a reader would be warned
 * with, and the tests only look at whether that list is empty. The tests share one database, in
 * which the mails of earlier lines remain while later ones are judged.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { parse } from 'node-html-parser'
import { db } from '#main/database/sqliteDatabase.ts'
import { openTestDatabase } from '#test/database.ts'
import { type CheckId, phishingChecks } from '../settings.ts'
import { analyzeMail } from './analyzeMail.ts'
import { getLinkOpenVerdict } from './linkOpenVerdict.ts'

// Whole mails as people get them: the sender, the words, and links as "[text](address)". A file's name stands in braces.

const HONEST = `
ING <service@ing.de> Ihr neuer Kontoauszug ist da. Aus Sicherheitsgründen ohne Link. [ing.de](https://www.ing.de/)
Commerzbank <newsletter@news.commerzbank.de> Ihr Depotbericht [Zum Postfach](https://www.commerzbank.de/lp/login.html)
Sparkasse Köln-Bonn <info@sparkasse-koelnbonn.de> Neue Bedingungen ab Juli [www.sparkasse-koelnbonn.de](https://www.sparkasse-koelnbonn.de/agb)
Stadtsparkasse München <service@sskm.de> Ihr Termin [sskm.de/termin](https://www.sskm.de/termin)
Berliner Volksbank <mitglieder@berliner-volksbank.de> Einladung zur Vertreterversammlung [Anmelden](https://www.berliner-volksbank.de/mitglieder) {Einladung.pdf}
Erste Bank <noreply@erstebank.at> Neue Nachricht in George [george.sparkasse.at](https://george.sparkasse.at/)
Raiffeisen <info@raiffeisen.ch> Ihre E-Rechnung [Login E-Banking](https://ebanking.raiffeisen.ch/)
PostFinance <noreply@postfinance.ch> Ihr Konto wurde belastet [www.postfinance.ch](https://www.postfinance.ch/de/privat.html)
BNP Paribas <noreply@info.bnpparibas.net> Votre relevé est disponible [mabanque.bnpparibas](https://mabanque.bnpparibas/)
La Banque Postale <contact@message.labanquepostale.fr> Votre e-relevé [labanquepostale.fr](https://www.labanquepostale.fr/)
Intesa Sanpaolo <comunicazioni@intesasanpaolo.com> Estratto conto disponibile [Accedi](https://www.intesasanpaolo.com/)
BBVA <bbva@comunica.bbva.com> Tu extracto mensual [bbva.es](https://www.bbva.es/)
Rabobank <noreply@rabobank.nl> Nieuw bericht in uw berichtenbox [rabobank.nl](https://www.rabobank.nl/)
mBank <kontakt@mbank.pl> Wyciąg z rachunku [www.mbank.pl](https://www.mbank.pl/) {wyciag.pdf}
Nordea <noreply@nordea.fi> Sinulle on uusi viesti [nordea.fi](https://www.nordea.fi/)
Monzo <hello@monzo.com> Your March statement [Open the app](https://monzo.com/get)
Chase <no.reply.alerts@chase.com> Your $25.00 transaction with COFFEE [Review account](https://secure.chase.com/web/auth/dashboard)
Citi Alerts <alerts@info6.citi.com> Your statement is ready [www.citi.com](https://www.citi.com/)
American Express <AmericanExpress@welcome.americanexpress.com> Large purchase approved [americanexpress.com](https://www.americanexpress.com/)
TD Canada Trust <alerts@td.com> e-Transfer deposited [EasyWeb](https://easyweb.td.com/)
Wise <noreply@wise.com> Your money is on its way [wise.com](https://wise.com/user/account)
PayPal <service@paypal.de> Sie haben eine Zahlung gesendet [PayPal-Konto](https://www.paypal.com/myaccount/transactions) [paypal.de](https://www.paypal.de/)
Klarna <noreply@klarna.de> Deine Rechnung ist bald fällig [Zur App](https://app.klarna.com/)
Amazon.de <versandbestaetigung@amazon.de> Versandt: Dein Paket kommt morgen [Paket verfolgen](https://www.amazon.de/progress-tracker/package) [amazon.de](https://www.amazon.de/gp/r.html?U=https%3A%2F%2Fwww.amazon.de)
Amazon.co.jp <order-update@amazon.co.jp> 発送済み [amazon.co.jp](https://www.amazon.co.jp/)
Zalando <info@service-mail.zalando.de> Deine Bestellung ist unterwegs [zalando.de](https://www.zalando.de/myaccount/orders)
OTTO <service@otto.de> Ihre Bestellung 4711 [www.otto.de](https://click.email.otto.de/?qs=5f1)
IKEA <ikea@news.email.ikea.se> Din order är bekräftad [ikea.se](https://click.email.ikea.se/?qs=ab)
Bol <automail@bol.com> Je pakketje is onderweg [bol.com](https://www.bol.com/nl/rnwy/account)
Decathlon <noreply@contact.decathlon.fr> Merci pour votre commande [decathlon.fr](https://t.contact.decathlon.fr/r/?id=h1)
John Lewis <orders@johnlewis.com> Your order is ready to collect [johnlewis.com](https://www.johnlewis.com/)
Etsy <transaction@etsy.com> You made a sale [Print label](https://www.etsy.com/your/orders/sold)
eBay <ebay@ebay.com> You've been outbid [ebay.com](https://www.ebay.com/itm/1)
Kleinanzeigen <noreply@kleinanzeigen.de> Neue Nachricht zu deiner Anzeige [kleinanzeigen.de](https://www.kleinanzeigen.de/m-nachrichten.html)
Allegro <powiadomienia@allegro.pl> Kupiłeś przedmiot [allegro.pl](https://allegro.pl/moje-allegro)
Mercado Libre <noreply@mercadolibre.com.mx> Tu compra llega hoy [mercadolibre.com.mx](https://www.mercadolibre.com.mx/)
Shopify store Nordlicht <store+12345@t.shopifyemail.com> Bestellung #1042 bestätigt [nordlicht-kerzen.de](https://nordlicht-kerzen.de/12345/orders/ab)
DHL Paket <noreply@dhl.de> Ihr Paket kommt heute [Sendungsverfolgung](https://www.dhl.de/de/privatkunden/pakete-empfangen/verfolgen.html?piececode=0034)
DHL Express <noreply@dhl.com> Customs duties are due for shipment 123 [dhl.com](https://mydhl.express.dhl/)
Hermes <noreply@myhermes.de> Deine Sendung ist im PaketShop [myhermes.de](https://www.myhermes.de/empfangen/sendungsverfolgung/)
GLS <noreply@gls-group.eu> Uw pakket is onderweg [gls-group.eu](https://gls-group.eu/)
PostNL <noreply@edm.postnl.nl> Je pakket is bezorgd [postnl.nl](https://jouw.postnl.nl/track-and-trace/)
Colissimo <noreply@notif-colissimo-laposte.info> Votre colis arrive [laposte.fr](https://www.laposte.fr/outils/suivre-vos-envois?code=1)
Royal Mail <no-reply@royalmail.com> Your parcel is due today [royalmail.com](https://www.royalmail.com/track-your-item)
UPS <mcinfo@ups.com> UPS Update: Package Scheduled for Delivery Tomorrow [1Z999AA1](https://www.ups.com/track?loc=de_DE&tracknum=1Z999AA1)
USPS <auto-reply@usps.com> USPS Expected Delivery [usps.com](https://tools.usps.com/go/TrackConfirmAction)
ELSTER <portal@elster.de> Ein neuer Bescheid liegt bereit [www.elster.de](https://www.elster.de/eportal/start)
FinanzOnline <no-reply@bmf.gv.at> Neue Zustellung in Ihrer DataBox [finanzonline.bmf.gv.at](https://finanzonline.bmf.gv.at/)
impots.gouv.fr <ne_pas_repondre@dgfip.finances.gouv.fr> Votre avis d'impôt est disponible [impots.gouv.fr](https://www.impots.gouv.fr/)
HMRC <no-reply@confirmation.tax.service.gov.uk> You have a new message [www.gov.uk/hmrc](https://www.gov.uk/government/organisations/hm-revenue-customs)
Agenzia delle Entrate <noreply@agenziaentrate.gov.it> Ricevuta disponibile [agenziaentrate.gov.it](https://www.agenziaentrate.gov.it/)
Skatteverket <no-reply@skatteverket.se> Du har fått post [skatteverket.se](https://www.skatteverket.se/)
IRS <donotreply@irs.gov> Your account update is available [IRS.gov/account](https://www.irs.gov/account)
Canada Revenue Agency <noreply-nepasrepondre@cra-arc.gc.ca> New mail in My Account [canada.ca](https://www.canada.ca/en/revenue-agency.html)
Bürgeramt Hamburg <terminservice@hamburg.de> Ihr Termin am Montag [hamburg.de](https://serviceportal.hamburg.de/) {Termin.ics}
Grundschule am Park <sekretariat@gs-am-park.de> Elternabend am 3. März [Lageplan](https://maps.google.com/?q=Parkstr.+1) {Elternbrief.pdf}
IServ <noreply@gymnasium-nord.schule> Neue Aufgabe in Mathematik [gymnasium-nord.schule](https://gymnasium-nord.schule/iserv/exercise)
Sdui <noreply@sdui.app> Neue Nachricht der Klassenleitung [sdui.app](https://app.sdui.app/)
ParentPay <noreply@parentpay.com> Dinner money is running low [parentpay.com](https://app.parentpay.com/)
University of Leeds <alumni@leeds.ac.uk> Your alumni card [alumni.leeds.ac.uk](https://alumni.leeds.ac.uk/)
Moodle <noreply@moodle.uni-graz.at> Abgabe bestätigt [moodle.uni-graz.at](https://moodle.uni-graz.at/mod/assign/view.php?id=1) {Hausarbeit.docx}
Stadtbibliothek <bibliothek@stadt-ulm.de> Ihre Leihfrist endet in 3 Tagen [stadtbibliothek.ulm.de](https://stadtbibliothek.ulm.de/konto)
Heimatmuseum <news@heimatmuseum-lindau.de> Neues aus dem Museum [www.stadt-lindau.de](https://heimatmuseum-lindau.us5.list-manage.com/track/click?u=1&id=2) [heimatmuseum-lindau.de](https://heimatmuseum-lindau.us5.list-manage.com/track/click?u=1&id=3)
TSV Neustadt <info@tsv-neustadt.de> Vereinsnachrichten [www.dfb.de](https://seu2.cleverreach.com/c/1234/5678) [tsv-neustadt.de](https://seu2.cleverreach.com/c/1/2)
Greenpeace <mail@greenpeace.de> Danke für Ihre Spende [greenpeace.de](https://t.mailing.greenpeace.de/r.html?uid=1)
The Guardian <info@email.theguardian.com> First Edition [theguardian.com](https://email.theguardian.com/c/eJw)
Le Monde <lemonde@newsletter.lemonde.fr> Le brief [lemonde.fr](https://s1.newsletter.lemonde.fr/lnk/AAA)
Substack <platformer@substack.com> A new post [platformer.news](https://substack.com/redirect/2/abc) [Read in app](https://open.substack.com/pub/platformer/p/a)
Mailchimp <newsletter@bakery-jones.co.uk> Easter buns [bakery-jones.co.uk](https://mailchi.mp/1a2/easter)
Aktion Tierwohl <news@aktion-tierwohl.de> Petition [www.bundestag.de](https://u123.ct.sendgrid.net/ls/click?upn=abc)
GitHub <notifications@github.com> [acme/site] Fix the build (PR #42) [View it on GitHub](https://github.com/acme/site/pull/42) [index.ts](https://github.com/acme/site/blob/main/index.ts)
GitHub <noreply@github.com> [GitHub] Please verify your device [github.com/settings/security](https://github.com/settings/security)
GitLab <gitlab@mg.gitlab.com> Pipeline #9 has failed [gitlab.com](https://gitlab.com/acme/site/-/pipelines/9)
npm <support@npmjs.com> Successfully published left-pad [npmjs.com](https://www.npmjs.com/package/left-pad)
Stack Overflow <do-not-reply@stackoverflow.email> New answer to your question [stackoverflow.com](https://stackoverflow.com/q/1)
Jira <jira@acme.atlassian.net> AB-12 was assigned to you [AB-12](https://acme.atlassian.net/browse/AB-12)
Sentry <noreply@md.getsentry.com> TypeError: x is undefined [app.py](https://acme.sentry.io/issues/1/)
Docker <no-reply@notify.docker.com> Your access token was used [docker.com](https://hub.docker.com/settings)
Cloudflare <noreply@notify.cloudflare.com> Your domain example-shop.de will renew [dash.cloudflare.com](https://dash.cloudflare.com/)
DENIC <info@denic.de> Inhaberdaten bestätigen [denic.de](https://www.denic.de/) 
Google <no-reply@accounts.google.com> Security alert: new sign-in on Linux [Check activity](https://accounts.google.com/AccountChooser?Email=me@home.com&continue=https://myaccount.google.com/alert/nt/1)
Google Calendar <calendar-notification@google.com> Invitation: Sprint review @ Mon [meet.google.com/abc-defg-hij](https://meet.google.com/abc-defg-hij) {invite.ics}
Lisa Kern (via Google Docs) <drive-shares-dm-noreply@google.com> Dokument für dich freigegeben: Protokoll.docx [Protokoll.docx](https://docs.google.com/document/d/1/edit)
Microsoft account team <account-security-noreply@accountprotection.microsoft.com> Unusual sign-in activity [Review recent activity](https://account.live.com/activity)
Tom Weber <tom.weber@kanzlei-weber.de> Besprechung am Dienstag [Jetzt an der Besprechung teilnehmen](https://teams.microsoft.com/l/meetup-join/19%3a) [www.kanzlei-weber.de](https://eur03.safelinks.protection.outlook.com/?url=https%3A%2F%2Fwww.kanzlei-weber.de%2F&data=05%7C02&reserved=0) {invite.ics}
Apple <no_reply@email.apple.com> Your receipt from Apple [apple.com/bill](https://apple.com/bill) [reportaproblem.apple.com](https://reportaproblem.apple.com/)
Netflix <info@account.netflix.com> A new device is using your account [netflix.com](https://www.netflix.com/ManageDevices)
LinkedIn <jobs-noreply@linkedin.com> 30 new jobs in Vienna [See all jobs](https://www.linkedin.com/comm/jobs/search)
Instagram <security@mail.instagram.com> New login [instagram.com](https://instagram.com/accounts/login_activity)
Zoom <no-reply@zoom.us> Cloud recording is now available [zoom.us](https://us06web.zoom.us/rec/share/a)
Dropbox <no-reply@dropbox.com> Ana shared "Fotos" with you [Fotos](https://www.dropbox.com/scl/fo/1)
DocuSign EU System <dse_eu1@eumail.docusign.net> Complete with DocuSign: Lease.pdf [REVIEW DOCUMENT](https://eu.docusign.net/Signing/EmailStart.aspx?a=1)
Deutsche Bahn <buchungsbestaetigung@bahn.de> Ihre Fahrkarte [bahn.de](https://www.bahn.de/buchung/reise) {Ticket.pdf}
SNCF Connect <noreply@messagerie.sncf-connect.com> Votre e-billet [sncf-connect.com](https://www.sncf-connect.com/)
Ryanair <Itinerary@ryanair.com> Check in now [ryanair.com](https://www.ryanair.com/)
Booking.com <noreply@booking.com> Ihre Buchung in Porto ist bestätigt [Booking.com](https://secure.booking.com/mybooking.html)
Airbnb <automated@airbnb.com> Reservation reminder [airbnb.com](https://www.airbnb.com/trips/v1)
TK <service@tk.de> Neues Dokument in Ihrem Postfach [tk.de](https://www.tk.de/techniker)
Doctolib <no-reply@doctolib.de> Terminerinnerung [doctolib.de](https://www.doctolib.de/appointments) {termin.ics}
Telekom <rechnungonline@telekom.de> Ihre Telekom Rechnung März [Kundencenter](https://www.telekom.de/kundencenter) {Rechnung_2026_03.pdf}
Vodafone <noreply@vodafone.de> Deine Rechnung ist da [MeinVodafone](https://www.vodafone.de/meinvodafone/)
Stadtwerke Jena <kundenservice@stadtwerke-jena.de> Bitte Zählerstand melden [stadtwerke-jena.de/zaehler](https://www.stadtwerke-jena.de/zaehlerstand)
Oma Gerda <gerda.apple@t-online.de> Fotos vom Sonntag [www.youtube.com](https://youtu.be/x1) {IMG_2041.JPG}
Nachbar Jens <jens@posteo.de> Link zum Radweg [komoot.com](https://www.komoot.com/de-de/tour/1)
`

/**
 * Each line must be caught somewhere, in the sender, the text, a link or a file, and many leave
 * only one of these. The mail with "Quick task" has no link, so the foreign address in its name
 * has to be enough. The lines from "Ihre Bank" name no particular brand, so the address shown by
 * the link must be compared with where it leads, although the shown one also occurs among its
 * parameters. One "Google" contains Cyrillic letters that look the same in an editor, so retyping
 * that line would remove what it tests.
 */
const FALSE = `
Sparkasse <service@kundenportal-sparkasse.com> Ihre pushTAN läuft ab [www.sparkasse.de](https://kundenportal-sparkasse.com/login)
S-pushTAN <info@mail-4711.top> Jetzt verlängern [Verlängern](https://spk-pushtan.top/)
Volksbank Raiffeisenbank <info@vr-kundenservice.net> VR SecureGo plus erneuern [www.vr.de](https://vr-kundenservice.net/)
Postbank <no-reply@gartenbau-lutz.de> BestSign gesperrt [meine.postbank.de](https://gartenbau-lutz.de/wp-content/pb/)
DKB <info@mailing24.com> Neue AGB bestätigen [dkb.de](https://dkb.kundenbereich-24.com/)
ING-DiBa <x@evil.example> Konto prüfen [www.ing.de](https://ing.de.kundenprüfung.com/)
PayPal <service@paypal-de.support> Zahlung über 499 EUR [Stornieren](https://paypal-de.support/cancel)
PayPal <x@hotelroma.it> Conto limitato [www.paypal.com](https://hotelroma.it/?x=https://www.paypal.com)
PayPal Support <billing@quick-invoice.com> Call us at once [paypal.com](https://click.evil.com/r?url=https://www.paypal.com)
Amazon Prime <prime@amazon-membership.net> Deine Mitgliedschaft endet [Zahlung aktualisieren](https://amazon-membership.net/)
Amazon.co.jp <info@mail.cn-aab.com> お支払い方法 [www.amazon.co.jp](https://www.amazon.co.jp.cn-aab.com/)
Netflix <netflix@billing-update.com> Payment declined [netflix.com](https://netflix.billing-update.com/)
Apple <appleid@id-support.com> Your Apple ID was locked [appleid.apple.com](https://appleid.apple.com.id-support.com/)
iCloud <storage@cloud-full.com> Storage full [icloud.com](https://cloud-full.com/)
Microsoft 365 <admin@m365-quarantine.com> 5 messages held [Release](https://login-microsoftonline.com.m365-quarantine.com/)
Microsoft Teams <x@evil.com> You were mentioned [teams.microsoft.com](https://storage.googleapis.com/bucket/teams.html)
SharePoint <docs@kern-bau.de> Neues Dokument [kern-bau.sharepoint.com](https://pub-12ab.r2.dev/index.html)
DocuSign <dse@docusign-secure.com> Review your document [REVIEW](https://docusign-secure.com/)
DHL <paket@dhl-zollamt.com> Zollgebühr 1,99 EUR [dhl.de](https://dhl-zollamt.com/)
DHL Paket <info@post-zustellung.info> Ihr Paket wartet [www.dhl.de](https://post-zustellung.info/)
Deutsche Post <info@evil.com> Lieferung fehlgeschlagen [deutschepost.de](https://deutschepost.sendung.click/)
USPS <track@usps-redelivery.com> Redelivery fee [usps.com](https://usps-redelivery.com/)
Royal Mail <fee@royalmail-redelivery.co> Pay £1.45 [royalmail.com](https://royalmail-redelivery.co/)
FedEx <x@fedex-shipping.top> Label attached {label.pdf.exe}
ELSTER <steuer@elster-rueckzahlung.de> Steuererstattung 248 EUR [elster.de](https://elster-rueckzahlung.de/)
IRS <refund@irs-gov.org> Claim your refund [irs.gov](https://irs-gov.org/)
HMRC <x@evil.com> Tax refund [www.gov.uk](https://gov.uk-refund.com/)
LinkedIn <x@linkedin-invites.com> Anna wants to connect [linkedin.com](https://linkedln.com/)
Facebook <security@facebook-copyright.com> Your page will be deleted [facebook.com](https://facebook-copyright.com/)
Instagram <x@evil.com> Copyright violation [instagram.com/help](https://lnstagram.com/)
WhatsApp <x@evil.com> New voice message [whatsapp.com](https://whatsapp.evil.com/)
Coinbase <x@coinbase-wallet.support> Withdrawal pending [coinbase.com](https://coinbase-wallet.support/)
Telekom <rechnung@telekom-kundencenter.com> Ihre Rechnung [telekom.de](https://telekom-kundencenter.com/) {Rechnung.zip}
Spotify <x@evil.com> Premium ended [spotify.com](https://bit.ly/3abc)
GitHub <x@github-security.com> Critical vulnerability [github.com/settings](https://github-security.com/)
Docusign via mail <x@evil.com> Sign [docusign.net](https://docusign.net@evil.com/)
Martin Huber martin.huber@home.com <x@gmail.com> Bist du im Büro?
boss@home.com <ceo.office@outlook.com> Quick task
Buchhaltung <info@lieferant.de> Rechnung 4711 {Rechnung_4711.pdf.js}
Scanner <scan@home-com.net> Scan from copier {scan.html}
Lisa <lisa@gmail.com> Fotos [fotos.zip](https://192.0.2.7/fotos)
Admin <it@evil.com> Urgent: mailbox suspended, verify your account within 24 hours [home.com/webmail](https://evil.com/#me@home.com)
Bewerbung Anna <anna@web.de> Meine Unterlagen {Lebenslauf.docm}
Gewinnspiel <x@evil.com> Sie haben gewonnen [mediamarkt.de](https://gewinn.click/)
Ihre Bank <x@evil.com> Neue Nachricht [www.meine-bank.de](https://evil.com/?x=https://www.meine-bank.de)
Ihre Bank <x@evil.com> Neue Nachricht [www.meine-bank.de](https://www.google.com/url?q=https://evil.com&x=https://www.meine-bank.de)
Newsletter <x@evil.com> Angebot [paypal.com](https://evil.us5.list-manage.com/track/click?u=1)
Google <x@evil.com> Sign-in attempt [accounts.google.com](https://accounts-google.com/)
Gооgle <x@evil.com> Neue Anmeldung [Prüfen](https://evil.com/)
Wells Fargo <alerts@wellsfargo-alerts.com> Card locked [wellsfargo.com](https://wellsfargo-alerts.com/)
Dropbox <x@evil.com> Shared file [dropbox.com/s/1](https://calm-river-1a2b3c.netlify.app/)
Hermes <x@evil.com> Paket [myhermes.de](https://myhermes.de-paket.com/)
`

/**
 * Opened once for the file, as all tests write through the shared db handle. Rows are never
 * removed, so nothing here may rely on an empty table or on fixed row numbers.
 */
const database = openTestDatabase()
// Registered outside any test, so it runs once, after the last test of the file.
after(() => database.close())
// The stored mails refer to this account by its number 1. Its address has to stay the same as the
// one in userAccountEmails below, and some false mails build on its domain: they put an address of
// this organization in the sender's name or this account's own address behind the # of a link.
db.exec(`INSERT INTO mail_accounts (id, name, email_address) VALUES (1, 'Me', 'me@home.com')`)

/** What warns of the mail: the banner's level, or what is asked before one of its links or files opens. */
function warningsOf(line: string, auth: 'pass' | 'none'): string[] {
  // The name ends at the first " <", and what follows the closing bracket and a space is the text.
  // In the FedEx line this gives the name "FedEx", the address and "Label attached
  // {label.pdf.exe}". The empty defaults only satisfy the types: a line of another form makes exec
  // return null, and the destructuring throws, so a malformed entry fails the test instead of
  // passing unnoticed.
  const [, name = '', address = '', text = ''] = /^(.*?) <(.*?)> (.*)$/.exec(line)!
  // Links turn into anchors and file names in braces disappear, as a reader sees files beside the
  // text and not in it. Square brackets count as a link only if a round bracket follows directly,
  // so "[acme/site] Fix the build" stays plain text. The address ends at the first closing round
  // bracket, which means that an address in the lists cannot contain one itself.
  const body = text.replace(/\[([^\]]*)\]\((\S+?)\)/g, '<a href="$2">$1</a>').replace(/\{.*?\}/g, '')
  // The subject is the text before the first square bracket, so the same words stand in the
  // subject and in the body. For the DHL line about customs it is "Zollgebühr 1,99 EUR", while a
  // text that starts with a bracket gets an empty subject. The auth value goes into both the DMARC
  // and the SPF column, with the sender's own domain as the one that was checked. With "pass" the
  // mail therefore really comes from the domain it names, which says nothing about whether its
  // name is honest.
  const { lastInsertRowid } = db
    .prepare(`
      INSERT INTO mails (mail_account_id, date, mail_from, mail_body, subject, auth_dmarc_result, auth_spf_result, auth_spf_domain)
      VALUES (1, 1, ?, ?, ?, ?, ?, ?)`)
    .run(JSON.stringify([{ name, address }]), body, text.split('[')[0], auth, auth, address.split('@')[1])
  const mailPid = Number(lastInsertRowid)
  // Files need the number of their mail, so they follow it, and they have to be stored before
  // analyzeMail is called. No MIME type is given, so the name alone has to show the risk, as in
  // "Rechnung_4711.pdf.js". Mails without braces give no match and store nothing.
  for (const [, file] of text.matchAll(/\{(.*?)\}/g))
    db.prepare('INSERT INTO attachments (mail_pid, filename, size) VALUES (?, ?, 1)').run(mailPid, file)
  // All checks are enabled, as the level comes from their signals together. An honest mail may
  // well have a few signals; what matters is that they stay below a warning.
  const { riskLevel, signals } = analyzeMail(db, {
    mailPid,
    enabledChecks: Object.keys(phishingChecks) as CheckId[],
    settingsHash: '',
    userAccountEmails: ['me@home.com'],
  })
  // Plays a click on every link of the mail. The body is parsed again because the verdict wants
  // the address and the shown text of a single link, together with the number of the mail around
  // it. Its signals count whatever the level of the mail is, since this question is asked
  // separately from the banner.
  const asked = parse(body)
    .querySelectorAll('a')
    .flatMap(link => getLinkOpenVerdict(link.getAttribute('href'), link.text, mailPid).signals)
  // Signals below these two levels do not count as a warning, so without this distinction any
  // small finding in an honest mail would be blamed.
  const isWarned = riskLevel === 'warning' || riskLevel === 'danger'
  // Opening such a file asks.
  const risky = signals.filter(({ category }) => category === 'attachment_risk')
  // With a banner all signals of the mail are listed, without one only those about its files. The
  // mail with "Lebenslauf.docm" can thus count through its attachment even if the level stays low.
  // A finding about a link may appear twice, once from the analysis and once from the question
  // before opening, which does no harm because the callers only ask whether the list is empty.
  return [...(isWarned ? signals : risky), ...asked].map(({ id }) => id)
}

/**
 * Keeps each line whole, unlike a list with separators, because warningsOf takes it apart and a
 * failing comparison should show the complete mail.
 */
const linesOf = (list: string) => list.trim().split('\n')

// Each mail is judged twice. With "pass" the sender's domain is confirmed, and a check may excuse
// some oddities for that reason. With "none" this support is gone, as for mail whose server notes
// no results, and names, counted links and attachments have to look ordinary by themselves. A rule
// that depends on proof to stay quiet fails in the second round only.
test('ordinary mails of a hundred senders give no warning, also where no server checked them', () => {
  // A line that is blamed in both rounds appears twice in the list. The lines do not say which
  // round they come from, but the order does, since all of "pass" comes before "none".
  const blamed = (['pass', 'none'] as const).flatMap(auth =>
    linesOf(HONEST).filter(line => warningsOf(line, auth).length > 0),
  )
  assert.deepEqual(blamed, [])
})

// Only "pass" is used, the harder case for the checks: whoever owns a domain can make its mail
// pass, so no line may count as found merely because a check of the sender failed.
test('fifty tricks give one', () => {
  // Lists the mails that produced no warning at all, so the failure message shows the missed
  // tricks themselves and not just their number.
  assert.deepEqual(
    linesOf(FALSE).filter(line => warningsOf(line, 'pass').length === 0),
    [],
  )
})

// Covers the link between the two halves: a verdict about the whole mail has to reach links that
// are harmless when looked at alone.
test('where a notice tells of a possible fraud, every link asks', () => {
  // Stores and analyses the mail first, since the verdict is then asked with the number of that
  // mail. The ids returned by warningsOf are ignored, as only the effect on another link matters.
  const asks = (line: string) => {
    warningsOf(line, 'none')
    // warningsOf does not return the number of the mail it stored, so the highest one is read
    // back. This holds because everything here runs synchronously, and no other mail can be
    // inserted between the two calls.
    const mailPid = db.prepare<[], { pid: number }>('SELECT max(pid) AS pid FROM mails').get()!.pid
    // This address occurs in neither mail and its text promises no other place. If opening it
    // needs a confirmation, the reason can only be the mail that it is asked for.
    return getLinkOpenVerdict('https://calm.example/', 'Confirm', mailPid).confirm
  }
  // The first mail borrows a brand for its sender and shows the brand's address on a link that
  // leads elsewhere. The second has an unknown sender, no link and no claim. Neither was confirmed
  // by a server, so the missing proof cannot explain the difference between them.
  const mails = [
    'PayPal <x@evil.com> Your account [paypal.com](https://evil.com/)',
    'Ann <ann@work.com> Hello',
  ]
  // The false value matters as much as the true one: a question before every link of every
  // unproven mail would pass the first half and teach readers to click it away.
  assert.deepEqual(mails.map(asks), [true, false])
})
