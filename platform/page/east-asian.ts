/** Chinese, Japanese and Korean letters and punctuation. People put no blanks between these and what is no part of them. */
export const eastAsian = /[\p{scx=Han}\p{scx=Hira}\p{scx=Kana}\p{scx=Hang}\uff00-\uffef]/u

/** A letter that no text has. */
const JOINT = '\ue012'

/**
 * Where punctuation stands at the inner side of a mark, as in `**注意：**请`, the lexer wants a blank at the outer one.
 * It takes the mark all the same when it sees letters at both sides, so it gets them here.
 */
export const joinMarks = (text: string) =>
  text.replace(marksInText, (mark, before: string, after: string) =>
    eastAsian.test(before + after) ? JOINT + mark + JOINT : mark,
  )

export const withoutJoints = (text: string) => text.replaceAll(JOINT, '')

/** Each with the characters beside it, of which none is a blank. The star of `*.ts` is no mark. */
const marksInText = /(?<=([^\s*~\\]))(?!\*\.)(?:\*+|~~)(?=([^\s*~]))/gu
