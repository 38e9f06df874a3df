// The brands that phishing borrows most, each with the domains that are its own.

export interface Brand {
  /**
   * What a warning calls the brand. Domains are compared with the tokens and domains, so this can
   * hold spaces and capitals, as "Bank of America" does beside its token "bankofamerica".
   */
  name: string
  /** How domains and senders spell it. Each is taken for the brand's own name under every suffix. */
  tokens: string[]
  /** Its further domains. */
  domains: string[]
  /** Hundreds of independent members put their town beside the name. */
  isRegional: boolean
  /** Companies name their own servers after it. */
  isTool: boolean
}

/**
 * The trim matters for lists in template literals: white space at either end would otherwise
 * become an empty entry.
 */
const words = (text: string) => text.trim().split(/\s+/)

/**
 * Shared by the Microsoft and Outlook rows, which differ in that only Outlook is a tool. An entry
 * covers what lies below it, so "live.com" takes in "login.live.com". A place rented below a
 * hosting service, such as "microsoft.github.io", has to be written in full, because isDomainOf
 * accepts those by exact match alone.
 */
const MICROSOFT = `microsoft.com office.com office.net office365.com live.com outlook.com hotmail.com msn.com
  sharepoint.com sharepointonline.com microsoftonline.com microsoftonline-p.com windows.com windows.net azure.com
  azurewebsites.net onenote.com onedrive.com skype.com bing.com aka.ms 1drv.ms cloud.microsoft mail.microsoft
  office365-mail.com microsoft365.com dynamics.com msftauth.net visualstudio.com microsoftrewards.com outlookmobile.com
  asp.net microsoft.github.io`
/**
 * The bare "google" at the end is a top-level domain. It makes "blog.google" the brand's own,
 * since that ends with ".google".
 */
const GOOGLE = `google.com googlemail.com gmail.com youtube.com googleusercontent.com googleapis.com gstatic.com
  withgoogle.com googleblog.com google-analytics.com googletagmanager.com goo.gl g.co googlegroups.com googleadservices.com
  blogger.com android.com google.github.io golang.org google`
/**
 * Three rows share this list, so a link that shows "instagram.com" and leads to "fb.me" stays
 * within one brand in isOfSameBrand.
 */
const META = `meta.com metamail.com facebookmail.com fb.com fb.me fbcdn.net messenger.com instagram.com cdninstagram.com
  whatsapp.com whatsapp.net facebook.com wa.me facebook.github.io`

/**
 * Row order decides which brand is named, as the lookups take the first match: a borrowed
 * "deutschepost" is reported as DHL, whose row comes before Deutsche Post. A token already covers
 * its name under each ordinary suffix, so "klarna.com" needs no entry among the domains. Tokens
 * under five letters, such as "dkb", count only as a whole part of a label, and those under six
 * are not searched for slips. A row with a kind but no further domains must hold undefined in
 * third place.
 */
