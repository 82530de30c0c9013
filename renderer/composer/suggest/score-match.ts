/** Scores from here on mean that the letters are merely in order, with others between them. */
export const LOOSE_MATCH = 100

/** How well a text fits what was typed; lower is better, null is no match. */
export function scoreMatch(text: string, typed: string): number | null {
  const [candidate, query] = [comparable(text), comparable(typed.trim())]
  if (!query || candidate === query) return 0
  const excess = candidate.length - query.length
  if (candidate.startsWith(query)) return 2 + excess / 1000
  for (let at = candidate.indexOf(query); at >= 0; at = candidate.indexOf(query, at + 1)) {
    if (/[/\\._\-:#\s]/.test(candidate[at - 1]!)) return 10 + (at - 1) / 100
  }
  const place = candidate.indexOf(query)
  if (place >= 0) return 30 + place / 100
  const skipped = countSkipped(candidate, query)
  return skipped === null ? null : LOOSE_MATCH + skipped + excess / 100
}

/** Macs write an "ü" in names of files as two characters, keyboards as one. */
const comparable = (text: string) => text.normalize().toLowerCase()

/** The letters between the first and the last of the query's, when all are there in order. */
function countSkipped(candidate: string, query: string): number | null {
  let [first, last] = [-1, -1]
  for (const letter of query) {
    last = candidate.indexOf(letter, last + 1)
    if (last < 0) return null
    if (first < 0) first = last
  }
  return last - first + 1 - query.length
}

/** The best score among several texts; one that says less about the thing has a weight. */
export function bestScore(query: string, ...texts: readonly (string | readonly [text: string, weight: number])[]) {
  const scores = texts.flatMap((entry) => {
    const [text, weight] = typeof entry === 'string' ? [entry, 0] : entry
    const score = scoreMatch(text, query)
    return score === null ? [] : [score + weight]
  })
  return scores.length > 0 ? Math.min(...scores) : null
}
