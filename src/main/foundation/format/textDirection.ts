const RIGHT_TO_LEFT = String.raw`[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufefc]`
const HAS = new RegExp(RIGHT_TO_LEFT)
const BEGINS = new RegExp(String.raw`^\P{L}*${RIGHT_TO_LEFT}`, 'u')

export const hasRightToLeft = (text: string): boolean => HAS.test(text)

/** Whether its first letter is one of those that run to the left, which decides for a line. */
export const beginsRightToLeft = (text: string): boolean => BEGINS.test(text)
