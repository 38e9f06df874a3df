// The words by which mail programs introduce quoted history, in about twenty languages. Entries are patterns,
// separated by "|", in lower case and mostly both with and without their accents.

function anyOf(...lines: string[]): string {
  // The group keeps the alternatives together, so that an anchor or a word edge put beside the
  // result applies to each of them and not just to the outermost. Entries are not escaped: a
  // literal dot has to be written as `\\.`.
  return `(?:${lines.join('|')})`
}

/**
 * Without the `u` and `g` flags, a word edge knows only ASCII letters, digits and the underscore,
 * and `test` keeps no position between calls. An accent inside a word, as in "février", does no
 * harm. One at its end hides the edge before a space, so "napisał" is found through
 * WRITE_VERB_NONASCII_RE.
 */
function wholeWords(...lines: string[]): RegExp {
  return new RegExp(`\\b${anyOf(...lines)}\\b`, 'i')
}

/**
 * Nested optional tails accept each usual length: "sep", "sept" and "september" match, while
 * "septem" fails at the word edge. "may" and "mars" are ordinary words too, so a match is a hint
 * of a date and no proof.
 */
export const MONTH_NAMES_RE = wholeWords(
  'jan(?:uary)?|feb(?:ruary)?|mar(?:ch)?|apr(?:il)?|may|june?|july?|aug(?:ust)?|sep(?:t(?:ember)?)?|oct(?:ober)?',
  'nov(?:ember)?|dec(?:ember)?|januar|februar|maerz|märz|marz|mai|juni|juli|oktober|dezember',
  'janvier|fevrier|février|mars|avril|juin|juillet|aout|août|septembre|octobre|novembre|decembre|décembre',
  'enero|febrero|marzo|abril|mayo|junio|julio|agosto|septiembre|octubre|noviembre|diciembre',
  'gennaio|febbraio|aprile|maggio|giugno|luglio|settembre|ottobre|dicembre',
  'janeiro|fevereiro|marco|março|maio|junho|julho|setembro|outubro|novembro|dezembro',
)

/**
 * Kept as a string, so that both patterns below can take the whole group as one alternative among
 * their own.
 */
const WRITE_VERBS = anyOf(
  'wrote|schrieb|geschrieben|gesendet|sent|escribio|escribió|escreveu|ha scritto|scrisse|schreef|skrev',
  'napisal|napisala|napsal|napsala|napisał|kirjoitti|irta|írta|scris|antwortete|respondio|respondeu|répondit',
)
export const WRITE_VERB_RE = wholeWords(WRITE_VERBS, 'enviou|odpisał|odpowiedział|reply|replied')
/**
 * Leaves out "reply" and "replied", which are common in ordinary sentences. A word added to
 * WRITE_VERBS reaches this pattern too.
 */
export const WRITE_VERB_RE_STRONG = wholeWords(WRITE_VERBS, 'repondit|ecrit')
/**
 * "odpisa" also finds "odpisał", because "ł" is no ASCII letter and the word edge falls right
 * before it. In "odpisal" that edge is missing, which is why this form has its own entry.
 */
export const RESPONSE_VERB_RE = wholeWords(
  'antwortete|repondit|respondit|respondio|respondeu|odpisa|odpisal|odpowiedział',
)
/** Stems, as a word edge knows only ASCII letters. */
export const WRITE_VERB_NONASCII_RE = /написа|yazd[ıi]|napisał/i

const LEAD_WORDS = anyOf(
  'am|le|el|il|em|op|den|w dniu|en fecha|en date|en el|au|on|no dia|denna|denne|aux|um|po|w|dnia|o',
)
/**
 * Skips quote marks, dashes and spaces before the first letter or digit. In "> On 3 May" it passes
 * "> " and takes "On"; "Once" fails, as no word edge follows "on" or "o". The `u` flag is needed
 * for `\p{L}`.
 */
export const LEAD_WORD_AT_START_RE = new RegExp(`^[^\\p{L}\\p{N}]*${LEAD_WORDS}\\b`, 'iu')

/**
 * The colon, ASCII or full-width, must follow the verb directly. At most 40 characters may stand
 * between the preposition and the verb, which keeps the two close together and bounds the search
 * from each starting point.
 */
export const CJK_HISTORY_RE = /[於于在].{0,40}(?:寫道|写道|寫到|写到|說|说)[:：]/

/**
 * A string for building larger patterns. It holds words as short as "a", "to" and "do", so whoever
 * uses it must add the anchor and the colon, or ordinary text will match. Given a colon behind it,
 * "enviado el:" first tries "enviado", fails, and goes on to "enviado el".
 */
