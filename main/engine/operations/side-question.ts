/*
 * Puts one question to the selected model in a new engine session and gives back the last answer
 * that has text. An empty question or a missing login is refused before the engine is started, so
 * neither leaves a session behind. The transcript is read only once the session has come to rest.
 */
import { Effect } from 'effect'
import { toEngineModelRef } from '#shared/models/engine-model-ref.ts'
import { shouldBypassCloudAuthForSubmit } from '#shared/models/model-selection.ts'
import type { EngineHostContext } from '../context.ts'
import { answerText, isAnswer, readTranscript } from '../events/transcript.ts'
import { reachPlace } from '../place.ts'
import { sessionOf } from '../sessions.ts'
import { startEngine } from '../start.ts'
import { outcomeOf, Refusal } from './outcome.ts'

/**
 * Counts only the question's part: with `BTW: ` in front, a title has at most 45 characters.
 */
const longestTitle = 40
const request = 'Answer concisely as a quick side-note without modifying files unless explicitly asked:'
const noAnswer = '(No response returned.)'

/**
 * Asks the model something beside the shown conversation, and works where that does. It knows nothing of what was said there,
 * and nobody else hears of the question.
 */
export const askSideQuestion = Effect.fnUntraced(function* (ctx: EngineHostContext, text: string) {
  const question = text.trim()
  if (!question) return yield* new Refusal({ message: 'Question is empty.' })
  const model = toEngineModelRef(ctx.selectedModel)
  if (ctx.requireAuth && !ctx.authHeader && !shouldBypassCloudAuthForSubmit(ctx.selectedModel)) {
    return yield* new Refusal({ message: 'Log in to Vantrel to ask side questions.' })
  }
  const engine = yield* startEngine(ctx)
  // Read once, so that the place and the session's entry belong to the same conversation even if
  // another is shown meanwhile.
  const conversationId = ctx.activeConversationId
  const cwd = (yield* reachPlace(ctx, engine, { conversationId })) ?? ctx.cwd
  const { id: sessionID } = yield* engine.sessions.create({
    location: { directory: cwd },
    title: `BTW: ${question.slice(0, longestTitle)}`,
    model,
  })
  // Comes before the prompt, so that the turn finds its conversation, folder and model already
  // noted.
  Object.assign(sessionOf(ctx, sessionID), { conversationId, cwd, model: ctx.selectedModel })
  yield* engine.sessions.prompt({ sessionID, text: `${request}\n\n${question}`, delivery: 'steer' })
  yield* engine.sessions.wait({ sessionID })

  const transcript = yield* readTranscript(engine, sessionID)
  const answers = transcript.filter(isAnswer)
  const end = transcript.findLast((message) => message.type === 'idle')
  // Without any idle message this refuses too, with the last answer's error if it has one.
  if (end?.outcome !== 'succeeded') return yield* new Refusal({ message: answers.at(-1)?.error?.message ?? noAnswer })
  return { answer: answers.map(answerText).findLast(Boolean) ?? noAnswer }
}, outcomeOf)
