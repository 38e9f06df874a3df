import type { Translator } from '#main/sending/shared/translator.ts'
import { t } from '#pages/i18n.ts'

/** For keys that the main process chooses. */
export const translate = t as Translator
