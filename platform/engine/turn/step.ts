/*
 * Takes a turn through one request: it resolves the model, compacts the session if that is due,
 * builds the context, lets hooks change it and sends it. An empty answer is stored before sending
 * and filled by the writer as the reply streams in; finishAnswer then adds what the end brought.
 * The waits go through restore, while the store writes between them don't, so a caller that masks
 * interrupts keeps those writes whole.
 */
import { Effect } from 'effect'
import { contextMessages } from '../compaction/checkpoint.ts'
import type { Compaction } from '../compaction/compaction.ts'
import { EngineError } from '../contract/common.ts'
import type { AgentRecord, SessionHooks } from '../contract/plugin.ts'
import type { SessionInfo } from '../contract/records.ts'
import { newID } from '../ids.ts'
import type { Answer, EngineParts, ResolvedModel, StoredAnswer } from '../parts.ts'
import { endAnswer } from '../store/end-answer.ts'
import type { EngineStore } from '../store/store.ts'
import { writeAnswer } from './answer-writer.ts'
import { resolveModel } from './chosen-model.ts'
import { readArguments } from './read-arguments.ts'
import type { Restore, Turn } from './turn.ts'

type Needs = Pick<
  EngineParts,
  'agents' | 'catalogue' | 'config' | 'events' | 'hooks' | 'models' | 'permission' | 'tools'
> & { store: EngineStore; compaction: Compaction }

/**
 * One model request, from the choice of the model to the stored answer. Its calls are still to be run. A failed answer
 * stays in the transcript with its error.
 */
export const askModel = Effect.fnUntraced(function* (needs: Needs, turn: Turn, restore: Restore) {
  const { events, models, store } = needs
  // Must be read before the turn lets go of its last answer. It is true only if that answer was
  // marked superseded, and tells followers of the start event that this is another attempt.
  const again = turn.answer?.record.superseded === true
  turn.answer = undefined
  const session = store.sessions.get(turn.sessionID)!
  const agent = needs.agents.get(session.agent)
  if (!agent) return yield* new EngineError({ code: 'not_found', message: `Unknown agent ${session.agent}.` })

  const to = yield* restore(resolveModel(needs, session, 'primary'))
  // Compaction comes before contextFor, which reads the messages from the store and would
  // otherwise send the uncompacted ones.
  if (needs.compaction.isDue(session.id, to)) yield* restore(needs.compaction.run(session, to))
  const context = contextFor(needs, session, agent, to)
  yield* restore(needs.hooks.run('context', context, to.provider.id))

  const answer: StoredAnswer = {
    type: 'assistant',
    id: newID('msg'),
    agent: agent.id,
    model: context.model,
    content: [],
    time: { created: Date.now() },
  }
  store.transcript.append(session.id, answer)
  const writer = writeAnswer(needs, session.id, answer)
  // Set before the request goes out, so that whoever holds the turn can still reach the
  // half-written answer and its writer if the request is interrupted: tapError runs on failures,
  // not on interrupts.
  turn.answer = { record: answer, writer }
  events.publish('session.answer.started', { sessionID: session.id, messageID: answer.id, again })

  const { system, tools, messages } = context
  const request = { sessionID: session.id, messageID: answer.id, kind: 'primary' as const, to, system, tools, messages }
  const end = yield* restore(models.send(request, writer.receive)).pipe(
    Effect.tapError(({ message, status }) =>
      Effect.sync(() => {
        // Flushed first, so that the record is closed with what had arrived. The error still
        // reaches the caller afterwards.
        writer.flush()
        endAnswer(store, answer, { finish: 'error', error: { message, status }, reason: message })
      }),
    ),
  )
  writer.flush()
  finishAnswer(store, answer, end)
  const { finish } = end
  // A cut answer is no failure: it is announced and returned like any other.
  if (finish === 'length' || finish === 'content_filter') {
    events.publish('session.answer.cut', { sessionID: session.id, messageID: answer.id, reason: finish })
  }
  if (end.usage) events.publish('session.usage.recorded', { sessionID: session.id, messageID: answer.id, ...end.usage })
  return { session, answer }
})

function contextFor(
  { agents, permission, store, tools }: Needs,
  { id: sessionID, location }: SessionInfo,
  agent: AgentRecord,
  { provider, model }: ResolvedModel,
): SessionHooks['context'] {
  const offered = tools.list().filter((tool) => !permission.hides(agent, tool))
  return {
    sessionID,
    agent: agent.id,
    model: { providerID: provider.id, id: model.id },
    system: [
      { type: 'text', text: agent.system ?? agents.defaultSystem },
      { type: 'text', text: environment(location.directory) },
    ],
    tools: Object.fromEntries(offered.map(({ id, description, input }) => [id, { description, input }])),
    messages: contextMessages(store.transcript.readContext(sessionID), provider.id),
    contextTokens: model.limit.context,
    isGuess: model.limit.isGuess,
  }
}

const environment = (directory: string) => `Working folder: ${directory}
Platform: ${process.platform}
Today's date: ${new Date().toDateString()}`

/** Stores what is known only at the end. Calls get their arguments here and wait to be run. */
function finishAnswer({ transcript, write }: EngineStore, answer: StoredAnswer, end: Answer): void {
  const { finish, usage, contextTokens, providerMetadata, callMetadata } = end
  Object.assign(answer, usage, { finish, contextTokens, providerMetadata })
  answer.time = { ...answer.time, completed: Date.now() }
  write(() => {
    transcript.saveAnswer(answer)
    for (const [index, part] of answer.content.entries()) {
      if (part.type !== 'tool' || part.state.status !== 'streaming') continue
      const input = readArguments(part.name, part.state.raw)
      // A string is the reason why the arguments can't be read. Such a call stays in the streaming
      // state, and runOwnCall reads it again to get that reason and fail it.
      if (typeof input !== 'string') part.state = { status: 'running', input }
      if (callMetadata[part.id]) part.providerMetadata = callMetadata[part.id]
      transcript.savePart(answer, index)
    }
  })
}
