const FREEMAIL_DOMAINS = new Set(
  `gmail.com googlemail.com msn.com ymail.com rocketmail.com icloud.com me.com mac.com aol.com aim.com mail.com
  email.com zoho.com zohomail.com fastmail.com fastmail.fm hey.com
  proton.me protonmail.com protonmail.ch pm.me tuta.com tuta.io tutanota.com tutanota.de posteo.de posteo.net
  mailbox.org mailfence.com runbox.com startmail.com
  web.de t-online.de freenet.de arcor.de online.de mail.de vodafone.de aon.at chello.at a1.net bluewin.ch
  sunrise.ch hispeed.ch orange.fr wanadoo.fr free.fr sfr.fr laposte.net libero.it virgilio.it alice.it
  tiscali.it seznam.cz email.cz centrum.cz wp.pl o2.pl onet.pl interia.pl abv.bg mail.bg freemail.hu
  citromail.hu ukr.net i.ua mail.ru bk.ru list.ru inbox.ru rambler.ru skynet.be telenet.be ziggo.nl
  kpnmail.nl sapo.pt uol.com.br bol.com.br terra.com.br qq.com 163.com 126.com sina.com naver.com daum.net
  hanmail.net`.split(/\s+/),
)

/** Providers that run one service under many country domains. */
const FREEMAIL_LABELS = new Set(['gmx', 'hotmail', 'live', 'outlook', 'yahoo', 'yandex'])

/** Whether anybody can get an address there, so that the domain says nothing about who writes from it. */
export function isFreemailDomain(domain: string): boolean {
  const cleaned = domain.trim().toLowerCase().replace(/^@/, '')
  return FREEMAIL_DOMAINS.has(cleaned) || FREEMAIL_LABELS.has(cleaned.split('.')[0]!)
}
