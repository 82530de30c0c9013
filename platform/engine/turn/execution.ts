import { Effect } from 'effect'
import { canBeShortened, isTooLong } from '../compaction/window.ts'
import type { SessionInfo } from '../contract/records.ts'
import { ModelFailure } from '../model/failure.ts'
import { canDoWithoutFiles } from '../model/refused-files.ts'
import type { FailedRequest, StoredAnswer } from '../parts.ts'
import { storeOp } from '../store/database.ts'
import type { EngineStore } from '../store/store.ts'
import { chosenModel } from './chosen-model.ts'
import { endsTurn, retryDecision } from './retry.ts'
import { askModel } from './step.ts'
import type { ToolCalls } from './tool-calls.ts'
import type { Restore, Turn } from './turn.ts'

type Needs = Parameters<typeof askModel>[0] & {
  toolCalls: ToolCalls
  /** How many jobs of the session run in the background. */
  jobs: (sessionID: string) => number
  /** Told of every complete answer, beside the turn. */
  answered: (session: SessionInfo) => void
}

/**
 * Answers whatever waits in a session's inbox, until nothing is left to say. Runs masked: `restore` opens only the
 * parts that wait, so that an interrupt never skips a closing write.
 */
export const execute = Effect.fnUntraced(function* (needs: Needs, turn: Turn, restore: Restore) {
  const { hooks, store } = needs
  const { sessionID } = turn
  yield* restore(needs.catalogue.refresh())
  for (;;) {
    yield* takeIn(needs, sessionID, restore)
    const { session, answer } = yield* askUntilAnswered(needs, turn, restore)
    needs.answered(session)
    if (answer.content.some((part) => part.type === 'tool')) {
      yield* restore(needs.toolCalls.run({ sessionID, location: session.location, answer }))
      continue
    }
    if (store.inbox.wantsAnswer(sessionID)) continue
    // Whoever checks the final answer may send a correction: it belongs to the same execution.
    const idle = { sessionID, background: needs.jobs(sessionID) }
    yield* restore(hooks.run('experimental.idle', idle, answer.model.providerID))
    if (!store.inbox.wantsAnswer(sessionID)) return
  }
})

/** Moves what waits into the transcript. Only here: nothing may come between a tool call and its result. */
const takeIn = Effect.fnUntraced(function* (needs: Needs, sessionID: string, restore: Restore) {
  const { events, hooks, store } = needs
  for (const waiting of store.inbox.waiting(sessionID)) {
    let { message } = waiting
    if (message.type === 'user') {
      const prompt = { text: message.text }
      const model = chosenModel(needs, store.sessions.get(sessionID)!)
      yield* restore(hooks.run('prompt', { sessionID, prompt }, model?.providerID))
      if (prompt.text !== message.text) {
        message = { ...message, text: prompt.text }
        yield* store.longMessages.prepare(message)
      }
    }
    store.write(() => {
      store.inbox.remove(sessionID, message.id)
      store.transcript.append(sessionID, message)
    })
    if (message.type === 'user') events.publish('session.prompt.taken', { sessionID, messageID: message.id })
  }
})

const askUntilAnswered = Effect.fnUntraced(function* (needs: Needs, turn: Turn, restore: Restore) {
  let lastWithText: StoredAnswer | undefined
  for (let attempt = 1; ; attempt++) {
    const answered = yield* askModel(needs, turn, restore).pipe(
      Effect.catchTag('FailedRequest', (error) => tryAgain(needs, turn, error, attempt, restore)),
      Effect.onError(() =>
        lastWithText && !hasText(turn.answer?.record) ? letStand(needs.store, turn, lastWithText) : Effect.void,
      ),
    )
    if (answered) return answered
    const attempted = turn.answer?.record
    if (hasText(attempted)) lastWithText = attempted
  }
})

const hasText = (answer: StoredAnswer | undefined): answer is StoredAnswer =>
  answer?.content.some((part) => part.type === 'text' && part.text.trim() !== '') === true

/** No later attempt has said anything, so what this one said is the answer. */
const letStand = ({ transcript }: EngineStore, { sessionID }: Turn, answer: StoredAnswer) =>
  Effect.ignore(
    storeOp(() => {
      delete answer.superseded
      transcript.saveAnswer(answer)
      // A compaction since has made copies.
      transcript.releaseContext(sessionID)
    }),
  )

/** Waits until the next attempt may begin; fails with the error when there is to be none. */
const tryAgain = Effect.fnUntraced(function* (
  { hooks, store }: Needs,
  { answer, sessionID }: Turn,
  error: FailedRequest,
  attempt: number,
  restore: Restore,
) {
  if (endsTurn(error) || !answer) return yield* Effect.fail(error)
  if (error.crowded) return supersede(store, answer.record)
  // The next attempt begins with a compaction. If nothing can be left out, the prompt itself is too long.
  const context = store.transcript.readContext(sessionID)
  if (isTooLong(error) && canBeShortened(context)) return supersede(store, answer.record)
  if (canDoWithoutFiles(context.messages)) return supersede(store, answer.record)
  const { model } = answer.record
  const event = { sessionID, model, attempt, error, decision: retryDecision(error, attempt) }
  yield* restore(hooks.run('retry', event, model.providerID))
  const { retry, delayMs, reason } = event.decision
  if (!retry) return yield* Effect.fail(reason ? new ModelFailure({ ...error, message: reason }) : error)
  yield* restore(Effect.sleep(delayMs))
  supersede(store, answer.record)
})

/** Readers still see the failed attempt, but the model won't: it would answer its own half sentence. */
function supersede(store: EngineStore, answer: StoredAnswer): void {
  answer.superseded = true
  store.transcript.saveAnswer(answer)
}
