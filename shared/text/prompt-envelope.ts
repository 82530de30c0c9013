/**
 * How a prompt begins that the project coordinator passes on. The person's own words follow its line "User message:";
 * the transcript shows only those.
 */
export const COORDINATOR_PROMPT_PREFIX = '[Vantrel Project Coordinator'

/** Header lines that the program put before a person's words. */
export const INJECTED_HEADER_PATTERN =
  /^(?:\[(?:Message received from coordinator|Answer from project overview|Plan first before modifying files)\][ \t]*\r?\n)+/i
