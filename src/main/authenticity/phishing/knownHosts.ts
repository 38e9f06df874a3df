const words = (text: string) => text.trim().split(/\s+/)

export const URL_SHORTENERS = words(`
  bit.ly tinyurl.com t.co goo.gl ow.ly is.gd buff.ly rebrand.ly cutt.ly shorturl.at tiny.cc rb.gy t.ly s.id v.gd
  bl.ink soo.gd clck.ru qrco.de shorte.st adf.ly bit.do u.to`)

export const SUSPICIOUS_TLDS = words(`
  .tk .ml .ga .cf .gq .xyz .top .zip .mov .click .work .loan .win .bid .stream .download .racing .review .date .faith
  .party .cricket .accountant .icu .buzz .rest .monster .cyou .cfd .sbs .bond .quest .cam .men .country`)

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

/** By these a sender says that it only sells a brand. */
export const RESELLER_WORDS = words('shop store partner reseller händler fachhändler vertriebspartner')
