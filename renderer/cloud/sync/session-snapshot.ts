import { flag, list, number, recordReader, text, trimmed } from '#shared/json/readers.ts'

/** A conversation as the backend tells it: what is stored, and what has arrived of a turn that still runs. */
export interface CloudSessionSnapshot {
  conversation: ConversationState
  /** May end before the conversation's last event. */
  events: readonly TurnEvent[]
  streamDeltas: readonly StreamDelta[]
  latestTurn: TurnState
}

/** Times are 0 and texts empty where the backend tells none, here as in the other records. */
interface ConversationState {
  externalId: string
  activeTurnId: string
  lastEventSeq: number
  updatedMs: number
}

export interface TurnEvent {
  sequence: number
  turnId: string
  /** `user_message`, `tool_call`, … */
  kind: string
  text: string
  toolId: string
  toolName: string
  toolArgs: string
  failed: boolean
  createdMs: number
}

interface StreamDelta {
  turnId: string
  kind: string
  text: string
  deltaSeq: number
  createdMs: number
}

interface TurnState {
  turnId: string
  /** 1 while it runs, 2 while it waits for the person; others have ended. */
  state: number
  createdMs: number
  updatedMs: number
}

export const readTurnEvent = recordReader<TurnEvent>({
  sequence: number(),
  turnId: text(),
  kind: text(),
  text: text(),
  toolId: text(),
  toolName: text(),
  toolArgs: text(),
  failed: flag(),
  createdMs: number(),
})

export const readSessionSnapshot = recordReader<CloudSessionSnapshot>({
  conversation: recordReader<ConversationState>({
    externalId: trimmed(),
    activeTurnId: trimmed(),
    lastEventSeq: number(),
    updatedMs: number(),
  }),
  events: list(readTurnEvent),
  streamDeltas: list(
    recordReader<StreamDelta>({
      turnId: text(),
      kind: text(),
      text: text(),
      deltaSeq: number(),
      createdMs: number(),
    }),
  ),
  latestTurn: recordReader<TurnState>({
    turnId: trimmed(),
    state: number(),
    createdMs: number(),
    updatedMs: number(),
  }),
})
