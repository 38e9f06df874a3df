const words = (text: string) => text.trim().split(/\s+/)

/**
 * Compared with the whole domain, so a name below one of these is not taken for a shortener.
 */
export const URL_SHORTENERS = words(`
  bit.ly tinyurl.com t.co goo.gl ow.ly is.gd buff.ly rebrand.ly cutt.ly shorturl.at tiny.cc rb.gy t.ly s.id v.gd
  bl.ink soo.gd clck.ru qrco.de shorte.st adf.ly bit.do u.to`)

/** Where mailing services count clicks. Their links do not tell where they lead. */
export const CLICK_COUNTERS = words(`
  sendgrid.net list-manage.com mailchi.mp mandrillapp.com exacttarget.com exct.net sfmc-content.com
  hubspotlinks.com hubspotlinksstarter.com hubspotlinksfree.com hubspotemail.net sparkpostmail.com mailgun.org mailgun.net
  klclick.com klclick1.com klclick2.com klclick3.com klaviyomail.com brevo.com sendinblue.com sendibt2.com sendibt3.com
  sendibm1.com sendibm2.com sendibm3.com sendibm4.com mjt.lu createsend.com createsend1.com cmail1.com cmail2.com
  cmail19.com cmail20.com rs6.net constantcontact.com cleverreach.com emailsys1a.net emailsys1c.net emailsys2a.net
  inxserver.com inxserver.de emarsys.net srv2.de mailerlite.com mlsend.com mlsnd.com getresponse.com gr8.com aweber.com
  convertkit-mail.com convertkit-mail2.com convertkit-mail4.com activehosted.com acemlna.com acemlnb.com acemlnc.com
  acemlnd.com substack.com beehiiv.com customeriomail.com customer.io iterable.com mktoweb.com pardot.com en25.com
  newsletter2go.com mailingwork.de dmdelivery.com laposta.org laposta.nl mailcamp.nl ymlp.com sarbacane.com mailpoet.com
  ghost.io postmarkapp.com pstmrk.it intercom-mail.com intercom-clicks.com apsis.one getanewsletter.com paubox.com`)

/** What guards the mail of companies puts such links in the place of a mail's own. */
export const LINK_PROTECTIONS = words(`
  safelinks.protection.outlook.com urldefense.com urldefense.us urldefense.proofpoint.com mimecast.com mimecastprotect.com
  linkprotect.cudasvc.com secure-web.cisco.com clicktime.symantec.com clicktime.cloud.postoffice.net
  protection.sophos.com protect2.fireeye.com hornetsecurity.com ctp.trendmicro.com url.avanan.click
  protect.checkpoint.com`)

/** These lead to the address that stands in their link. */
export const FORWARDING_SITES = words(`
  google.com facebook.com instagram.com linkedin.com youtube.com slack-redir.net awstrack.me`)

/**
 * The dot belongs to each entry, because the check only asks how the domain ends. Without it
 * "work" would also match "example.network".
 */
export const SUSPICIOUS_TLDS = words(`
  .tk .ml .ga .cf .gq .xyz .top .zip .mov .click .work .loan .win .bid .stream .download .racing .review .date .faith
  .party .cricket .accountant .icu .buzz .rest .monster .cyou .cfd .sbs .bond .quest .cam .men .country`)

/**
 * The first pattern that fits names the provider. The three for Amazon take
 * "s3.eu-central-1.amazonaws.com", "bucket.s3.amazonaws.com" and
 * "bucket.s3.eu-central-1.amazonaws.com" in turn. They are consulted only for links to an HTML
 * page. None may carry the g flag, as test would then remember its position from one link to the
 * next.
 */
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

/**
 * The suffix keeps its leading dot, since its length is cut off to get the labels before it. The
 * pattern for generated names wants two words and six hex digits with at least one numeral:
 * "brave-curie-1a2b3c" fits, but "happy-little-facade" does not, although "facade" is all hex
 * letters.
 */
export const THROWAWAY_HOSTS: { suffix: string; provider: string; generatedName?: RegExp }[] = [
  { suffix: '.netlify.app', provider: 'Netlify', generatedName: /^[a-z]+-[a-z]+-(?=[a-f]*\d)[0-9a-f]{6}$/ },
  { suffix: '.vercel.app', provider: 'Vercel' },
  { suffix: '.pages.dev', provider: 'Cloudflare Pages' },
  { suffix: '.workers.dev', provider: 'Cloudflare Workers' },
  { suffix: '.glitch.me', provider: 'Glitch' },
]

/** By these a sender says that it only sells a brand. */
export const RESELLER_WORDS = words('shop store partner reseller händler fachhändler vertriebspartner')
