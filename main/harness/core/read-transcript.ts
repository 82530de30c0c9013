import { setImmediate as letOthersWork } from 'node:timers/promises'
import { Effect } from 'effect'
import type { EngineApi, EngineError, EngineSessionMessage } from '#platform/engine/index.ts'

/** So many messages are read at once; meanwhile nobody else is answered. */
export const pieceSize = 200

/** All of a session's transcript, or what followed one of its messages. Long ones are read piece by piece. */
export const readWholeTranscript = Effect.fnUntraced(function* (
  sessions: Pick<EngineApi['sessions'], 'context'>,
  sessionID: string,
  after?: string,
): Effect.fn.Return<readonly EngineSessionMessage[], EngineError> {
  const pieces: (readonly EngineSessionMessage[])[] = []
  let before: string | undefined
  for (;;) {
    const piece = yield* sessions.context({ sessionID, after, before, last: pieceSize })
    pieces.unshift(piece)
    if (piece.length < pieceSize) return pieces.flat()
    before = piece[0]!.id
    yield* Effect.promise(() => letOthersWork())
  }
})
