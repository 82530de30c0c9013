import type { AnswerPiece, EngineParts, StoredAnswer, StoredCall, StoredPart } from '../parts.ts'
import type { EngineStore } from '../store/store.ts'

/** What a crash may cost of a text that is arriving. */
const writeEveryMs = 250

/** Takes an answer in as it arrives: into its record, to disk and out as events. */
export interface AnswerWriter {
  readonly receive: (piece: AnswerPiece) => void
  /** Stores what has arrived so far. Throws when the disk fails. */
  readonly flush: () => void
}

export function writeAnswer(
  { store, events }: Pick<EngineParts, 'events'> & { store: EngineStore },
  sessionID: string,
  answer: StoredAnswer,
): AnswerWriter {
  const changed = new Set<number>()
  let timer: NodeJS.Timeout | undefined

  const flush = () => {
    clearTimeout(timer)
    timer = undefined
    if (changed.size === 0) return
    store.write(() => {
      for (const index of changed) store.transcript.savePart(answer, index)
    })
    changed.clear()
  }

  const flushLater = () => {
    timer ??= setTimeout(() => {
      try {
        flush()
      } catch {
        // The parts stay marked: the next flush tries again, and the last one reports it.
      }
    }, writeEveryMs)
  }

  const start = (part: StoredPart) => {
    changed.add(answer.content.push(part) - 1)
    flush()
  }

  const add = (type: 'text' | 'reasoning', delta: string) => {
    const last = answer.content.at(-1)
    if (last?.type === type) {
      last.text += delta
      changed.add(answer.content.length - 1)
      flushLater()
    } else start({ type, text: delta })
    events.publish(`session.${type}.delta`, { sessionID, messageID: answer.id, delta })
  }

  return {
    flush,
    receive(piece) {
      if (piece.type === 'text' || piece.type === 'reasoning') return add(piece.type, piece.delta)
      if (piece.type === 'arguments') {
        const index = answer.content.findLastIndex((part) => part.type === 'tool' && part.id === piece.id)
        const { id, name, state } = answer.content[index] as StoredCall
        const { delta } = piece
        if (state.status === 'streaming') state.raw += delta
        changed.add(index)
        flushLater()
        return events.publish('session.tool.input.delta', { sessionID, messageID: answer.id, id, name, delta })
      }
      const { id, name } = piece
      start({ type: 'tool', id, name, state: { status: 'streaming', raw: '' }, time: { created: Date.now() } })
      events.publish('session.tool.input.started', { sessionID, messageID: answer.id, id, name })
    },
  }
}
