/*
 * Carries out the commands that take turns back, put them back or fork a conversation, and reports
 * each outcome as an AppMsg. Undoing, putting back and ForkHere ask the host, while
 * ForkSessionFromTurn invokes a cloud action. A refusal doesn't fail the effect but travels as the
 * message's error field. Both kinds of fork end in the same SettledForkFromTurn message.
 */
import { Effect, Layer } from 'effect'
import { type JsonRecord, listOf, numberOf, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { invokeAction } from '../../cloud/invoke-action.ts'
import { askHost } from '../../host-bridge/ask-host.ts'
import { ForkHere, ForkSessionFromTurn, PutBackTurn, UndoTurn, UndoUnclear } from '../model/commands/past-turns.ts'
import { AppMsg } from '../model/messages.ts'

/** The last turn of a conversation taken back, and forks. */
export const pastTurnCommands = Layer.mergeAll(
  UndoTurn.layer((turn) => {
    // The prompt's text goes along only when keepsWords is set; spreading false adds no field.
    const { conversationId, keepsWords, prompt } = turn
    // The host compares it with its own last one: this turn may have run on another computer.
    const said = { files: true, conversationId, ...(keepsWords && { prompt: prompt.text }) }
    return Effect.map(askHost('ideRevertSession', said), (reply) =>
      AppMsg.SettledUndoTurn({
        ...turn,
        error: reply.ok ? null : (trimmedTextOf(reply.error) ?? 'This turn stays.'),
        skippedFiles: listOf(reply.skippedFiles, textOf),
        commands: listOf(reply.commands, textOf),
        unclearFiles: listOf(reply.unclearFiles, textOf),
      }),
    )
  }),
  UndoUnclear.layer(({ except, ...turn }) =>
    Effect.map(askHost('ideRevertUnclear', { conversationId: turn.conversationId, except }), ({ ok, error }) =>
      AppMsg.SettledUndoUnclear({ ...turn, error: ok ? null : (trimmedTextOf(error) ?? 'These files stay.') }),
    ),
  ),
  PutBackTurn.layer((turn) =>
    Effect.map(askHost('idePutBackTurn', { conversationId: turn.conversationId }), ({ ok, error }) =>
      AppMsg.SettledPutBack({
        ...turn,
        error: ok ? null : (trimmedTextOf(error) ?? 'This turn can’t be put back.'),
      }),
    ),
  ),
  ForkHere.layer(
    Effect.fnUntraced(function* ({ conversationId: sessionId, forkId, title, promptsBelow }) {
      const { ok, error } = yield* askHost('ideForkSession', {
        conversationId: forkId,
        originalId: sessionId,
        promptsBelow,
      })
      // A refused fork ends here, so the renaming below is only asked for a fork that the host has
      // made.
      if (!ok) return AppMsg.SettledForkFromTurn({ sessionId, ...notForked, error: trimmedTextOf(error) ?? null })
      // Both begin with the same prompt, which would name them alike.
      yield* askHost('ideUpdateLocalConversation', { id: forkId, title })
      return AppMsg.SettledForkFromTurn({ sessionId, ok, forkedSessionId: forkId, forkedTitle: title, error: null })
    }),
  ),
  ForkSessionFromTurn.layer(({ scope, scopeId, sessionId, replySeq, turnId: turn }) => {
    // A blank id is left out of the input altogether, and reply_seq alone then says where to fork.
    const turnId = turn.trim()
    const input = { session_id: sessionId, reply_seq: replySeq, ...(turnId && { turn_id: turnId }) }
    return Effect.match(invokeAction('vantrel.agent_session.fork', { scope, scopeId }, input), {
      onSuccess: (answer) => AppMsg.SettledForkFromTurn({ sessionId, ...readFork(answer, replySeq) }),
      onFailure({ message }) {
        // "Action vantrel.agent_session.fork failed: busy" becomes "Forking session failed: busy".
        // A message that begins otherwise passes unchanged.
        const error = message.replace(/^Action \S+ failed/, 'Forking session failed')
        return AppMsg.SettledForkFromTurn({ sessionId, ...notForked, error })
      },
    })
  }),
)

/**
 * Read only when a command runs, so it may stand below the layer that uses it.
 */
const notForked = { ok: false, forkedSessionId: '', forkedTitle: '', copiedTurns: 0 }

function readFork(result: JsonRecord, replySeq: number) {
  const session = recordOf(result.session)
  // The id in the session record goes before the one beside it. Without either, the empty string
  // makes ok false, even though the action itself succeeded.
  const forkedSessionId = trimmedTextOf(session?.session_id) ?? trimmedTextOf(result.session_id) ?? ''
  return {
    ok: forkedSessionId !== '',
    forkedSessionId,
    forkedTitle: trimmedTextOf(session?.title) ?? `Fork @${replySeq}`,
    copiedTurns: numberOf(result.copied_turns) ?? 0,
    error: forkedSessionId ? null : 'Fork response missing session_id.',
  }
}
