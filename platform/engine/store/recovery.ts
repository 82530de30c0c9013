import { newID } from '../ids.ts'
import type { Ending } from '../parts.ts'
import { isDamage } from './damaged-database.ts'
import { endAnswer } from './end-answer.ts'
import type { EngineStore } from './store.ts'

const reason = 'Interrupted by a restart.'

/**
 * Brings sessions to rest that were running when the engine was cut off. Their turns aren't resumed: nobody knows
 * how far the tools had come.
 */
export function recoverSessions(store: EngineStore): void {
  for (const sessionID of store.sessions.running()) {
    try {
      store.write(() => {
        const answer = store.transcript.read(sessionID).findLast((message) => message.type === 'assistant')
        if (answer) endAnswer(store, answer, { finish: 'interrupted', error: { message: reason }, reason })
        joinWaiting(store, sessionID)
        endExecution(store, sessionID, { outcome: 'interrupted', error: { message: reason } })
      })
    } catch (error) {
      if (!isDamage(error)) throw error
      // All others can still be used.
      console.error(`The session ${sessionID} is damaged, so its end could not be noted.`, error)
      store.sessions.setRunning(sessionID, false)
    }
  }
}

/** Moves what still waits into the transcript, where the next turn finds it. */
export function joinWaiting(store: EngineStore, sessionID: string): void {
  store.write(() => {
    for (const { message } of store.inbox.waiting(sessionID)) {
      store.inbox.remove(sessionID, message.id)
      store.transcript.append(sessionID, message)
    }
  })
}

export function endExecution(store: EngineStore, sessionID: string, ending: Ending): void {
  const now = Date.now()
  store.write(() => {
    store.transcript.append(sessionID, {
      type: 'idle',
      id: newID('msg'),
      ...ending,
      time: { created: now, completed: now },
    })
    store.sessions.setRunning(sessionID, false)
  })
}
