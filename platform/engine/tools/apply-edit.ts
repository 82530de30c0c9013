import { TextDiff } from 'effect'

/**
 * Puts `newString` in the place of every `oldString` and counts them. Where that is nowhere, signs that look alike count as
 * equal: no model writes the blanks that a word processor has put behind short words.
 */
export function applyEdit(text: string, oldString: string, newString: string): Edited {
  const exact = replaceEvery(text, oldString, newString)
  if (exact.count > 0) return exact
  return spellingsOf(oldString, text).reduce((edited: Edited, spelling) => {
    const { count, text } = replaceEvery(edited.text, spelling, keepSigns(spelling, oldString, newString))
    return { text, count: edited.count + count }
  }, exact)
}

interface Edited {
  readonly text: string
  readonly count: number
}

/** Line ends count as equal whichever the model wrote, and the file keeps its own. */
function replaceEvery(text: string, oldString: string, newString: string): Edited {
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

/** How a text stands in the file, if it does so with other signs. */
function spellingsOf(wanted: string, text: string): readonly string[] {
  const [old, bare] = [plain(withBareEnds(wanted)), withBareEnds(text)]
  const found = new Set<string>()
  const searched = plain(bare)
  for (let at = searched.indexOf(old); old && at >= 0; at = searched.indexOf(old, at + old.length)) {
    found.add(bare.slice(at, at + old.length))
  }
  // In code a quotation mark that the model has made up is a mistake.
  return [...found].filter((spelling) => plain(spelling) !== spelling)
}

/** A text with the signs of a keyboard in place of those that look like them. Each character stays one. */
export const plain = (text: string) =>
  text
    .replace(/[\u00A0\u2007\u2009\u202F]/g, ' ')
    .replace(/[“”„‟«»]/g, '"')
    .replace(/[‘’‚‛]/g, "'")
    .replace(/[‐‑–—−]/g, '-')

/** The new text, with the file's signs in all that the model hasn't changed. */
function keepSigns(spelling: string, oldString: string, newString: string): string {
  const [old = [], wanted = []] = [oldString, newString].map((text) => withBareEnds(text).split(/(?=\s)|(?<=\s)|\b/))
  let place = 0
  return TextDiff.diff(old, wanted)
    .map(({ _tag, items }) => {
      const text = items.join('')
      if (_tag === 'Insert') return text
      place += text.length
      return _tag === 'Equal' ? spelling.slice(place - text.length, place) : ''
    })
    .join('')
}

const withBareEnds = (text: string) => text.replaceAll('\r\n', '\n')

/** The first one of a text. */
export const lineEndOf = (text: string) => /\r?\n/.exec(text)?.[0]
