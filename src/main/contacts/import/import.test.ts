import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { after, beforeEach, mock, test } from 'node:test'
import iconv from 'iconv-lite'
import { getAppTempDir } from '#main/attachments/AppTempDir.ts'
import type { Contact } from '#main/foundation/records/Contact.ts'
import { basicAuthorization } from '#main/integrations/httpRequest.ts'
import { app } from '#platform/app.ts'
import { askContacts as ask, clearContacts, manyContactsCsv } from '#test/contacts.ts'
import { openTestDatabase } from '#test/database.ts'
import { eventually } from '#test/pages/hands.ts'
import { startRadicale } from '#test/servers/radicale.ts'
import { startWebService, type WebRequest } from '#test/servers/webService.ts'
import { isEmailBlocked } from '../blockedCache.ts'
import { createContact, getContactByEmail } from '../store/ContactDAO.ts'
import type { CommitRequest, FetchedBook, SourceRow } from './channels.ts'
import { applyMapping, detectMapping } from './headerMapping.ts'
import { parseVcfString } from './readers/vcard.ts'

const database = openTestDatabase()
const web = await startWebService()
process.env.ZV_SIGN_IN_SERVER = web.url
mock.method(app, 'getPath', () => database.folder)
after(() => Promise.all([web.stop(), database.close()]))
beforeEach(clearContacts)

function fileOf(name: string, text: string, encoding: BufferEncoding = 'utf8'): string {
  writeFileSync(join(database.folder, name), text, encoding)
  return join(database.folder, name)
}

async function importFile(filePath: string, more: Partial<CommitRequest> = {}) {
  const parsed = await ask('contacts:parse-import-file', { filePath })
  assert.ok('preview' in parsed, JSON.stringify(parsed))
  const { format, detectedMapping: mapping } = parsed.preview
  const committed = await ask('contacts:commit-import', { filePath, format, mapping, ...more })
  assert.ok('result' in committed, JSON.stringify(committed))
  return { ...parsed.preview, ...committed.result }
}

function importBook(book: FetchedBook | { error: string }) {
  assert.ok('filePath' in book, JSON.stringify(book))
  return importFile(book.filePath)
}

/** All that an import can fill, on one line. */
function summary(contact: Contact | null): string {
  const { name, emails, company, contact_group, phone_business, phone_mobile, phone_private, links } =
    contact!
  const lists = [emails.map(({ email }) => email), links.map(({ kind, value }) => `${kind}=${value}`)]
  return [name, company, contact_group, phone_business, phone_mobile, phone_private, ...lists].join('|')
}
const ada = () => summary(getContactByEmail('ada@a.org'))

