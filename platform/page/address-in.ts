import { eastAsian } from './east-asian.ts'

/** What belongs to the address that a text begins with, but not what ends the sentence or the quotation around it. */
export function addressIn(text: string): string {
  let end = 0
  let open = 0
  for (const [part] of text.matchAll(parts)) {
    if ('([{'.includes(part)) open++
    else if (')]}'.includes(part) && --open < 0) break // it was opened before the address
    end += part.length
  }
  while (endsSentence.test(text.charAt(end - 1))) end--
  return text.slice(0, end)
}

/** Brackets are open at the end if they belong to what follows. */
const endsSentence = /[.,;:!?…—*~|\\'‘’،؛؟।([{]/

/** Chinese and Japanese texts go on behind a letter or a sign; what follows a slash may be the address's own. */
const goesOn = `(?=${eastAsian.source})(?:(?<=[a-z\\d])|[\\p{P}\\p{S}])`
const endsInCode = "'[,;]" // as in ['https://a.b','https://c.d']
const parts = new RegExp(`[()[\\]{}]|(?:(?!${goesOn}|${endsInCode}|\\*\\*)[^\\s<>"\`“”„«»‹›()[\\]{}])+`, 'giuy')
