import { codeInLine } from './code-in-line.ts'

/**
 * Paths and patterns such as `C:\Users\.ssh` and `\d+\.\d+` keep their backslashes, though markdown takes some for its
 * own. If a word has one before a letter or digit, all of them stand for themselves, and so do those of `(\)`, `"\"`, `C:\`
 * and ` \;`. What they would mark waits in letters that no text has, so the lexer sees no marks.
 */
export const holdBackslashes = (text: string): string =>
  text.includes('\\')
    ? text.replace(codeOrWord, (word, marks?: string) =>
        marks || !word.includes('\\')
          ? word
          : word.replace(isPathOrPattern.test(word) ? anyBackslash : loneBackslash, hold),
      )
    : text

export const releaseBackslashes = (text: string): string =>
  text.replace(/[\ufdd0-\ufdef]/g, (letter) => signs.charAt(letter.charCodeAt(0) - FIRST_LETTER))

const signs = '!"#$%&\'()*+,-./:;<=>?@[\\]^_`{|}~'
const FIRST_LETTER = 0xfdd0
const letterFor = (sign: string) => String.fromCharCode(FIRST_LETTER + signs.indexOf(sign))
/** The backslash itself stays, or `\d*\.\d*` would have emphasis. At the end of a line it would be a break. */
const hold = ([backslash = '', ...marked]: string) =>
  marked.length > 0 ? backslash + marked.map(letterFor).join('') : letterFor(backslash)

/** Chinese and Japanese words end at their punctuation. */
const codeOrWord = new RegExp(`${codeInLine.source}|(?:\\\\\\S|[^\\s\`\u3000-\u303f\uff01-\uff0f\uff1a-\uff20])+`, 'g')

/** The backslash isn't itself behind one, as in `C:\\Users`, where each is marked as such. A list may begin with `1\.a`. */
const isPathOrPattern = /(?<!\\)(?:\\\\)*\\(?:[\p{L}\d/]|(?<!^\d+\\)\.[a-z(])/iu

/** Whoever writes `C:\Users\\` has marked the last one. */
const isUnmarked = /(?<!\\)(?!\\\\(?:\*\*)?[.,:;"']*$)/.source
/** In `**C:\Users\**`, the last stars mark the path. */
const endsBold = /(?=\*\*[^*\w]*$)(?<=^\*\*[^*]+)/.source
/** With what they would mark, or at the end of a word. */
const backslashes = `${isUnmarked}\\\\+(?:${endsBold}|${/([!-/:-@[\]^-`{-~])\1*|(?<=\\\\)|$/.source})`
const behindDrive = /(?<=(?<![a-z\d])[a-z]:)/.source
const loneBackslash = new RegExp(
  `(?:${behindDrive}(?!\\\\\\\\)|(?<=(?<!\\\\)["'(])(?=\\\\["')](?![\\p{L}\\d]))|^(?=\\\\;))${backslashes}`,
  'giu',
)
/** Some models mark each underscore of a name, so that one counts as marked. */
const anyBackslash = new RegExp(`(?:${behindDrive}|(?!\\\\_(?!_)))${backslashes}`, 'gi')
