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
  yield* models.send(
    {
      ...request,
      messageID: newID('msg'),
      system: instructions ? [{ type: 'text', text: instructions }] : [],
      tools: {},
    },
    (piece) => {
      if (piece.type === 'text') text += piece.delta
    },
  )
  return text.trim()
})