const LAYOUTS = [
  [
    'google',
    'csv',
    'Name,Given Name,Family Name,Group Membership,E-mail 1 - Value,E-mail 2 - Value,Phone 1 - Value\nAda Byron,Ada,Byron,* myContacts ::: Friends,ada@a.org,a@b.org,2',
    'Ada Byron||Friends||2||ada@a.org,a@b.org|',
  ],
  [
    'google',
    'csv',
    'First Name,Last Name,Organization Name,Labels,E-mail 1 - Value,Phone 1 - Value,Website 1 - Label\nAda,Byron,Mill,* myContacts ::: Friends,ada@a.org ::: a@b.org,2 ::: 3,Home Page',
    'Ada Byron|Mill|Friends||2||ada@a.org,a@b.org|',
  ],
  [
    'outlook-en',
    'csv',
    '\uFEFF"First Name",Last Name,E-mail Address,Business Phone,Categories\rAda,Byron,ada@a.org,1,Work;Red\r',
    'Ada Byron||Work|1|||ada@a.org|',
  ],
  [
    'outlook-en',
    'csv',
    'First Name,Last Name,Display Name,Primary Email,Secondary Email,Home Phone\nAda,Byron,Ada Byron,ada@a.org,a@b.org,3',
    'Ada Byron|||||3|ada@a.org,a@b.org|',
  ],
  [
    'outlook-de',
    'csv',
    ';;\r\nVorname;Nachname;E-Mail-Adresse;Firma;Straße privat;Telefon privat\r\n ; \r\nAda;Büron;ada@a.org;Mill, Sons, Co;Weg 1;3',
    'Ada Büron|Mill, Sons, Co||||3|ada@a.org|',
  ],
  [
    'apple',
    'tsv',
    'Full Name\tEmail 1\tOrganization\tPhone 2\nAda Byron\tada@a.org\tMill\t1',
    'Ada Byron|Mill||1|||ada@a.org|',
  ],
  [
    'linkedin',
    'csv',
    'Notes:\n"Some of the ""addresses"", you may notice, are missing."\n\nFirst Name,Last Name,URL,Email Address,Position\nAda,Byron,ada-b,ada@a.org,Boss',
    'Ada Byron||||||ada@a.org|linkedin=ada-b',
  ],
  [
    'hubspot',
    'csv',
    'sep=,\r\nFirst Name,Email,Company Name,Website\nAda,\u200Fada@a.org\u200E,Mill,a.org; t.me/ada_b',
    'Ada|Mill|||||ada@a.org|website=a.org,telegram=@ada_b',
  ],
  ['pipedrive', 'csv', 'Name,Email — Work,Phone — Home\nAda,ada@a.org,3', 'Ada|||||3|ada@a.org|'],
  ['unknown', 'csv', '\uFEFFName,E-Mail,E-Mail,constructor\nAda,ada@a.org,,', 'Ada||||||ada@a.org|'],
  ['unknown', 'csv', '\uFEFFName;E-Mail;E-Mail privat\nAda;ada@a.org;a@b.org', 'Ada||||||ada@a.org,a@b.org|'],
  ['unknown', 'csv', '\uFEFFName,Write to\nAda,ada@a.org', 'Ada||||||ada@a.org|'],
  [
    'unknown',
    'csv',
    '\uFEFFName;E-Mail;Emergency contact mobile;Telefon Notfall;Téléphone d’urgence;Acil telefon;Handy\nAda;ada@a.org;6;7;8;9;2',
    'Ada||||2||ada@a.org|',
  ],
  ...[
    'Name;E-Mail;Telefon;Mobil;Gruppe',
    'Name;E-mail;Téléphone;Portable;Groupe',
    'Name;E-mail;Numer telefonu;Telefon komórkowy;Grupa',
    'Name;E-mail;Телефон;Мобільний;Група',
  ].map(
    columns =>
      ['unknown', 'csv', `\uFEFF${columns}\nAda;ada@a.org;1;2;Choir`, 'Ada||Choir|1|2||ada@a.org|'] as const,
  ),
  ...[
    'Nom;Prénom;Courriel',
    'Cognome;Nome;Indirizzo e-mail',
    'Příjmení;Jméno;E-mailová adresa',
    'Sukunimi;Etunimi;Sähköposti',
    'Прізвище;Ім’я;Електронна пошта',
  ].map(
    columns =>
      ['unknown', 'csv', `\uFEFF${columns}\nByron;Ada;ada@a.org`, 'Ada Byron||||||ada@a.org|'] as const,
  ),
  ['unknown', 'txt', '\uFEFFDisplay Name\tE-Mail\tHandy\r\nŻółć\tada@a.org\t2', 'Żółć||||2||ada@a.org|'],
  [
    'ldif',
    'ldif',
    'version: 1\n\ndn: cn=x\ncn:: QWRhIELDvHJvbg==\ngivenName: Ada\nsn: Büron\nmail: ada@\n a.org\nmail: a@b.org\no: Mill',
    'Ada Büron|Mill|||||ada@a.org,a@b.org|',
  ],
  [
    'native',
    'vcf',
    `\uFEFFBEGIN:VCARD\nN;CHARSET=ISO-8859-1;ENCODING=QUOTED-PRINTABLE:B=FC=\nron;Ada\nORG:A\\;B;Sales\nitem1.EMAIL:ada@a.org\nEMAIL:2@a.org\nEMAIL:3@a.org\nEMAIL:4@a.org\nTEL;CELL;WORK:2\nTEL:1\nTEL;VALUE=uri;TYPE="voice,home":tel:3\nPHOTO:a\n b\nX-SOCIALPROFILE;type=twitter:ada\nURL:http\\://a.org\nEND:VCARD\nBEGIN:VCARD\nFN:Cut off`,
    'Ada Büron|A;B||1|2|3|ada@a.org,2@a.org,3@a.org,4@a.org|x=ada,website=http://a.org',
  ],
  [
    'native',
    'vcf',
    'BEGIN:VCARD\nFN:Ada\nEMAIL;type=HOME:old@a.org\ngroup1.EMAIL;type=WORK;type=pref:ada@a.org\nTEL;type=WORK;type=FAX:9\nTEL;type=WORK:1\nEND:VCARD',
    'Ada|||1|||ada@a.org,old@a.org|',
  ],
] as const

