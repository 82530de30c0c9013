import type { ModelMessage } from '#platform/engine/index.ts'
import type { HarnessSessionState } from '../core/harness-session.ts'
import { appendToolResultNote, lastUserOrToolIndex } from '../core/messages.ts'

/**
 * Notes for the model go below the newest message, and come back at that place in every later request: a note that moved
 * or vanished would void all that a provider remembers of what follows.
 */
type Notes = Pick<HarnessSessionState, 'stickyContextDeltas'>

export function addNote(state: Notes, messages: ModelMessage[], note: string): void {
  const msgIndex = lastUserOrToolIndex(messages)
  if (!note || msgIndex < 0) return
  state.stickyContextDeltas = [...state.stickyContextDeltas, { msgIndex, deltaBlock: note }]
  append(messages, msgIndex, note)
}

/** False when messages with notes are gone, so that the model no longer knows what they said. */
export function repeatNotes(state: Notes, messages: ModelMessage[]): boolean {
  const before = state.stickyContextDeltas
  state.stickyContextDeltas = before.filter(({ msgIndex }) => msgIndex < messages.length)
  for (const { msgIndex, deltaBlock } of state.stickyContextDeltas) append(messages, msgIndex, deltaBlock)
  return state.stickyContextDeltas.length === before.length
}

/** One message has taken the place of the first `count`. */
export function moveNotes(state: Notes, count: number): void {
  state.stickyContextDeltas = state.stickyContextDeltas.flatMap((note) =>
    note.msgIndex < count ? [] : [{ ...note, msgIndex: note.msgIndex - count + 1 }],
  )
}

function append(messages: ModelMessage[], index: number, note: string): void {
  const message = messages[index]
  if (message) messages[index] = appendToolResultNote(message, note)
}