export const HEADER_LABELS_PATTERN = anyOf(
  'from|de la|de|von|para|to|an|a|cc|bcc|reply-to|antwort an|betreff|subject|datum|date|sent|gesendet',
  'envoye|envoyee|enviado|enviada|enviado el|enviada el|envoye le|del|da|oggetto|object|objet|data|fecha|kopie',
  'incipit|destinatario|destinataire|komu|předmět|predmet|od|fra|dato|emne|til|kopi|asunto',
  'lähettäjä|lahettaja|päiväys|paivays|aihe|vastaanottaja|kopio',
  'feladó|felado|tárgy|targy|címzett|cimzett|másolat|masolat|van|aan|onderwerp|temat|do|dw|assunto',
  'subiect|către|catre|från|fran|ämne|amne|till|kopia|kimden|tarih|konu|kime|bilgi',
  'от|дата|тема|до|копие|від|кому|копія|件名|差出人|送信者|受信者|发件人|收件人|发送时间|发送日期|回复至',
)

/**
 * Latin labels stand here without accents only, so "från" has to be folded to "fran" before it is
 * found whole. The list is separate from HEADER_LABELS_PATTERN: a label added to one does not
 * reach the other.
 */
export const SENDER_LABELS_PATTERN = anyOf(
  'from|von|de|de la|da|van|od|fra|fran|lahettaja|felado|kimden|gonderen|от|від|发件人|寄件者|差出人|送信者',
)

/**
 * Also expects folded text: "ämne" is found only as "amne".
 */
export const SUBJECT_LABELS_PATTERN = anyOf(
  'subject|betreff|objet|oggetto|asunto|assunto|subiect|onderwerp|temat|predmet|emne|amne|aihe|targy|konu',
  'тема|относно|主题|主題|主旨|件名',
)

/** How people say that their answers stand between the lines of the mail below, or are marked there. */
export const ANSWERS_BELOW_RE = new RegExp(
  anyOf(
    `\\b${anyOf(
      'below|in-?line|in (?:red|blue|green|yellow|bold|colou?r)|highlighted|my (?:answers|comments|remarks|replies|responses)',
      'unten|untenstehend|s\\. ?u|im text|in (?:rot|blau|grun|gelb|farbe)|markierte?[nrs]?|meine (?:antworten|anmerkungen|kommentare)',
      'ci-dessous|plus bas|en (?:rouge|bleu|vert|jaune|gras|couleur)|surlignee?s?|mes (?:reponses|commentaires|remarques)',
      'abajo|a continuacion|en (?:rojo|azul|verde|amarillo|negrita)|resaltad[oa]s?|mis (?:respuestas|comentarios)',
      'abaixo|em (?:vermelho|azul|verde|amarelo|negrito)|minhas respostas|meus comentarios',
      'qui sotto|di seguito|in (?:rosso|blu|verde|giallo|grassetto)|evidenziat[aeio]|mie risposte|miei commenti',
      'hieronder|onderstaand|in (?:het )?(?:rood|blauw|groen|geel)|mijn (?:antwoorden|opmerkingen)',
      'nedenfor|nedenunder|nedan|(?:i|med) (?:r[oø]d?t|r[oø]tt|blatt?)|min[ea] (?:svar|kommentarer)',
      'alempana|punaisella|sinisella|vihrealla|vastaukseni|kommenttini',
      'ponizej|na (?:czerwono|niebiesko|zielono)|moje (?:odpowiedzi|uwagi|komentarze)',
      'nize|cervene|cervenou|modre|modrou|m(?:oj)?e (?:odpovedi|poznamky|komentare)',
      'alabb|lejjebb|pirossal|kekkel|valaszaim|mai jos|(?:cu|in) (?:rosu|albastru|verde)|raspunsurile mele',
      'asag[iı]da|k[iı]rm[iı]z[iı]|yan[iı]tlar[iı]m|cevaplar[iı]m',
    )}\\b`,
    'нижче|червоним|синім|моі (?:відповіді|коментарі)|по-долу|в червено|моите (?:отговори|коментари)',
    'ниже|красным|синим|мои (?:ответы|комментарии)|红色|紅色|红字|赤字',
  ),
)

/**
 * Has neither anchor nor `i` flag: a phrase is found anywhere in a line, but the line must be in
 * lower case already. Lower-casing "İ" gives an "i" with a combining dot, U+0307, which the
 * Turkish entry therefore allows.
 */
export const DIVIDER_PHRASE_RE = new RegExp(
  anyOf(
    "forwarded message|original message|message d'origine|message dorig|message transfere|message transféré",
    'weitergeleitete nachricht|mensaje original|messaggio inoltrato|messaggio originale|initial message',
    'reponse originale|réponse originale|originalnachricht|trasmissione originale|препратено съобщение',
    'přeposlaná zpráva|preposlana zprava|videresendt besked|videresendt melding',
    'edelleenlähetetty viesti|edelleenlahetetty viesti|továbbított üzenet|tovabbitott uzenet|doorgestuurd bericht',
    'wiadomość przekazana|wiadomosc przekazana|mensagem encaminhada|mesaj redirecționat|mesaj redirectionat',
    'vidarebefordrat meddelande|i\\u0307?letilen mesaj|переслане повідомлення',
    '轉發郵件|转发的邮件|轉寄郵件|原始郵件|回复的邮件|回覆的郵件|reenvio|reenviado|per message|per correo',
  ),
)

