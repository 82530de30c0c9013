/*
 * Gives a session a title from its first user or synthetic message. A title hook may supply the
 * text itself; otherwise a side request asks the model, and the tidied reply is stored and
 * announced.
 */
import { Effect } from 'effect'
import type { SessionHooks } from '../contract/plugin.ts'
import type { ModelMessage, SessionInfo } from '../contract/records.ts'
import type { EngineParts } from '../parts.ts'
import type { EngineStore } from '../store/store.ts'
import { askAside } from './ask-aside.ts'
import { resolveModel } from './chosen-model.ts'

export const untitled = 'New session'
const longestTitle = 100

/** Names a session after its first prompt. */
export const nameSession = Effect.fnUntraced(function* (
  needs: Pick<EngineParts, 'agents' | 'catalogue' | 'config' | 'events' | 'hooks' | 'models'> & { store: EngineStore },
  session: SessionInfo,
) {
  const { events, hooks, store } = needs
  const prompt = store.transcript
    .read(session.id)
    .find((message) => message.type === 'user' || message.type === 'synthetic')
  if (!prompt) return
  const to = yield* resolveModel(needs, session, 'title')
  const messages: readonly ModelMessage[] = [{ role: 'user', content: `<message>\n${prompt.text}\n</message>` }]
  const event: SessionHooks['title'] = { sessionID: session.id, messages }
  yield* hooks.run('title', event, to.provider.id)

  const text = event.result ?? (yield* askAside(needs, { sessionID: session.id, kind: 'title', to, messages }))
  const title = tidy(text)
  // A reply of blank lines, or of an empty pair of quotation marks, leaves the old title in place.
  if (!title) return
  store.sessions.rename(session.id, title)
  events.publish('session.renamed', { sessionID: session.id, title })
})

/** Models like to add quotation marks, or an explanation on further lines. */
function tidy(text: string): string {
  // Of a reply with "Greeting" in quotation marks and a remark on the next line, only the first
  // line is kept, and then loses its marks.
  const line = text.split('\n').find((line) => line.trim()) ?? ''
  return line
    .trim()
    .replace(/^["'“](.*)["'”]$/, '$1')
    .slice(0, longestTitle)
}
