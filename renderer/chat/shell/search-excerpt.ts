/** So few characters before the first word that was found, it still shows on a short line. */
const BEFORE_WORD = 12
/** So many characters behind it do, too. */
const BEHIND_WORD = 20

const foundWord = /\[([^[\]]*)\]/g

/** What was said around the words that were looked for. In the excerpt these stand in brackets. */
export function aroundWords(excerpt: string): string {
  const said = withPlainCalls(excerpt.trim())
  const start = said.lastIndexOf(' ', placeOfMost(said) - BEFORE_WORD) + 1
  const text = said.slice(start).replace(foundWord, '$1')
  return (start > 0 ? `… ${text}` : text).trim()
}

/** Where most of the different words stand together: of "part 45", "part" may stand all over a text. */
function placeOfMost(said: string): number {
  const found = [...said.matchAll(foundWord)]
  const wordsFrom = ({ index: start }: RegExpExecArray) =>
    new Set(
      found
        .filter(({ index }) => index >= start && index < start + BEHIND_WORD)
        .map(([, word = '']) => word.toLowerCase()),
    ).size
  return found.toSorted((a, b) => wordsFrom(b) - wordsFrom(a))[0]?.index ?? 0
}

/** Calls of tools stand there as an agent writes them: `read {"path":"roof.md","limit":9}`. */
function withPlainCalls(text: string): string {
  const named = text.replace(/,?"(\w+)": ?/g, ' $1: ')
  return named === text ? text : named.replace(/[{}"]/g, '').replace(/\s+/g, ' ')
}
