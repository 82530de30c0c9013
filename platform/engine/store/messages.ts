import { EngineError } from '../contract/common.ts'
import type { TranscriptPart } from '../contract/engine.ts'
import type { Outcome, StoredAnswer, StoredMessage, StoredPart } from '../parts.ts'
import type { Database } from './database.ts'
import type { LongMessages } from './long-messages.ts'
import type { StagedRevert } from './sessions.ts'

/**
 * Transcripts. An answer's parts have rows of their own, since they grow while the answer arrives. Of what was taken back
 * and may be put back nobody reads anything.
 */
export interface MessageStore {
  /** The whole transcript or a part of it, oldest first. Throws when a message that the part names is gone. */
  readonly read: (sessionID: string, part?: TranscriptPart) => readonly StoredMessage[]
  /** The same in portions, each read when it is asked for: a long transcript at once would hold everything else up. */
  readonly readInPortions: (sessionID: string, part?: TranscriptPart) => Generator<readonly StoredMessage[], void>
  /**
   * What the next model request is made of: the newest compaction, if any, and the messages that it left standing.
   * It is kept in memory, so it may be asked for only while no answer of the session is being written.
   */
  readonly readContext: (sessionID: string) => ContextMessages
  /** To be called when nobody is likely to ask for the session's context soon. */
  readonly releaseContext: (sessionID: string) => void
  readonly lastOutcome: (sessionID: string) => Outcome | undefined
  readonly append: (sessionID: string, message: StoredMessage) => void
  /** Replaces all of an answer but its parts. */
  readonly saveAnswer: (answer: StoredAnswer) => void
  /** Replaces an answer with its parts, whatever of it was stored before. */
  readonly saveWholeAnswer: (answer: StoredAnswer) => void
  /** Writes the part at this place of the answer, new or changed. */
  readonly savePart: (answer: StoredAnswer, index: number) => void
  /** Place of a message in its session's transcript; undefined when it isn't in it. */
  readonly place: (sessionID: string, messageID: string) => number | undefined
  /** Deletes the message and all later ones. */
  readonly deleteFrom: (sessionID: string, messageID: string) => void
}

export interface ContextMessages {
  readonly compaction?: Extract<StoredMessage, { type: 'compaction' }>
  readonly messages: readonly StoredMessage[]
}

const mostAtOnce = { messages: 200, bytes: 250_000 }

/** Contexts of this many sessions stay in memory: reading thousands of messages anew would delay every request. */
const keptContexts = 8

interface MessageRow {
  id: string
  /** Null for a long message that is known. */
  data: string | null
  part: string | null
}

