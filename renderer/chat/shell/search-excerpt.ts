/** So few characters before the first word that was found, it still shows on a short line. */
const BEFORE_WORD = 12

const foundWord = /\[([^[\]]*)\]/g

/** What was said around the words that were looked for. In the excerpt these stand in brackets. */
export function aroundWords(excerpt: string): string {
  const said = withPlainCalls(excerpt.trim())
  const start = said.lastIndexOf(' ', said.search(foundWord) - BEFORE_WORD) + 1
  const text = said.slice(start).replace(foundWord, '$1')
  return (start > 0 ? `… ${text}` : text).trim()
}

/** Calls of tools stand there as an agent writes them: `read {"path":"roof.md","limit":9}`. */
function withPlainCalls(text: string): string {
  const named = text.replace(/,?"(\w+)": ?/g, ' $1: ')
  return named === text ? text : named.replace(/[{}"]/g, '').replace(/\s+/g, ' ')
}
