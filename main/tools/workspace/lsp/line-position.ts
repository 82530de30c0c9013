export interface LinePosition {
  /** In the text. */
  readonly offset: number
  readonly line: number
  readonly column: number
}

/** The line itself first. Models count lines, and are often off by one or two. */
const linesSearched = [0, -1, 1, -2, 2]

/** Where something stands that a model names by its line and, if it is wise, by its name. */
export function resolveLinePosition(
  text: string,
  { line = 1, character, symbol = '' }: { line?: number; character?: number; symbol?: string },
): LinePosition {
  const lines = text.split('\n')
  const target = Math.min(Math.max(Math.floor(line) || 1, 1), lines.length)
  const at = (number: number, index: number): LinePosition => {
    const before = lines.slice(0, number - 1).reduce((length, each) => length + each.length + 1, 0)
    return { offset: before + index, line: number, column: index + 1 }
  }

  const name = symbol.trim()
  const wholeWord = wordPattern(name)
  for (const find of name ? [(each: string) => each.search(wholeWord), (each: string) => each.indexOf(name)] : []) {
    for (const number of linesSearched.map((distance) => target + distance)) {
      const index = find(lines[number - 1] ?? '')
      if (index >= 0) return at(number, index)
    }
  }

  const here = lines[target - 1] ?? ''
  if (character !== undefined && character >= 1) return at(target, Math.min(Math.floor(character) - 1, here.length))
  return at(target, Math.max(here.search(/[A-Za-z_$]/), 0))
}

/** Finds a name that isn't part of a longer one. */
export const wordPattern = (name: string) => new RegExp(`(?<![\\w$])${RegExp.escape(name)}(?![\\w$])`)