for (const [layout, extension, text, expected] of LAYOUTS) {
  test(`a ${extension} file in the layout "${layout}" imports`, async () => {
    // As Outlook writes it on Windows, and Excel as "Unicode Text".
    const encodings: Record<string, BufferEncoding> = { 'outlook-de': 'latin1', unknown: 'utf16le' }
    const file = fileOf(`book.${extension}`, text, encodings[layout])
    const { detectedFormat, totalRows } = await importFile(file)
    assert.deepEqual([detectedFormat, totalRows, ada()], [layout, 1, expected])
  })
}

test('a file without Unicode has the charset that its cards name, or that of the user’s Windows', async t => {
  const locale = t.mock.method(app, 'getLocale')
  for (const [language, charset, name, extension, text] of [
    ['he-IL', 'windows-1255', 'דנה כהן', 'csv', 'Name,Email\nדנה כהן,ada@a.org'],
    ['ja-JP', 'shift_jis', '田中 表', 'csv', `Name,Email\n田中 表,ada@a.org\n${'表,\n'.repeat(40_000)}`],
    ['pl', 'windows-1250', 'Łukasz', 'txt', 'Name\tEmail\nŁukasz\tada@a.org'],
    [
      'de-DE',
      'windows-1255',
      'דנה',
      'vcf',
      'BEGIN:VCARD\nN;CHARSET=windows-1255:;דנה\nEMAIL:ada@a.org\nEND:VCARD',
    ],
  ] as const) {
    clearContacts()
    locale.mock.mockImplementation(() => language)
    const file = fileOf(`old.${extension}`, '')
    writeFileSync(file, iconv.encode(text, charset))
    await importFile(file)
    assert.equal(getContactByEmail('ada@a.org')?.name, name)
  }
})

test('a card that was folded inside a character keeps its text', async () => {
  const folded = `BEGIN:VCARD\r\nFN:${'B\xc3\r\n \xbcron '.repeat(9_000)}\r\nEMAIL:ada@a.org\r\nEND:VCARD\r\n`
  await importFile(fileOf('folded.vcf', folded, 'latin1'))
  assert.ok(getContactByEmail('ada@a.org')!.name === 'Büron '.repeat(9_000).trim())
})

test('a card gives its name in the order in which it is said, also where the parts of it come first', () => {
  for (const [parts, said] of [
    ['Byron;Ada;Augusta;Dr.;', 'Dr. Ada Augusta Byron'],
    ['Nagy;János;;;', 'Nagy János'],
    ['田中;太郎;;;', '田中太郎'],
  ])
    assert.equal(
      parseVcfString(`BEGIN:VCARD\nN:${parts}\nFN:${said}\nEMAIL:a@a.org\nEND:VCARD`)[0]!.name,
      said,
    )
})

test('a name is joined from its parts, and never said twice', () => {
  const cases: [SourceRow, string][] = [
    [{ Name: 'Mum', 'Given Name': 'Mum' }, 'Mum'],
    [{ cn: 'Ada', displayname: 'Ada Byron', sn: 'Byron' }, 'Ada Byron'],
    [{ 'First Name': 'Van', 'Last Name': 'Van Dyke' }, 'Van Van Dyke'],
    [{ Vorname: 'Ada', Name: 'Byron' }, 'Ada Byron'],
    [{ Nachname: 'Byron', Vorname: 'Ada' }, 'Ada Byron'],
  ]
  for (const [row, name] of cases)
    assert.equal(applyMapping(row, Object.fromEntries(Object.keys(row).map(key => [key, 'name']))).name, name)
})

