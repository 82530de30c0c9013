/**
 * Puts `newString` in the place of every `oldString` and counts them. Line ends count as equal whichever the model wrote,
 * and the file keeps its own.
 */
export function applyEdit(text: string, oldString: string, newString: string): { text: string; count: number } {
  const old = withBareEnds(oldString)
  const lines = withBareEnds(newString).split('\n')
  const usualEnd = lineEndOf(text) ?? '\n'

  let position = 0
  /** The next part of the file, given without its own line ends. */
  const next = (part: string) => {
    const start = position
    let lineStart = 0
    for (let end = part.indexOf('\n'); end >= 0; end = part.indexOf('\n', lineStart)) {
      lineStart = end + 1
      position = text.indexOf('\n', position) + 1
    }
    position += part.length - lineStart
    return text.slice(start, position)
  }
  const [before = '', ...others] = withBareEnds(text).split(old)
  const edited = [next(before)]
  for (const kept of others) edited.push(lines.join(lineEndOf(next(old)) ?? usualEnd), next(kept))
  return { text: edited.join(''), count: others.length }
}

const withBareEnds = (text: string) => text.replaceAll('\r\n', '\n')

/** The first one of a text. */
export const lineEndOf = (text: string) => /\r?\n/.exec(text)?.[0]