const TABLE: [name: string, tokens: string, domains?: string, kind?: 'regional' | 'tool'][] = [
  ['PayPal', 'paypal', 'paypalobjects.com paypal-communication.com paypal-corp.com paypal.me xoom.com'],
  ['Venmo', 'venmo'],
  ['Klarna', 'klarna', 'klarnaservices.com'],
  ['Coinbase', 'coinbase'],
  ['JPMorgan Chase', 'jpmorganchase jpmorgan', 'chase.com jpmorganonline.com'],
  ['Bank of America', 'bankofamerica', 'bofa.com'],
  ['Wells Fargo', 'wellsfargo', 'wellsfargorewards.com'],
  ['Citibank', 'citibank', 'citi.com citibankonline.com'],
  ['Barclays', 'barclays barclaycard', 'barclaycardus.com'],
  ['Sparkasse', 'sparkasse spk ksk sskm haspa', 's-online.de s-direkt-mail.de starmoney.de', 'regional'],
  ['Volksbank', 'volksbank raiffeisenbank vrbank vr', 'vr.de atruvia.de fiducia.de', 'regional'],
  ['Commerzbank', 'commerzbank'],
  ['Deutsche Bank', 'deutschebank deutsche-bank', 'db.com'],
  ['Postbank', 'postbank'],
  ['Comdirect', 'comdirect'],
  ['DKB', 'dkb'],
  ['Targobank', 'targobank'],
  ['Consorsbank', 'consorsbank'],
  ['N26', 'n26'],
  ['Google', 'google', GOOGLE],
  ['Microsoft', 'microsoft microsoftonline onedrive office365', MICROSOFT],
  ['Outlook', 'outlook', MICROSOFT, 'tool'],
  [
    'Apple',
    'apple icloud itunes',
    'me.com mac.com mzstatic.com cdn-apple.com apple.news applemusic.com apple.github.io',
  ],
  [
    'Amazon',
    'amazon',
    `amazonaws.com aws.com primevideo.com amazonses.com awstrack.me ssl-images-amazon.com media-amazon.com amzn.to
      amzn.eu a.co audible.com audible.de kindle.com amazon-presse.de aboutamazon.com aboutamazon.de amazonpay.com
      amazonappservices.com amazonwebservices.com`,
  ],
  ['Facebook', 'facebook', META],
  ['Instagram', 'instagram', META],
  ['WhatsApp', 'whatsapp', META],
  ['LinkedIn', 'linkedin', 'lnkd.in licdn.com'],
  ['Twitter', 'twitter', 'x.com t.co twimg.com twitter.github.io'],
  ['Yahoo', 'yahoo', 'yahoodns.net yimg.com yahoomail.com yahooinc.com yahoo-inc.com'],
  ['Netflix', 'netflix', 'nflxext.com nflxso.net netflix.github.io'],
  ['Spotify', 'spotify', 'scdn.co spotify.link spotify.github.io'],
  ['eBay', 'ebay', 'ebay-kleinanzeigen.de ebaystatic.com ebayimg.com'],
  ['DHL', 'dhl deutschepost', 'dhl-news.com dpdhl.com dhl'],
  ['Deutsche Post', 'deutschepost dhl'],
  ['FedEx', 'fedex'],
  ['UPS', 'ups'],
  ['USPS', 'usps'],
  ['DPD', 'dpd'],
  ['GLS', 'gls gls-group gls-pakete'],
  ['Hermes', 'myhermes hermesworld'],
  ['Royal Mail', 'royalmail'],
  [
    'Adobe',
    'adobe',
    'adobelogin.com adobesign.com echosign.com behance.net typekit.com adobe.github.io',
    'tool',
  ],
  ['Zoom', 'zoom', 'zoomgov.com', 'tool'],
  ['GitHub', 'github', 'githubapp.com githubassets.com githubusercontent.com', 'tool'],
  ['DocuSign', 'docusign', undefined, 'tool'],
  [
    'Dropbox',
    'dropbox',
    'dropboxmail.com dropboxusercontent.com db.tt hellosign.com dropbox.github.io',
    'tool',
  ],
  ['WeTransfer', 'wetransfer', 'we.tl', 'tool'],
  ['Mozilla', 'mozilla', 'firefox.com thunderbird.net mozillaonline.com mozilla.github.io'],
  ['Telekom', 'telekom', 't-mobile.de t-online.de telekom-dienste.de magenta.de'],
  ['Vodafone', 'vodafone', 'vodafonemail.de'],
  ['ADAC', 'adac'],
  ['ÖAMTC', 'öamtc oeamtc'],
  ['ELSTER', 'elster'],
  ['IRS', 'irs'],
]

/**
 * The default also applies to a written undefined, as in the DocuSign row, which becomes one
 * token, no domains and isTool. Without the check for an empty text, words would return a list
 * with one empty domain instead of an empty list. A row has one kind at most, so isRegional and
 * isTool are never both true.
 */
export const BRANDS: Brand[] = TABLE.map(([name, tokens, domains = '', kind]) => ({
  name,
  tokens: words(tokens),
  domains: domains ? words(domains) : [],
  isRegional: kind === 'regional',
  isTool: kind === 'tool',
}))