test('lists of clubs, schools and offices give first name and surname, however they name and order them', () => {
  const cases: [header: string, row: string, name: string][] = [
    ['Surname;Name', 'Farrugia;Theresa', 'Theresa Farrugia'],
    ['Surname;First names', 'Farrugia;Theresa Maria', 'Theresa Maria Farrugia'],
    ['Last;First', 'Farrugia;Theresa', 'Theresa Farrugia'],
    ['last_name;first_name', 'Farrugia;Theresa', 'Theresa Farrugia'],
    ['Last, First', 'Farrugia, Theresa', 'Theresa Farrugia'],
    ['SN;Member name;Last contact', '1;Theresa Farrugia;May', 'Theresa Farrugia'],
    ['Name;Vorname(n)', 'Huber;Anna', 'Anna Huber'],
    ['Vor- und Zuname', 'Anna Huber', 'Anna Huber'],
    ['Nach- und Vorname', 'Huber Anna', 'Anna Huber'],
    ['For- og efternavn', 'Anna Berg', 'Anna Berg'],
    ['Nom et prénom', 'Dupont Anne', 'Anne Dupont'],
    ['Cognome;Nome', 'Rossi;Anna', 'Anna Rossi'],
    ['Apellido paterno;Apellido materno;Nombre', 'García;Márquez;Ana', 'Ana García Márquez'],
    ['Apellidos y nombre', 'García Márquez Ana', 'García Márquez Ana'],
    ['Achternaam;Tussenvoegsel;Voornaam', 'Berg;van der;Anna', 'Anna van der Berg'],
    ['Imię i nazwisko', 'Anna Nowak', 'Anna Nowak'],
    ['Vezetéknév;Keresztnév', 'Nagy;János', 'Nagy János'],
    ['Teilnehmer*in Nachname;Teilnehmer*in Vorname', 'Huber;Anna', 'Anna Huber'],
    ['Teilnehmer Nachname;Vorname', 'Huber;Anna', 'Anna Huber'],
    ['Guest last name;Guest first name', 'Berg;Anna', 'Anna Berg'],
    ['Full legal name;Emergency contact first name', 'Anna Berg;Ola', 'Anna Berg'],
    ['Buyer last name;Buyer first name;Attendee first name', 'Berg;Anna;Ola', 'Anna Berg'],
    ['Buyer last name;Last name;First name', 'Hansen;Berg;Anna', 'Anna Berg'],
  ]
  for (const [header, row, name] of cases) {
    const columns = header.split(';')
    const cells = Object.fromEntries(row.split(';').map((cell, at) => [columns[at], cell]))
    assert.equal(applyMapping(cells, detectMapping(columns).mapping).name, name, header)
  }
})

test('a file that is none of its kind is refused', async () => {
  for (const [name, error] of Object.entries({
    'a.csv': 'CSV file has no header row',
    'a.VCF': 'No VCARD entries found in file',
    'a.ldif': 'No LDIF entries found in file',
    'a.xls': 'Unsupported file extension: .xls',
  }))
    assert.deepEqual(await ask('contacts:parse-import-file', { filePath: fileOf(name, '\n') }), { error })
})

test('an export imports as the same contacts, and another program reads the vCards', async () => {
  const name = `Byron; "Ada" \\n ${'é😀'.repeat(30)}`
  const full = createContact({
    email: 'ada@a.org',
    name,
    company: 'Mill, Sons; Co',
    contact_group: 'Friends, old',
    phone_business: '1,2',
    phone_mobile: '+49 151',
    additional_emails: [{ email: 'ada@work.org', type: 'work' }],
    links: [
      { kind: 'website', value: 'https://a.org/' },
      { kind: 'discord', value: 'ada' },
    ],
  })
  createContact({ email: 'bob@b.org' })
  const [csv, vcf] = [(await ask('contacts:export-csv', {}))!, (await ask('contacts:export-vcf', {}))!]
  for (const file of [vcf, csv]) {
    clearContacts()
    assert.equal((await importFile(file)).created, 2)
    assert.deepEqual([ada(), getContactByEmail('bob@b.org')!.name], [summary(full), ''])
  }
  assert.equal(getContactByEmail('ada@a.org')!.emails[1]!.type, 'work')
  const script =
    'import sys, json, vobject; print(json.dumps([[c.fn.value, c.email.value] for c in vobject.readComponents(open(sys.argv[1], encoding="utf8"))]))'
  const read = JSON.parse(execFileSync('/usr/bin/python3', ['-c', script, vcf], { encoding: 'utf8' }))
  assert.deepEqual(read, [
    ['bob@b.org', 'bob@b.org'],
    [name, 'ada@a.org'],
  ])
})