export function makeMessageStore({ sql, write, afterCommit }: Database, longMessages: LongMessages): MessageStore {
  const contexts = new Map<string, { compaction?: ContextMessages['compaction']; messages: StoredMessage[] }>()

  /** The place of the first message that was taken back, unless the words stay. */
  const endOf = (sessionID: string): number => {
    const revert = sql.get`SELECT revert FROM session WHERE id = ${sessionID}`?.revert
    let staged: StagedRevert | undefined = revert ? JSON.parse(String(revert)) : undefined
    while (staged?.keepsWords) staged = staged.later
    const first = staged && sql.get`SELECT seq FROM message WHERE id = ${staged.messageID}`
    return Number(first?.seq ?? Number.MAX_SAFE_INTEGER)
  }

  const readFrom = (sessionID: string, seq: number, end = endOf(sessionID)): StoredMessage[] => {
    const known = longMessages.known()
    const rows = sql.iterate`
      SELECT message.id, part.data AS part,
        CASE WHEN message.id NOT IN (SELECT value FROM json_each(${JSON.stringify([...known.keys()])})) THEN message.data END AS data
      FROM message LEFT JOIN part ON part.message_id = message.id
      WHERE session_id = ${sessionID} AND seq >= ${seq} AND seq < ${end} ORDER BY seq, idx`
    return messagesOf(rows as Iterable<MessageRow>, (id, data) => known.get(id) ?? longMessages.read(data!))
  }

  const place: MessageStore['place'] = (sessionID, messageID) => {
    const row = sql.get`SELECT seq FROM message
      WHERE id = ${messageID} AND session_id = ${sessionID} AND seq < ${endOf(sessionID)}`
    return row && Number(row.seq)
  }

  const knownPlace = (sessionID: string, messageID: string): number => {
    const found = place(sessionID, messageID)
    if (found !== undefined) return found
    throw new EngineError({ code: 'not_found', message: `There is no message ${messageID} in this session.` })
  }

  const readInPortions: MessageStore['readInPortions'] = function* (sessionID, { after, before, last } = {}) {
    const start = after === undefined ? 0 : knownPlace(sessionID, after) + 1
    const end = before === undefined ? endOf(sessionID) : knownPlace(sessionID, before)
    let next = sql.get`SELECT min(seq) AS seq FROM (SELECT seq FROM message
      WHERE session_id = ${sessionID} AND seq >= ${start} AND seq < ${end} ORDER BY seq DESC LIMIT ${last ?? -1})`?.seq
    while (typeof next === 'number') {
      const final = sql.get`
        SELECT max(seq) AS seq FROM (SELECT seq, total(size) OVER (ORDER BY seq) - size AS before FROM (
          SELECT seq, (SELECT total(octet_length(data)) FROM part WHERE message_id = message.id) AS size FROM message
          WHERE session_id = ${sessionID} AND seq >= ${next} AND seq < ${end} ORDER BY seq LIMIT ${mostAtOnce.messages}))
        WHERE before < ${mostAtOnce.bytes}`?.seq
      if (typeof final !== 'number') return
      yield readFrom(sessionID, next, final + 1)
      next = final + 1
    }
  }

  const readStoredContext = (sessionID: string) => {
    const newest = sql.get`SELECT seq, data FROM message
      WHERE session_id = ${sessionID} AND type = 'compaction' AND seq < ${endOf(sessionID)} ORDER BY seq DESC LIMIT 1`
    if (!newest) return { messages: readFrom(sessionID, 0) }
    const compaction = JSON.parse(String(newest.data)) as Extract<StoredMessage, { type: 'compaction' }>
    const kept = compaction.keepID === undefined ? undefined : place(sessionID, compaction.keepID)
    const messages = readFrom(sessionID, kept ?? Number(newest.seq))
    return { compaction, messages: messages.filter((message) => message.type !== 'compaction') }
  }

  const dataOf = (message: StoredMessage): string =>
    message.type === 'assistant' ? JSON.stringify({ ...message, content: undefined }) : longMessages.write(message)

  const saveAnswer = (answer: StoredAnswer): void => {
    sql.run`UPDATE message SET data = ${dataOf(answer)} WHERE id = ${answer.id}`
  }
  const savePart = (answer: StoredAnswer, index: number): void => {
    sql.run`INSERT INTO part VALUES (${answer.id}, ${index}, ${JSON.stringify(answer.content[index])})
      ON CONFLICT DO UPDATE SET data = excluded.data`
  }
  const saveParts = (answer: StoredAnswer): void => {
    for (const index of answer.content.keys()) savePart(answer, index)
  }

  return {
    place,
    read: (sessionID, part) => [...readInPortions(sessionID, part)].flat(),
    readInPortions,
    readContext(sessionID) {
      const context = contexts.get(sessionID) ?? readStoredContext(sessionID)
      contexts.delete(sessionID)
      contexts.set(sessionID, context)
      if (contexts.size > keptContexts) contexts.delete(contexts.keys().next().value!)
      return context
    },
    releaseContext: (sessionID) => void contexts.delete(sessionID),
    lastOutcome(sessionID) {
      const row = sql.get`SELECT data FROM message
        WHERE session_id = ${sessionID} AND type = 'idle' AND seq < ${endOf(sessionID)} ORDER BY seq DESC LIMIT 1`
      return row && (JSON.parse(String(row.data)) as Extract<StoredMessage, { type: 'idle' }>).outcome
    },
    append(sessionID, message) {
      write(() => {
        sql.run`INSERT INTO message VALUES (${message.id}, ${sessionID},
          (SELECT coalesce(max(seq), 0) + 1 FROM message WHERE session_id = ${sessionID}),
          ${message.type}, ${dataOf(message)}, ${message.time.created})`
        if (message.type === 'assistant') saveParts(message)
      })
      afterCommit(() => {
        if (message.type === 'compaction') contexts.delete(sessionID)
        else contexts.get(sessionID)?.messages.push(message)
      })
    },
    saveAnswer,
    savePart,
    saveWholeAnswer: (answer) =>
      write(() => {
        saveAnswer(answer)
        saveParts(answer)
      }),
    deleteFrom(sessionID, messageID) {
      contexts.delete(sessionID)
      sql.run`DELETE FROM message WHERE session_id = ${sessionID}
        AND seq >= (SELECT seq FROM message WHERE id = ${messageID} AND session_id = ${sessionID})`
    },
  }
}

/** Rows come ordered by message and part, one for each part. */
function messagesOf(rows: Iterable<MessageRow>, read: (id: string, data: string | null) => StoredMessage) {
  const messages: StoredMessage[] = []
  let last: StoredMessage | undefined
  for (const { id, data, part } of rows) {
    if (last?.id !== id) {
      last = read(id, data)
      if (last.type === 'assistant') last.content = []
      messages.push(last)
    }
    if (part !== null && last.type === 'assistant') last.content.push(JSON.parse(part) as StoredPart)
  }
  return messages
}
