// Column names stand here as `normalizeHeaderKey` writes them.

/** For each layout, the columns of each target. Of two layouts that fit equally well, the earlier one wins. */
export const FORMAT_MAPS: Record<string, Record<string, string[]>> = {
  native: {
    name: ['name'],
    email: ['email'],
    ignore: ['emails_json', 'links_json'],
    company: ['company'],
    contact_group: ['contact_group'],
    phone_business: ['phone_business'],
    phone_mobile: ['phone_mobile'],
    phone_private: ['phone_private'],
    'link:linkedin': ['linkedin_url'],
    'link:x': ['twitter_url'],
    'link:facebook': ['facebook_url'],
    'link:instagram': ['instagram_url'],
    'link:github': ['github_url'],
  },
  google: {
    name: ['name', 'given name', 'family name', 'first name', 'last name'],
    email: ['e-mail 1 - value'],
    email2: ['e-mail 2 - value'],
    email3: ['e-mail 3 - value'],
    email4: ['e-mail 4 - value'],
    company: ['organization 1 - name', 'organization name'],
    phone_mobile: ['phone 1 - value'],
    phone_business: ['phone 2 - value'],
    phone_private: ['phone 3 - value'],
    contact_group: ['group membership', 'labels'],
    link: ['website 1 - value', 'website 2 - value', 'website 3 - value'],
  },
  'outlook-en': {
    name: ['first name', 'last name', 'full name'],
    email: ['e-mail address', 'email address'],
    email2: ['e-mail 2 address'],
    email3: ['e-mail 3 address'],
    company: ['company'],
    phone_business: ['business phone'],
    phone_mobile: ['mobile phone'],
    phone_private: ['home phone'],
    contact_group: ['categories'],
    link: ['web page', 'personal web page'],
  },
  'outlook-de': {
    name: ['vorname', 'nachname'],
    email: ['e-mail-adresse'],
    email2: ['e-mail 2: adresse'],
    email3: ['e-mail 3: adresse'],
    company: ['firma'],
    phone_business: ['telefon geschäftlich'],
    phone_mobile: ['mobiltelefon'],
    phone_private: ['telefon privat'],
    contact_group: ['kategorien'],
    link: ['webseite', 'persönliche webseite'],
  },
  apple: {
    name: ['name', 'full name'],
    email: ['email', 'email 1'],
    email2: ['email 2'],
    email3: ['email 3'],
    company: ['organization'],
    phone_mobile: ['phone', 'phone 1'],
    phone_business: ['phone 2'],
    phone_private: ['phone 3'],
  },
  linkedin: {
    name: ['first name', 'last name'],
    'link:linkedin': ['url'],
    email: ['email address'],
    company: ['company'],
    ignore: ['position', 'connected on'],
  },
  hubspot: {
    name: ['first name', 'last name'],
    email: ['email'],
    phone_business: ['phone number'],
    phone_mobile: ['mobile phone number'],
    company: ['company name'],
    ignore: ['job title'],
    link: ['website'],
    'link:linkedin': ['linkedin bio'],
    'link:x': ['twitter username'],
  },
  pipedrive: {
    name: ['name', 'first name', 'last name'],
    email: ['email', 'email — work'],
    email2: ['email — home'],
    email3: ['email — other'],
    phone_mobile: ['phone', 'phone — mobile'],
    phone_business: ['phone — work'],
    phone_private: ['phone — home'],
    company: ['organization'],
  },
  ldif: {
    name: ['cn', 'displayname', 'givenname', 'sn'],
    email: ['mail'],
    email2: ['mozillasecondemail'],
    company: ['o', 'organization'],
    phone_business: ['telephonenumber'],
    phone_mobile: ['mobile'],
    phone_private: ['homephone'],
  },
}

/** The words that columns for people's names consist of, in all languages of the app, by the part of the name. */
const NAME_WORDS = {
  given:
    /^(first|(first|given|fore|christian)names?|(vor|ruf)namen?|pr[eé]noms?|(voor|roep)na(am|men)|fornavne?|förnamn|tilltalsnamn|etunim(i|et)|imi(ę|ona)|prenume(le)?)$/,
  /** Dutch registers list "van der" by itself. */
  infix: /^(tussen|voor)voegsels?$/,
  /** A first name beside a surname, and otherwise the whole name or a surname. */
  any: /^(cn|(full|display)?names?|navn|namn|naam|nimi|név|nom|nome|nombres?|nume(le)?|jméno|adı?|име|им.|ім.я)$/,
  /** Hungarian first names stay behind the surname. */
  surname:
    /^(last|surnames?|(last|family)names?|(nach|zu|familien)namen?|achterna(am|men)|efternavn|etternavn|efternamn|sukunimi|cognome|apellidos?|apelidos?|sobrenomes?|nazwisk[oa]|příjmení|(vezeték|család|kereszt|utó)név|soyadı?|фамилия|прізвище)$/,
}
const FILLER =
  /^(and|und|u|et|e|y|i|og|och|en|ja|a|ve|și|şi|és|и|та|de|[sn]|famille|familie|família|complet[oa]?|propri?o|próprio|křestní|pila|primer|segundo|paterno|materno)$/

export type NamePart = keyof typeof NAME_WORDS

