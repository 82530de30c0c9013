import { Effect } from 'effect'
import type { EngineSessionMessage } from '#platform/engine/index.ts'
import type { EngineHostContext } from '../context.ts'
import { readTranscript } from '../events/transcript.ts'
import { outcomeOf, shownSession } from './outcome.ts'

/** What was said in the shown session, as a document. */
export const exportSessionMarkdown = Effect.fnUntraced(function* (ctx: EngineHostContext) {
  const { engine, sessionID } = yield* shownSession(ctx, 'No active session to export.')
  const head = [
    '# Vantrel Session Transcript',
    '',
    `- **Session ID:** \`${sessionID}\``,
    `- **Model:** \`${ctx.selectedModel}\``,
    `- **Workspace:** \`${ctx.cwd}\``,
    `- **Exported:** ${new Date().toISOString()}`,
    '',
  ]
  const said = (yield* readTranscript(engine, sessionID)).flatMap(section)
  return { markdown: [...head, ...said].join('\n') }
}, outcomeOf)

function section(message: EngineSessionMessage): string[] {
  if (message.type !== 'user' && message.type !== 'assistant') return []
  const texts = message.type === 'user' ? [message.text] : message.parts.map(({ text }) => text)
  const text = texts.map((text) => text.trim()).filter(Boolean)
  return text.length > 0 ? [message.type === 'user' ? '## User' : '## Assistant', '', text.join('\n\n'), ''] : []
}
