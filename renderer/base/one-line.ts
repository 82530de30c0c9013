import { withoutReversal } from './hidden-characters.ts'

/** Texts of several lines as one that fits into a row. */

export const collapse = (text: string): string => withoutReversal(text).replace(/\s+/g, ' ').trim()

/** Markdown as one line. Only marks that can't be meant go: names and addresses stay as they are. */
export const collapseMarkdown = (markdown: string): string =>
  collapse(markdown.replace(/^[ \t]*```\w*|`/gm, '').replace(/\*\*([^*]+)\*\*/g, '$1'))

/** An emoji isn't cut in two. */
export const cutTo = (text: string, longest: number): string =>
  text.length > longest ? `${text.slice(0, longest - 1).replace(/[\ud800-\udbff]$/, '')}…` : text

/** "a.ts, b.ts, c.ts and 10 more". */
export function inShort(names: readonly string[]): string {
  const others = names.length - MOST_NAMED
  return names.slice(0, MOST_NAMED).join(', ') + (others > 0 ? ` and ${others} more` : '')
}

/** So many names are read at a glance. */
export const MOST_NAMED = 3
