import type { AppMessage } from './transcript.ts'

/**
 * A conversation that began without an account goes on in it once the person has signed in. The cloud has only what was
 * said since: what stands before that in the transcript that is `known` here belongs in front of it.
 */
export function joinBeginning(fromCloud: readonly AppMessage[], known: readonly AppMessage[]): readonly AppMessage[] {
  const [first] = fromCloud
  if (first?.role !== 'user') return fromCloud
  const place = known.findIndex(({ role, text }) => role === 'user' && text.trim() === first.text.trim())
  return place > 0 ? [...known.slice(0, place), ...fromCloud] : fromCloud
}
