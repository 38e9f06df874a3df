const words = (text: string) => text.trim().split(/\s+/)

export const URL_SHORTENERS = words(`
  bit.ly tinyurl.com t.co goo.gl ow.ly is.gd buff.ly rebrand.ly cutt.ly shorturl.at tiny.cc rb.gy t.ly s.id v.gd
  bl.ink soo.gd clck.ru qrco.de shorte.st adf.ly bit.do u.to`)

export const SUSPICIOUS_TLDS = words(`
  .tk .ml .ga .cf .gq .xyz .top .zip .mov .click .work .loan .win .bid .stream .download .racing .review .date .faith
  .party .cricket .accountant .icu .buzz .rest .monster .cyou .cfd .sbs .bond .quest .cam .men .country`)

/** The first label is searched for in other domains, so no entry begins with an everyday word. */
export const BRAND_DOMAINS = words(`
  paypal.com venmo.com klarna.com coinbase.com jpmorganchase.com bankofamerica.com wellsfargo.com citibank.com
  sparkasse.de volksbank.de commerzbank.de deutsche-bank.de postbank.de comdirect.de targobank.de consorsbank.de
  google.com microsoft.com apple.com amazon.com facebook.com instagram.com whatsapp.com linkedin.com twitter.com
  yahoo.com netflix.com spotify.com ebay.com dhl.com fedex.com ups.com usps.com adobe.com zoom.us github.com
  docusign.com dropbox.com wetransfer.com mozilla.org icloud.com outlook.com microsoftonline.com office365.com
  googleusercontent.com googleapis.com googlemail.com amazonaws.com`)

export const CLOUD_HOSTING_PATTERNS: [pattern: RegExp, provider: string][] = [
  [/^s3[.-][\w-]+\.amazonaws\.com$/, 'Amazon S3'],
  [/\.s3\.amazonaws\.com$/, 'Amazon S3'],
  [/\.s3[.-][\w-]+\.amazonaws\.com$/, 'Amazon S3'],
  [/\.blob\.core\.windows\.net$/, 'Azure Storage'],
  [/\.web\.core\.windows\.net$/, 'Azure Storage'],
  [/(^|\.)storage\.googleapis\.com$/, 'Google Cloud Storage'],
  [/\.web\.app$/, 'Firebase'],
  [/\.r2\.dev$/, 'Cloudflare R2'],
  [/\.digitaloceanspaces\.com$/, 'DigitalOcean Spaces'],
  [/\.backblazeb2\.com$/, 'Backblaze B2'],
  [/\.netlify\.app$/, 'Netlify'],
  [/\.vercel\.app$/, 'Vercel'],
  [/\.pages\.dev$/, 'Cloudflare Pages'],
  [/\.workers\.dev$/, 'Cloudflare Workers'],
  [/\.glitch\.me$/, 'Glitch'],
]

export const THROWAWAY_HOSTS: { suffix: string; provider: string; generatedName?: RegExp }[] = [
  { suffix: '.netlify.app', provider: 'Netlify', generatedName: /^[a-z]+-[a-z]+-(?=[a-f]*\d)[0-9a-f]{6}$/ },
  { suffix: '.vercel.app', provider: 'Vercel' },
  { suffix: '.pages.dev', provider: 'Cloudflare Pages' },
  { suffix: '.workers.dev', provider: 'Cloudflare Workers' },
  { suffix: '.glitch.me', provider: 'Glitch' },
]

/** A brand's name, the words that stand for it in names and domains, and its domains that have none of them. */
const BRANDS: [name: string, tokens: string, domains?: string][] = [
  ['DHL', 'dhl deutschepost'],
  ['UPS', 'ups'],
  ['FedEx', 'fedex'],
  ['USPS', 'usps'],
  ['DPD', 'dpd'],
  ['GLS', 'gls gls-group gls-pakete'],
  ['Hermes', 'myhermes hermesworld'],
  ['Deutsche Post', 'deutschepost dhl'],
  ['Royal Mail', 'royalmail'],
  ['PayPal', 'paypal'],
  ['Sparkasse', 'sparkasse spk ksk sskm haspa'],
  ['Volksbank', 'volksbank raiffeisenbank vrbank vr'],
  ['Commerzbank', 'commerzbank'],
  ['Deutsche Bank', 'deutschebank deutsche-bank', 'db.com'],
  ['Postbank', 'postbank'],
  ['Comdirect', 'comdirect'],
  ['DKB', 'dkb'],
  ['Targobank', 'targobank'],
  ['N26', 'n26'],
  ['Wells Fargo', 'wellsfargo'],
  ['Barclays', 'barclays'],
  ['Amazon', 'amazon', 'amazonaws.com primevideo.com aws.com'],
  ['Apple', 'apple icloud itunes'],
  ['Microsoft', 'microsoft microsoftonline onedrive', 'office.com office365.com sharepointonline.com'],
  ['Google', 'google', 'youtube.com'],
  ['Netflix', 'netflix'],
  ['Spotify', 'spotify'],
  ['eBay', 'ebay'],
  ['Facebook', 'facebook', 'facebookmail.com meta.com'],
  ['Instagram', 'instagram', 'facebookmail.com'],
  ['LinkedIn', 'linkedin'],
  ['DocuSign', 'docusign'],
  ['Dropbox', 'dropbox', 'dropboxmail.com'],
  ['Coinbase', 'coinbase'],
  ['Telekom', 'telekom', 't-mobile.de'],
  ['Vodafone', 'vodafone'],
  ['ADAC', 'adac'],
  ['ÖAMTC', 'öamtc oeamtc'],
  ['ELSTER', 'elster'],
  ['IRS', 'irs'],
]

export const SENDER_BRANDS = BRANDS.map(([name, tokens, domains]) => ({
  name,
  tokens: words(tokens),
  domains: domains ? words(domains) : [],
}))

/** By these a sender says that it only sells a brand. */
export const RESELLER_WORDS = words('shop store partner reseller händler fachhändler vertriebspartner')
