import { Effect } from 'effect'
import type { EngineApi } from '#platform/engine/index.ts'
import { promptBehindFullCommand } from '../../tavik/core/fastpath/full-command.ts'
import { reportFailure } from '../background.ts'
import type { EngineHostContext, HostSession } from '../context.ts'
import { AgentTurnError } from '../errors.ts'
import { sessionModel } from '../models.ts'
import { sessionOf } from '../sessions.ts'
import { beginActiveTurn, finishActiveTurn, notePrompt } from './active-turn.ts'
import { promptFiles } from './attachments.ts'
import { unlessStopped } from './interrupt.ts'
import { keepUnanswered } from './keep-unanswered.ts'
import type { SendPromptOptions } from './prompt.ts'
import { promptWithNotes } from './prompt-notes.ts'
import { sendPrompt } from './send-prompt.ts'

/** How long a model may take to fall silent. */
const preemptionPatience = '600 millis'

/** Says something into the running turn. What the model is just writing is cut short. Without a turn it begins one. */
export const steer = Effect.fnUntraced(function* (
  ctx: EngineHostContext,
  text: string,
  options: SendPromptOptions = {},
): Effect.fn.Return<void, AgentTurnError> {
  const session = steeredSession(ctx, options.conversationId?.trim())
  const { engine } = ctx
  if (!engine || !session?.turn) return yield* sendPrompt(ctx, text, options)

  const sessionID = session.id
  const send = Effect.gen(function* () {
    yield* preempt(ctx, engine, session)
    beginActiveTurn(ctx, sessionID, false, options.said)
    const { accepted, attachments } = options
    const prompt = yield* engine.sessions.prompt({
      sessionID,
      text: promptWithNotes(promptBehindFullCommand(text) ?? text),
      delivery: 'steer',
      files: promptFiles(attachments),
      accepted,
    })
    notePrompt(ctx, sessionID, prompt.id, options.turnId)
    // The agent reads the prompt once its own question is answered. Those of subagents wait: they don't get the words.
    for (const formID of session.openRequests) {
      yield* Effect.ignore(engine.sessions.form.reply({ sessionID, formID, answer: {} }))
    }
  })
  const { conversationId } = session
  const unanswered = { ...options, text, conversationId, model: sessionModel(ctx, sessionID) }
  const steering = send.pipe(
    Effect.onError(() => keepUnanswered(ctx, engine, unanswered)),
    Effect.catch(({ message }) => giveUp(ctx, engine, sessionID, message)),
  )
  yield* unlessStopped(ctx, conversationId, steering, () => finishActiveTurn(ctx, sessionID, 'interrupted'))
})

/** A conversation without a session only takes over one that belongs to nobody. */
function steeredSession(ctx: EngineHostContext, conversationId: string | undefined): HostSession | undefined {
  const bound = conversationId && ctx.conversations.get(conversationId)?.sessionId
  if (bound) return sessionOf(ctx, bound)
  const active = ctx.activeSessionId ? sessionOf(ctx, ctx.activeSessionId) : undefined
  return conversationId && active?.conversationId ? undefined : active
}

/** The request fails by itself then; until the session is idle, its end is not taken for that of the turn. */
const preempt = (ctx: EngineHostContext, engine: EngineApi, session: HostSession) =>
  Effect.suspend(() => {
    const cancel = session.cancelStream
    if (!cancel) return Effect.void
    session.cancelStream = null
    session.preempted = true
    ctx.harnessDiagnostics.steerPreemptions += 1
    return Effect.sync(cancel).pipe(
      Effect.andThen(Effect.timeoutOption(engine.sessions.wait({ sessionID: session.id }), preemptionPatience)),
      reportFailure('preempt'),
      Effect.ensuring(
        Effect.sync(() => {
          session.preempted = false
        }),
      ),
    )
  })

/** A turn that the engine still works on goes on without the text. */
const giveUp = Effect.fnUntraced(function* (
  ctx: EngineHostContext,
  engine: EngineApi,
  sessionId: string,
  message: string,
) {
  const running = yield* reportFailure('active')(engine.sessions.active())
  if (!running?.[sessionId]) finishActiveTurn(ctx, sessionId, 'error', message)
  return yield* new AgentTurnError({ sessionId, message })
})
