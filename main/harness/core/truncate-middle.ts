const shortestWithMark = 160
const roomForMark = 96
const headShare = 0.7

/**
 * Of a prompt: what a person says of a text that they paste stands above or below it. Looking for words in megabytes would
 * hold up the windows.
 */
export const endsOfPrompt = (prompt: string): string => truncateMiddle(prompt, longestPrompt)
const longestPrompt = 20_000

/** A text of about `cap` characters, with its beginning and its end. */
export function truncateMiddle(text: string, cap: number, label = 'omitted'): string {
  if (cap <= 0 || text.length <= cap) return text
  if (cap < shortestWithMark) return cutText(text, cap)
  const kept = cap - roomForMark
  const head = Math.floor(kept * headShare)
  const tail = text.length - (kept - head)
  return `${cutText(text, head)}\n... [${label} ${tail - head} chars] ...\n${text.slice(tail).toWellFormed()}`
}

/** The beginning of a text. Half a character at its end would make some servers refuse the whole request. */
export const cutText = (text: string, length: number): string => text.slice(0, Math.max(0, length)).toWellFormed()
