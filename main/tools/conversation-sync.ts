/*
 * Turns the engine's event stream into reports by conversation. A map with one entry per running
 * session gathers its words: the start of an execution creates the entry, deltas extend it and are
 * passed on at once, and the end removes it and reports the whole turn. Events are handled one
 * after another, so a turn's report is finished before the next event is looked at. Each event has
 * its own failure handling, which keeps the stream going.
 */
import { Cause, Effect, Stream } from 'effect'
import { define, type EngineEvent, type EnginePlugin, type PluginHandle } from '#platform/engine/index.ts'
import { logNonFatalErrorEffect } from '#shared/text/non-fatal-effect.ts'

export interface ConversationSyncOptions {
  /**
   * Null means that the session belongs to no conversation; nothing is reported or stored for it
   * then.
   */
  readonly resolveConversationId: (sessionId: string) => string | null
  /** A piece of an answer, as it arrives. */
  readonly onStreamDelta?: (delta: StreamDelta) => void
  readonly onTurnComplete?: (turn: CompletedTurn) => Promise<void>
}

interface InConversation {
  readonly conversationId: string
  readonly sessionId: string
}
export interface StreamDelta extends InConversation {
  readonly kind: 'text' | 'reasoning'
  readonly text: string
}
/** All that the agent has said in one turn. */
export interface CompletedTurn extends InConversation {
  readonly role: 'assistant'
  readonly text: string
  readonly reasoning: string
  /** "" unless the turn failed. */
  readonly errorText: string
  readonly ending: 'finished' | 'interrupted' | 'error'
  /**
   * The same time as in the stored entry for the conversation.
   */
  readonly updatedMs: number
}

/** Reports what agents say by conversation, and remembers which session served each conversation last. */
export const cloudConversationSyncPlugin = (options: ConversationSyncOptions): EnginePlugin =>
  define({
    id: 'vantrel.convex-sync',
    effect: (engine) => {
      const follow = followTurns(options, engine.storage)
      const following = Stream.runForEach(engine.events.subscribe(), follow)
      return Effect.asVoid(Effect.forkScoped(following, { startImmediately: true }))
    },
  })

function followTurns(options: ConversationSyncOptions, storage: PluginHandle['storage']) {
  const { resolveConversationId, onStreamDelta, onTurnComplete } = options
  /** What each running turn has said so far, and had said before its latest answer began. */
  const said = new Map<string, Words & { readonly before: Words }>()

  const hear = (sessionId: string, kind: StreamDelta['kind'], text: string) => {
    const turn = said.get(sessionId)
    // Gathered even while no conversation is known. The id is looked up again at the end, so one
    // that appears during the turn still gets the whole text.
    if (turn) turn[kind] += text
    const conversationId = resolveConversationId(sessionId)
    if (text && conversationId) onStreamDelta?.({ conversationId, sessionId, kind, text })
  }

  /** What a failed attempt has said is no part of the turn. */
  const beginAnswer = (sessionId: string, again: boolean) => {
    const turn = said.get(sessionId)
    if (!turn) return
    const { reasoning, text } = again ? turn.before : turn
    said.set(sessionId, { text, reasoning, before: { text, reasoning } })
  }

  const end = Effect.fnUntraced(function* (sessionId: string, ending: CompletedTurn['ending'], errorText = '') {
    // There is no entry when the start was not seen or nobody listens for completed turns.
    const { reasoning, text } = said.get(sessionId) ?? silence
    // Removed before the conversation is looked up, so that sessions without one leave nothing
    // behind.
    said.delete(sessionId)
    const conversationId = resolveConversationId(sessionId)
    if (!conversationId) return
    const updatedMs = Date.now()
    // Handled on its own: when storing fails, the turn is still reported.
    yield* reported(storage.set(`conv-session/${conversationId}`, { sessionId, updatedMs }))
    // A rejection becomes a defect, not a typed error. It is caught all the same, because
    // `reported` catches the whole cause.
    yield* Effect.promise(async () =>
      onTurnComplete?.({ conversationId, sessionId, role: 'assistant', text, reasoning, errorText, ending, updatedMs }),
    )
  })

  const follow = ({ type, data }: EngineEvent): Effect.Effect<void> => {
    switch (type) {
      case 'session.execution.started':
        // Long answers aren't kept for nobody.
        return Effect.sync(() => void (onTurnComplete && said.set(data.sessionID, { ...silence, before: silence })))
      case 'session.answer.started':
        return Effect.sync(() => beginAnswer(data.sessionID, data.again))
      case 'session.text.delta':
        return Effect.sync(() => hear(data.sessionID, 'text', data.delta))
      case 'session.reasoning.delta':
        return Effect.sync(() => hear(data.sessionID, 'reasoning', data.delta))
      case 'session.execution.succeeded':
        return end(data.sessionID, 'finished')
      case 'session.execution.interrupted':
        return end(data.sessionID, 'interrupted')
      case 'session.execution.failed':
        // An empty message gets a text, so a failed turn always has an `errorText`.
        return end(data.sessionID, 'error', data.error.message || 'Model execution failed.')
      default:
        return Effect.void
    }
  }
  // Wrapped around each event, not around the stream, where the first failure would end the
  // following for good.
  return (event: EngineEvent) => reported(follow(event))
}

interface Words {
  text: string
  reasoning: string
}

/**
 * Copied when a turn starts, because `hear` appends to the entry in place and would otherwise
 * change this shared value.
 */
const silence: Words = { text: '', reasoning: '' }

/** One failure doesn't end the reports. */
const reported = <Error>(work: Effect.Effect<void, Error>): Effect.Effect<void> =>
  Effect.catchCause(work, (cause) => logNonFatalErrorEffect('tools/conversation-sync', Cause.squash(cause)))
