/*
 * Gives tests a `DelegateHost` that keeps in arrays what it is told, so that they can look at
 * events, result notes and warnings afterwards. The arrays are handed out themselves, not copies,
 * and go on growing while a test runs.
 */
import type { EngineHostEvent } from '../host/ipc/host-event.ts'
import type { DelegateHost } from './host.ts'
import { formatDelegateResult } from './result-note.ts'

/** A program in which each conversation has one session, `ses_` and its name. */
export function delegateHostFixture(folder: string, { isTurnActive = true } = {}) {
  const events: EngineHostEvent[] = []
  const notes: string[] = []
  const warnings: string[] = []
  let ticket = 0
  const host: DelegateHost = {
    emit: (event) => void events.push(event),
    nextTicket: () => ++ticket,
    // `ses_shown` belongs to the conversation `shown`; an empty session gives an empty name.
    conversationOf: (sessionId) => sessionId.replace(/^ses_/, ''),
    isTurnActive: () => isTurnActive,
    defaultFolder: () => folder,
    onRunCompleted: (run, result) => void notes.push(formatDelegateResult(run, result)),
    warn: (_, message) => void warnings.push(message),
  }
  /** The last one of a kind. */
  const last = <Kind extends EngineHostEvent['kind']>(kind: Kind) =>
    events.findLast((event): event is Extract<EngineHostEvent, { kind: Kind }> => event.kind === kind)
  return { host, events, notes, warnings, last, kinds: () => events.map(({ kind }) => kind) }
}
