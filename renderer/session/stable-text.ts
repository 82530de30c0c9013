/**
 * The text without a last line that is only the beginning of a Markdown block: a bullet, hashes, a number. While more
 * text comes, that line would jump from one form to another.
 */
export function stableStreamingPrefix(text: string): string {
  const lineStart = text.lastIndexOf('\n') + 1
  return loneMarker.test(text.slice(lineStart)) ? text.slice(0, lineStart) : text
}

const loneMarker = /^[ \t]*(?:[-*+]+|={1,3}|#{1,6}|`{1,2}|~{1,2}|\d{1,3}[.)])[ \t]*\r?$/
