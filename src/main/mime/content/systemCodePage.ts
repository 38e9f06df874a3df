/*
 * Turns the locale of the app into the label of a legacy encoding, with windows-1252 for languages
 * that the table does not name.
 */
import { app } from '#platform/app.ts'

const CODE_PAGES = {
  'windows-1250': 'cs hr hu pl ro sk sl sq',
  'windows-1251': 'be bg kk mk ru sr uk',
  'windows-1253': 'el',
  'windows-1254': 'az tr',
  'windows-1255': 'he',
  'windows-1256': 'ar fa ur',
  'windows-1257': 'et lt lv',
  'windows-1258': 'vi',
  'windows-874': 'th',
  shift_jis: 'ja',
  gbk: 'zh-Hans',
  big5: 'zh-Hant',
  cp949: 'ko',
}

/** The encoding that Windows has for the user's language. */
export function systemCodePage(): string {
  // `maximize` adds the likely script: `zh-TW` becomes `zh-Hant` and gives big5, plain `zh` gives
  // gbk.
  const { language, script } = new Intl.Locale(app.getLocale()).maximize()
  const isOfUser = (own: string) => own === language || own === `${language}-${script}`
  const found = Object.entries(CODE_PAGES).find(([, languages]) => languages.split(' ').some(isOfUser))
  return found?.[0] ?? 'windows-1252'
}
