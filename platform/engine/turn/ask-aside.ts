import { Effect } from 'effect'
import { newID } from '../ids.ts'
import type { EngineParts, ModelRequest } from '../parts.ts'

/** Asks a model for a text that is no part of the conversation. The agent with the name of the request's kind instructs it. */
export const askAside = Effect.fnUntraced(function* (
  { agents, models }: Pick<EngineParts, 'agents' | 'models'>,
  request: Pick<ModelRequest, 'sessionID' | 'to' | 'messages'> & { readonly kind: 'title' | 'compaction' },
) {
  const instructions = agents.get(request.kind)?.system
  let text = ''
  const ask = Effect.suspend(() => {
    text = ''
    const system = instructions ? [{ type: 'text' as const, text: instructions }] : []
    return models.send({ ...request, messageID: newID('msg'), system, tools: {} }, (piece) => {
      if (piece.type === 'text') text += piece.delta
    })
  })
  yield* Effect.retry(ask, { times: 1, while: ({ crowded }) => crowded === true })
  return text.trim()
})