test('broken rows are reported by number, the others come in, and a second import doubles nobody', async () => {
  createContact({ email: 'gone@a.org', is_blocked: true, is_deleted: true })
  assert.ok(!isEmailBlocked('gone@a.org'))
  const file = fileOf(
    'a.csv',
    'name,email\n"Ada\nByron",ada@a.org\nNobody,\nBad,bad\nTwin,ADA@a.org\n,gone@a.org',
  )
  const { skipped, created, undeleted } = await importFile(file)
  assert.deepEqual(
    skipped.map(({ rowIndex, reason }) => `${rowIndex} ${reason}`),
    ['1 no_email', '2 invalid_email', '3 duplicate_in_file'],
  )
  assert.deepEqual([created, undeleted, isEmailBlocked('gone@a.org')], [1, 1, true])
  assert.deepEqual([(await importFile(file)).updated, await ask('contacts:count')], [2, 2])
})

test('a contact whose first address is missing or is none comes in by the next one', async () => {
  for (const [extension, text] of [
    ['csv', 'Name,Email,Email 2\nAda,,ada@a.org'],
    ['csv', 'Name,Email,Email 2,Email 3\nAda,/O=MILL/CN=ADA,ada@a.org,a@b.org'],
    ['vcf', 'BEGIN:VCARD\nFN:Ada\nEMAIL:n/a\nEMAIL:ada@a.org\nEND:VCARD'],
  ] as const) {
    clearContacts()
    const { created, skipped } = await importFile(fileOf(`book.${extension}`, text))
    assert.deepEqual([created, skipped, getContactByEmail('ada@a.org')?.name], [1, [], 'Ada'], text)
  }
})

test('people who share an address stay two, and one who has no other is refused', async () => {
  const cardOf = (name: string, ...emails: string[]) =>
    ['BEGIN:VCARD', `FN:${name}`, ...emails.map(email => `EMAIL:${email}`), 'END:VCARD', ''].join('\r\n')
  const cards = [
    cardOf('Anna', 'anna@a.org', 'family@a.org'),
    cardOf('Bob', 'family@a.org', 'bob@a.org'),
    cardOf('Cleo', 'bob@a.org'),
  ]
  for (const [rows, ...counts] of [
    [cards, 2, 0, 1],
    [cards, 0, 2, 1],
    [[cards[1]], 0, 1, 0],
    [['BEGIN:VCARD\r\nFN:Ben\r\nTEL:1\r\nEMAIL:family@a.org\r\nEND:VCARD\r\n'], 0, 0, 1],
  ] as const) {
    const result = await importFile(fileOf('family.vcf', rows.join('')))
    assert.deepEqual([result.created, result.updated, result.skipped.length], counts)
    const people = ['anna@a.org', 'bob@a.org'].map(email => summary(getContactByEmail(email)))
    assert.deepEqual(people, ['Anna||||||anna@a.org,family@a.org|', 'Bob||||||bob@a.org|'])
  }

  clearContacts()
  const sharedFirst = [
    cardOf('Anna', 'family@a.org', 'anna@a.org'),
    cardOf('Bob', 'family@a.org', 'bob@a.org'),
  ]
  await importFile(fileOf('family.vcf', sharedFirst.join('')))
  const people = ['anna@a.org', 'bob@a.org'].map(email => summary(getContactByEmail(email)))
  assert.deepEqual(people, ['Anna||||||family@a.org,anna@a.org|', 'Bob||||||bob@a.org|'])
})

test('a selection counts within the preview, and an aborted import says what it kept', async () => {
  const file = fileOf('a.csv', manyContactsCsv(3_000))
  assert.equal(
    (await importFile(file, { selectedIndexes: [0, 2], selectAllBeyondPreview: false })).created,
    2,
  )
  assert.equal((await importFile(file, { selectedIndexes: [1] })).created, 2_501)
  clearContacts()
  const running = importFile(fileOf('a.csv', manyContactsCsv(30_000)), { sessionId: 's' })
  await eventually(() => getContactByEmail('p0@example.org'), 'the first batch')
  assert.deepEqual(await ask('contacts:abort-import', { sessionId: 's' }), { ok: true })
  const { aborted, created } = await running
  assert.ok(aborted && created < 30_000)
  assert.equal(await ask('contacts:count'), created)
})

