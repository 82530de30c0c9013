/** Scripts without blanks between words. The full-text index takes a whole sentence of them for one word. */
const unspaced = String.raw`[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Thai}\p{Script=Lao}\p{Script=Khmer}\p{Script=Myanmar}]`
const sign = new RegExp(unspaced, 'gu')
const separatedSign = new RegExp(`(${unspaced}[\\[\\]]?) `, 'gu')

/** The text with each sign of such scripts as a word of its own: a word of theirs is then found as a phrase. */
export const separateSigns = (text: string): string => text.replace(sign, '$& ')

/** Undoes it, also with brackets around what was found. */
export const joinSigns = (text: string): string => text.replace(separatedSign, '$1')
