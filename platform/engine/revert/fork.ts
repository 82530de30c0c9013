import type { SessionInfo } from '../contract/records.ts'
import { newID } from '../ids.ts'
import { endAnswer } from '../store/end-answer.ts'
import type { EngineStore } from '../store/store.ts'

/**
 * A root session with the same past, or with what stands before one of its messages. What is still being answered counts as
 * interrupted there.
 */
export function forkSession(store: EngineStore, session: SessionInfo, before?: string): SessionInfo {
  const { canPutBack: _, parentID: __, undone: ___, unclearFiles: ____, ...rest } = session
  const now = Date.now()
  const fork: SessionInfo = { ...rest, id: newID('ses'), time: { created: now, updated: now } }
  store.write(() => {
    store.sessions.add(fork)
    const ids = new Map<string, string>()
    for (const message of store.transcript.read(session.id, { before })) {
      const copy = { ...message, id: newID('msg') }
      ids.set(message.id, copy.id)
      if (copy.type === 'compaction' && copy.keepID !== undefined) copy.keepID = ids.get(copy.keepID)
      store.transcript.append(fork.id, copy)
      if (copy.type === 'assistant') endAnswer(store, copy, { finish: 'interrupted', reason: 'Interrupted.' })
    }
    // The original session works on with these files, so the fork can't take its changes back. Nor can it know of what was
    // taken back there, and may be put back.
    const undone = store.sessions.stagedRevert(session.id)?.messageID
    const ends = [before, undone].filter((id) => id !== undefined).toSorted()
    store.fileChanges.copyNames(session.id, fork.id, ids, ends[0])
  })
  return fork
}