test('Google: every page is fetched, and a refusal leaves no file', async () => {
  const person = {
    names: [{ displayName: ' ', givenName: 'Ada', familyName: 'Byron' }],
    emailAddresses: [{ value: 'a@b.org' }, { value: 'ada@a.org', metadata: { primary: true } }],
    phoneNumbers: [
      { value: '2', type: 'Mobile' },
      { value: '1', type: 'mobile' },
    ],
  }
  web.routes['GET /v1/people/me/connections'] = ({ headers, query }) => {
    if (!query.has('pageToken')) return { connections: [{}], nextPageToken: 'next' }
    return headers.authorization === 'Bearer good' ? { connections: [person] } : 403
  }
  assert.deepEqual(await ask('contacts:cloud:fetch-google', { accessToken: 'bad' }), {
    error: 'People API HTTP 403',
  })
  assert.deepEqual(readdirSync(getAppTempDir('contact-imports')), [])
  assert.equal(
    (await importBook(await ask('contacts:cloud:fetch-google', { accessToken: 'good' }))).totalRows,
    1,
  )
  assert.equal(ada(), 'Ada Byron|||1|2||ada@a.org,a@b.org|')
})

test('Microsoft: the next page is followed, but never to another host', async () => {
  const fetchBook = () => ask('contacts:cloud:fetch-microsoft', { accessToken: 'good' })
  web.routes['GET /v1.0/me/contacts'] = () => ({ '@odata.nextLink': `${web.url}/next` })
  web.routes['GET /next'] = () => ({
    value: [
      {
        displayName: 'Ada',
        emailAddresses: [{ address: '/O=MILL/CN=ADA' }, { address: 'ada@a.org' }],
        homePhones: [' ', '3'],
        companyName: null,
      },
    ],
  })
  await importBook(await fetchBook())
  assert.equal(ada(), 'Ada|||||3|ada@a.org|')
  web.routes['GET /next'] = () => 401
  assert.deepEqual(await fetchBook(), { error: 'Microsoft Graph HTTP 401' })
  web.routes['GET /next'] = () => ({ '@odata.nextLink': 'https://evil.example/next' })
  assert.deepEqual(await fetchBook(), { error: 'Microsoft Graph: unexpected next page at evil.example' })
})

test('iCloud: a CardDAV server gives its cards in batches, and refuses a wrong password', async t => {
  const radicale = await startRadicale()
  t.after(() => radicale.stop())
  const send = (
    method: string,
    path: string,
    body: string,
    headers = { authorization: basicAuthorization('alice', 'secret') } as Record<string, string>,
  ) => fetch(radicale.url + path, { method, body, headers })
  const cards = Array.from(
    { length: 60 },
    (_, n) =>
      `BEGIN:VCARD\r\nVERSION:3.0\r\nUID:${n}\r\nFN:Ada & Bö\r\nN:;;;;\r\nEMAIL:ada${n || ''}@a.org\r\nEND:VCARD\r\n`,
  )
  assert.ok((await send('PUT', 'alice/card/', cards.join(''))).ok)
  // Only the paths are Apple's own.
  const relayTo =
    (path: string) =>
    async ({ route, body, headers }: WebRequest) => {
      const answer = await send(route.split(' ')[0]!, path, body, {
        authorization: headers.authorization!,
        depth: String(headers.depth),
      })
      return answer.ok ? (await answer.text()).replace('>/alice/<', '>/alice/principal/<') : answer.status
    }
  web.routes['PROPFIND /'] = relayTo('')
  for (const method of ['PROPFIND', 'REPORT'])
    web.routes[`${method} /alice/carddavhome/card/`] = relayTo('alice/card/')

  const fetchBook = (appPassword: string) =>
    ask('contacts:cloud:fetch-icloud', { appleId: 'alice', appPassword })
  assert.deepEqual(await fetchBook('wrong'), { error: 'Invalid Apple ID or app-specific password' })
  assert.equal((await importBook(await fetchBook('secret'))).created, 60)
  assert.equal(web.to('REPORT /alice/carddavhome/card/').length, 2)
  assert.equal(ada(), 'Ada & Bö||||||ada@a.org|')
})
