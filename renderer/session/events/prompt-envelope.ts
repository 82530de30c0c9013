/**
 * How a prompt begins that the project coordinator passes on. The person's own words follow its line "User message:";
 * the transcript shows only those.
 */
const COORDINATOR_PROMPT_PREFIX = '[Vantrel Project Coordinator'

/** Header lines that the program put before a person's words. */
const INJECTED_HEADER_PATTERN =
  /^(?:\[(?:Message received from coordinator|Answer from project overview|Plan first before modifying files)\][ \t]*\r?\n)+/i

/** Envelopes lie in envelopes, but not endlessly. */
const MOST_ENVELOPES = 4

const ownWords = [/(?:\r?\n){2}User message:[ \t]?/, /\r?\nUser message:[ \t]?/]

/** What the person wrote, without what the program put before it. */
export function stripPromptEnvelope(prompt: string): string {
  let words = prompt
  for (let opened = 0; opened < MOST_ENVELOPES; opened++) {
    const length = envelopeLength(words.trimStart())
    if (length === 0) break
    words = words.trimStart().slice(length)
  }
  return words
}

function envelopeLength(prompt: string): number {
  if (!prompt.startsWith(COORDINATOR_PROMPT_PREFIX)) return INJECTED_HEADER_PATTERN.exec(prompt)?.[0].length ?? 0
  const found = ownWords.map((pattern) => pattern.exec(prompt)).find((match) => match !== null)
  return found ? found.index + found[0].length : 0
}
