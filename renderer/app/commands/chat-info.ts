import { Effect, Layer } from 'effect'
import { type JsonRecord, listOf, numberOf, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { invokeAction } from '../../cloud/invoke-action.ts'
import { askHost } from '../../host-bridge/ask-host.ts'
import { fetchIdeGitPatch } from '../../session/git-changes.ts'
import { readIdeWorkspaceFile } from '../../session/workspace-file.ts'
import {
  ForkHere,
  ForkSessionFromTurn,
  LoadAppChatInfoFile,
  PutBackTurn,
  UndoTurn,
} from '../model/commands/chat-info.ts'
import { AppMsg } from '../model/messages.ts'

/** Files that the panel beside the conversation shows, forks of the conversation, and its last turn taken back. */
export const chatInfoCommands = Layer.mergeAll(
  LoadAppChatInfoFile.layer(
    Effect.fnUntraced(function* ({ path, mode, hasChanges }) {
      const patch = hasChanges ? yield* fetchIdeGitPatch(path) : ''
      const told = { path, ok: true, content: null, truncated: false, error: null, ...(patch && { patch }) }
      if (mode === 'diff' && patch) return AppMsg.ChatInfoFilePreviewLoaded(told)
      return yield* Effect.match(readIdeWorkspaceFile(path), {
        onSuccess: ({ content, truncated }) => AppMsg.ChatInfoFilePreviewLoaded({ ...told, content, truncated }),
        onFailure: ({ message }) =>
          AppMsg.ChatInfoFilePreviewLoaded({ ...told, ok: false, error: message || "Couldn't load file preview." }),
      })
    }),
  ),
  UndoTurn.layer((turn) =>
    Effect.map(askHost('ideRevertSession', { files: true, conversationId: turn.conversationId }), (reply) =>
      AppMsg.SettledUndoTurn({
        ...turn,
        error: reply.ok ? null : (trimmedTextOf(reply.error) ?? 'This turn stays.'),
        skippedFiles: listOf(reply.skippedFiles, textOf),
        commands: listOf(reply.commands, textOf),
      }),
    ),
  ),
  PutBackTurn.layer(({ conversationId }) =>
    Effect.map(askHost('idePutBackTurn', { conversationId }), ({ ok, error }) =>
      AppMsg.SettledPutBack({
        conversationId,
        error: ok ? null : (trimmedTextOf(error) ?? 'This turn can’t be put back.'),
      }),
    ),
  ),
  ForkHere.layer(
    Effect.fnUntraced(function* ({ conversationId: sessionId, forkId, title }) {
      const { ok, error } = yield* askHost('ideForkSession', { conversationId: forkId, originalId: sessionId })
      if (!ok) return AppMsg.SettledForkFromTurn({ sessionId, ...notForked, error: trimmedTextOf(error) ?? null })
      // Both begin with the same prompt, which would name them alike.
      yield* askHost('ideUpdateLocalConversation', { id: forkId, title })
      return AppMsg.SettledForkFromTurn({ sessionId, ok, forkedSessionId: forkId, forkedTitle: title, error: null })
    }),
  ),
  ForkSessionFromTurn.layer(({ scope, scopeId, sessionId, replySeq, turnId: turn }) => {
    const turnId = turn.trim()
    const input = { session_id: sessionId, reply_seq: replySeq, ...(turnId && { turn_id: turnId }) }
    return Effect.match(invokeAction('vantrel.agent_session.fork', { scope, scopeId }, input), {
      onSuccess: (answer) => AppMsg.SettledForkFromTurn({ sessionId, ...readFork(answer, replySeq) }),
      onFailure({ message }) {
        const error = message.replace(/^Action \S+ failed/, 'Forking session failed')
        return AppMsg.SettledForkFromTurn({ sessionId, ...notForked, error })
      },
    })
  }),
)

const notForked = { ok: false, forkedSessionId: '', forkedTitle: '', copiedTurns: 0 }

function readFork(result: JsonRecord, replySeq: number) {
  const session = recordOf(result.session)
  const forkedSessionId = trimmedTextOf(session?.session_id) ?? trimmedTextOf(result.session_id) ?? ''
  return {
    ok: forkedSessionId !== '',
    forkedSessionId,
    forkedTitle: trimmedTextOf(session?.title) ?? `Fork @${replySeq}`,
    copiedTurns: numberOf(result.copied_turns) ?? 0,
    error: forkedSessionId ? null : 'Fork response missing session_id.',
  }
}
