import type { StoredMessage } from '../parts.ts'
import type { Database } from './database.ts'
import type { LongMessages } from './long-messages.ts'

/** Messages that were accepted and wait for the point at which they may join the transcript. */
export interface Inbox {
  /** Oldest first. */
  readonly waiting: (sessionID: string) => readonly WaitingMessage[]
  readonly add: (sessionID: string, waiting: WaitingMessage) => void
  readonly remove: (sessionID: string, messageID: string) => void
  readonly wantsAnswer: (sessionID: string) => boolean
  /** Whether a person has said something that wants an answer. */
  readonly hasPrompt: (sessionID: string) => boolean
  /** What waits now will join the transcript, but no longer asks for an answer. */
  readonly expectNoAnswer: (sessionID: string) => void
}

export interface WaitingMessage {
  readonly message: Extract<StoredMessage, { type: 'user' | 'synthetic' | 'location-switched' }>
  /** Whether the message wants an answer. */
  readonly resume: boolean
}

export function makeInbox({ sql }: Database, longMessages: LongMessages): Inbox {
  return {
    waiting(sessionID) {
      const known = longMessages.known()
      const dataOf = (id: string) => String(sql.get`SELECT data FROM inbox WHERE id = ${id}`?.data)
      return sql.all`SELECT id, resume FROM inbox WHERE session_id = ${sessionID} ORDER BY id`.map((row) => {
        const id = String(row.id)
        const message = (known.get(id) ?? longMessages.read(dataOf(id))) as WaitingMessage['message']
        return { message, resume: row.resume === 1 }
      })
    },
    add: (sessionID, { message, resume }) =>
      void sql.run`INSERT INTO inbox (id, session_id, type, data, resume) VALUES
        (${message.id}, ${sessionID}, ${message.type}, ${longMessages.write(message)}, ${resume ? 1 : 0})`,
    remove: (sessionID, messageID) =>
      void sql.run`DELETE FROM inbox WHERE session_id = ${sessionID} AND id = ${messageID}`,
    wantsAnswer: (sessionID) =>
      sql.get`SELECT 1 FROM inbox WHERE session_id = ${sessionID} AND resume = 1` !== undefined,
    hasPrompt: (sessionID) =>
      sql.get`SELECT 1 FROM inbox WHERE session_id = ${sessionID} AND resume = 1 AND type = 'user'` !== undefined,
    expectNoAnswer: (sessionID) => void sql.run`UPDATE inbox SET resume = 0 WHERE session_id = ${sessionID}`,
  }
}
