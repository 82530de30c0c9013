import { Effect } from 'effect'
import type { ModelMessage, SessionInfo } from '../contract/records.ts'
import { newID } from '../ids.ts'
import type { EngineParts } from '../parts.ts'
import type { EngineStore } from '../store/store.ts'
import { resolveModel } from './chosen-model.ts'

export const untitled = 'New session'
const longestTitle = 100

/** Names a session after its first prompt. */
export const nameSession = Effect.fnUntraced(function* (
  needs: Pick<EngineParts, 'agents' | 'catalogue' | 'config' | 'events' | 'hooks' | 'models'> & { store: EngineStore },
  session: SessionInfo,
) {
  const { agents, events, hooks, models, store } = needs
  const prompt = store.transcript
    .read(session.id)
    .find((message) => message.type === 'user' || message.type === 'synthetic')
  if (!prompt) return
  const to = yield* resolveModel(needs, session, 'title')
  const messages: readonly ModelMessage[] = [{ role: 'user', content: `<message>\n${prompt.text}\n</message>` }]
  const event: { sessionID: string; messages: readonly ModelMessage[]; result?: string } = {
    sessionID: session.id,
    messages,
  }
  yield* hooks.run('title', event, to.provider.id)

  let text = event.result
  if (text === undefined) {
    const system = agents.get('title')?.system
    let said = ''
    yield* models.send(
      {
        sessionID: session.id,
        messageID: newID('msg'),
        kind: 'title',
        to,
        system: system ? [{ type: 'text', text: system }] : [],
        tools: {},
        messages,
      },
      (piece) => {
        if (piece.type === 'text') said += piece.delta
      },
    )
    text = said
  }
  const title = tidy(text)
  if (!title) return
  store.sessions.rename(session.id, title)
  events.publish('session.renamed', { sessionID: session.id, title })
})

/** Models like to add quotation marks, or an explanation on further lines. */
function tidy(text: string): string {
  const line = text.split('\n').find((line) => line.trim()) ?? ''
  return line
    .trim()
    .replace(/^["'“](.*)["'”]$/, '$1')
    .slice(0, longestTitle)
}