/**
 * Expects lower case, and for most Latin phrases no accents. Stems with open endings use `\w*` in
 * Latin script but `\S*` in Cyrillic, where `\w` matches no letter. "đ" and "ł" have no
 * decomposition in Unicode, so both spellings are accepted.
 */
export const FORWARD_PHRASE_RE = new RegExp(
  anyOf(
    'forwarded message|forwarding messages|weitergeleiteten? (?:nachricht|email|e-mail|mail)|weiterleitung von',
    'message transmis|mail transfere|message transfere|message reexpedie|courriel transfere',
    'mensaje redirigido|mensaje reenviado|messaggio inoltrato|doorgestuurd bericht|mensagem (?:re)?encaminhada',
    'preposlana sprava|preposlan\\w* zprav|proslije[dđ]ena poruka|przes[lł]ana dalej',
    'przekaz\\w* wiadomosc|wiadomosc\\w* przekaz|tovabbitott (?:uzenet|level)|mesaj redirectionat',
    'vidarebefordra(?:t|de) (?:meddelande|brev)|videresendt (?:besked|meddelelse|melding|e-post)',
    '(?:valitetty|edelleenlahetetty) viesti|iletilmis mesaj|iletilen (?:mesaj|ileti)',
    'пересылаемое сообщение|(?:перенаправленн|переадресован)\\S* сообщени|перенаправлене повідомлення',
    'препратено (?:съобщение|писмо)|переслан\\S* (?:повідомлення|лист|сообщени)',
    'メッセージを転送|転送メッセージ|转发信息|轉發郵件|转发的邮件|轉寄郵件|转发邮件',
  ),
)
/**
 * The digit is what tells this line from prose: "forwarded by sales on 3" matches, "forwarded by
 * sales on monday" does not.
 */
export const NOTES_FORWARD_RE = /^(?:forwarded by .+ on|weitergeleitet von .+ am) \d/
/**
 * Anchored only at the start: dashes before the phrase must be gone already, while those behind it
 * do not matter.
 */
export const FORWARD_END_RE = new RegExp(
  `^${anyOf(
    'end (?:of )?forwarded message|ende der weitergeleiteten nachricht|ende weitergeleitete nachricht',
    'fin du message transfere|конец пересылаемого сообщения',
  )}`,
)

/**
 * Needs folded lower-case text, as "ursprungliche" shows. The apostrophe in "message d'origine"
 * may be missing, but a curly one does not match.
 */
export const ORIGINAL_MESSAGE_PHRASE_RE = new RegExp(
  anyOf(
    'original message|ursprungliche (?:nachricht|mail|mitteilung)|original-?nachricht|original meddelelse',
    "message d'?origine|mensaje original|messaggio originale|oorspronkelijk bericht|mensagem original",
    'ursprungligt meddelande|originalmeddelande|oprindelig meddelelse|opprinnelig melding|alkuperainen viesti',
    'wiadomosc oryginalna|oryginalna wiadomosc|puvodni zprava|eredeti uzenet|mesaj original|orijinal mesaj',
    'ozgun ileti|исходное сообщение|оригинално съобщение|оригінальне повідомлення|原始郵件|原始邮件',
    'الرسالة الأصلية',
  ),
)

/**
 * Takes a subject in lower case without leading space. "fwd [2]: plan" matches up to the colon.
 * The required colon keeps short entries apart from words: "i think: yes" fails at the "t".
 */
export const FORWARD_SUBJECT_PREFIX_RE =
  /^(?:fwd?|wg|tr|rv|enc|i|doorst|vs|videresend|vb|vl|pd|tov|ilt|redir\.|转发)\s*(?:\[\d+\]\s*)?[:：]/

/** The sentence that Apple Mail writes above a forwarded message. */
export const APPLE_FORWARD_DIVIDERS = [
  'Begin forwarded message:',
  'Anfang der weitergeleiteten Nachricht:',
  'Anfang der weitergeleiteten E-Mail:',
  'Début du message réexpédié :',
  'Début du message transféré :',
  'Inicio del mensaje reenviado:',
  'Inizio messaggio inoltrato:',
  'Início da mensagem encaminhada:',
  'Início da mensagem reencaminhada:',
  'Begin doorgestuurd bericht:',
  'Start på videresendt besked:',
  'Videresendt melding:',
  'Vidarebefordrat mejl:',
  'Välitetty viesti alkaa:',
  'Początek przekazywanej wiadomości:',
  'Začátek přeposílané zprávy:',
  'Začiatok preposlanej správy:',
  'Započni proslijeđenu poruku:',
  'Továbbított levél kezdete:',
  'Începe mesajul redirecționat:',
  'İleti başlangıcı:',
  'Начало переадресованного сообщения:',
  'Початок листа, що пересилається:',
  '转发的邮件：',
  '開始轉寄郵件：',
  '転送されたメッセージ:',
]
