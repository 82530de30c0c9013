import { withoutReversal } from './hidden-characters.ts'

/** Texts of several lines as one that fits into a row. */

export const collapse = (text: string): string => withoutReversal(text).replace(/\s+/g, ' ').trim()

export const cutTo = (text: string, longest: number): string =>
  text.length > longest ? `${text.slice(0, longest - 1)}…` : text
