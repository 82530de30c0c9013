/**
 * The kit keeps its own texts short: each has a number of words that it may have. A longer one is shown all the same, and
 * the console tells the developer.
 */

const warned = new Set<string>()

/** Returns whether a text keeps to its budget. */
export function warnWordBudget(component: string, field: string, text: string | undefined, budget: number): boolean {
  const words = countWords(text ?? '')
  if (words <= budget) return true
  warnUiKit(component, `${field} has ${words} words, the budget is ${budget}: "${text}"`)
  return false
}

/** Prints a warning, once for as long as the page lives, and returns it. */
export function warnUiKit(component: string, text: string): string {
  const message = `[@vantrelinc/ui] ${component}: ${text}`
  const isPage = (globalThis as { process?: unknown }).process === undefined
  if (isPage && !warned.has(message)) console.warn(message)
  warned.add(message)
  return message
}

/** Pieces without a letter or digit, such as a dash, are no words. */
export const countWords = (text: string): number =>
  text.split(/\s+/).filter((piece) => /[\p{L}\p{N}]/u.test(piece)).length