const PERSON =
  /^(attendee|buyer|donor|employee|guest|participant|passenger|patient|registrant|(?:full )?legal|gast|kunden?|mitglied|(?:ansprechpartner|besteller|käufer|mitarbeiter|teilnehmer)\S*|deelnemer|deltager|deltaker) (?=.*na[amv])/

/** Which person a name column is about, such as the buyer; undefined where the header does not say. */
export const personIn = (header: string): string | undefined => PERSON.exec(header)?.[1]

/** Which parts of a name a column says it holds, in its order, such as "Last, First" or "Nom et prénom"; none for others. */
export function namePartsOf(header: string): NamePart[] {
  const words = header
    .replace(/^(contact|member|player|student|pupil|parent|customer|client|billing) (?=.*name)/, '')
    .replace(PERSON, '')
    // "Vor- und Nachname", "För- och efternamn".
    .replace(/^(vor|voor|f[oö]r|etu)-/, 'firstname ')
    .replace(/^(nach|zu)-/, 'surname ')
    .replace(/\b(first|given|christian|last|family|full|display)[ _]name/g, '$1name')
    .replace(/(apellido) ?[12]$/, '$1')
    .split(/[^\p{L}'’ʼ]+/u)
    .filter(word => word && !FILLER.test(word))
  const parts = words.map(word =>
    (Object.keys(NAME_WORDS) as NamePart[]).find(part => NAME_WORDS[part].test(word)),
  )
  return parts.every(part => part !== undefined) ? parts : []
}

/** For the columns that the layout does not name; the first match counts. */
export const FUZZY_RULES: [pattern: RegExp, target: string][] = [
  // Whom to call in an emergency is somebody else.
  [
    /emerg[eê]n|\bice\b|notf[aä]ll|urgen[cțz]|nood(?!z)|n[øö]d(?!v)|hätä|alarmow|wypadk|nouz|vészh|\bacil\b|спеш|екстрен/,
    'ignore',
  ],
  [/^(primary )?(email|e-?mail)\s*(address)?\s*1?$/, 'email'],
  [/^(email|e-?mail)\s*(address)?\s*2$|^secondary email$/, 'email2'],
  [/^(email|e-?mail)\s*(address)?\s*3$/, 'email3'],
  [/^(email|e-?mail)\s*(address)?\s*4$/, 'email4'],
  [/^(email|e-?mail)\s*(address)?\s*5$/, 'email5'],
  [/linkedin/, 'link:linkedin'],
  [/\bxing\b/, 'link:xing'],
  [/twitter|\bx\.com\b/, 'link:x'],
  [/facebook/, 'link:facebook'],
  [/instagram/, 'link:instagram'],
  [/\bthreads\b/, 'link:threads'],
  [/bluesky|\bbsky\b/, 'link:bluesky'],
  [/github/, 'link:github'],
  [/hugging\s*face/, 'link:huggingface'],
  [/youtube/, 'link:youtube'],
  [/tiktok/, 'link:tiktok'],
  [/twitch/, 'link:twitch'],
  [/pinterest/, 'link:pinterest'],
  [/reddit/, 'link:reddit'],
  [/snapchat/, 'link:snapchat'],
  [/\bmedium\b/, 'link:medium'],
  [/substack/, 'link:substack'],
  [/behance/, 'link:behance'],
  [/dribbble/, 'link:dribbble'],
  [/vimeo/, 'link:vimeo'],
  [/soundcloud/, 'link:soundcloud'],
  [/whats\s*app/, 'link:whatsapp'],
  [/telegram/, 'link:telegram'],
  [/^signal\b/, 'link:signal'],
  [/threema/, 'link:threema'],
  [/^matrix\b/, 'link:matrix'],
  [/discord/, 'link:discord'],
  [/^(web\s*site|web\s*page|webseite|homepage|url)\b(?!.* (type|label)$)/, 'link'],
  [/business.*phone|phone.*business|work.*phone|gesch.ftlich/, 'phone_business'],
  [/mobile|cell|handy|mobiltelefon/, 'phone_mobile'],
  [/home.*phone|private.*phone|privat/, 'phone_private'],
  [/^(org|organization|company|firma)$/, 'company'],
  [/^(group|kategorien|categories|tag)/, 'contact_group'],
  // The same words in the languages of the app.
  [
    /^((adresse?|adres|adresă de|indirizzo|endereço de|dirección de) )?(e-?mail|mail|e-?posta?|courriel|correo( electrónico)?|posta elettronica|correio eletr[óô]nico|sähköposti|електронна (пошта|поща)|имейл)(ová)?[- ]?(adress?e?|adres[ai]?|osoite|cím|адрес)?$/,
    'email',
  ],
  [/mobil|mobiel|m[oó]v[ei]l|portable|celular|komórk|matkapuhelin|^cep\b|мобил|мобіл/, 'phone_mobile'],
  [
    /^(kotipuh|hjemmetel|ev tel|otthoni tel|домаш\S+ тел)|t[eé]l.*(dom|thuis|casa|acas|hem$|resid|personnel)/,
    'phone_private',
  ],
  [/^phone( number)?$|tel[eé]foo?n|t[eé]l[eé]phone|^t[eé]l\b|^tlf\b|puhelin|телефон/, 'phone_business'],
  [/^(gr[ou]p+[aeo]?|groep|ryhmä|csoport|skupina|група)$/, 'contact_group'],
]
