import { Effect } from 'effect'
import type { EngineSessionMessage, ModelMessage, RegisteredTool, SessionHooks } from '#platform/engine/index.ts'
import { recordOf } from '#shared/json/fields.ts'
import { reasoningRepeatLevel } from '../../inference/kit/reasoning-repeat.ts'
import type { HarnessPluginContext } from '../context.ts'
import { messageText } from '../core/messages.ts'
import { mostIdleCalls } from '../loops/read-only-spin.ts'
import { pinTodayDateLines } from '../prompt/session-date.ts'
import { syncDynamicTools } from '../tools/dynamic-tools.ts'
import { failingTo } from './failing-to.ts'
import { type ForkContext, forkOfParent } from './fork-context.ts'
import { keepPrompt, readKeptPrompt, takeUpPrompt } from './kept-prompt.ts'
import { learnFromPerson } from './learn-from-person.ts'
import type { OfferedTools } from './offered-tools.ts'
import { toolsOfTurn } from './prompt-prefix.ts'
import { shapeMessages } from './shape-messages.ts'
import { mustBeginAnew, projectCatalogue, readSurroundings, type Surroundings, writeOpening } from './surroundings.ts'
import { openTavikTurn } from './tavik-turn.ts'
import { type FrozenOpening, turnMemory } from './turn-memory.ts'
import { describeRequest, isForTalking, type TurnRequest } from './turn-request.ts'

type Context = SessionHooks['context']

/** An agent that has used up its steps may answer so often, since it may also be corrected. */
const mostLastAnswers = 5

/**
 * Shapes what the model is sent. System text, tools and old messages come back byte for byte in every request of a session,
 * since providers remember the beginning that they have read; whatever has changed is told below the newest message.
 */
export const shapeContext = Effect.fnUntraced(function* (harness: HarnessPluginContext, event: Context) {
  const { engine, providers } = harness
  const { sessionID } = event
  if (!providers.isAllowed(event.model.providerID)) return
  yield* endLongWait(harness, sessionID)
  const known = yield* syncDynamicTools(harness, sessionID)
  const state = harness.sessionState(sessionID)
  const hasPast = event.messages.some(({ role }) => role === 'assistant')
  const isFirst = state.contextTurnCount === 0
  // After a restart nobody knows what earlier turns have checked.
  if (isFirst && hasPast) state.lastCheck ??= { outcome: 'unknown', editEpoch: state.editEpoch }
  const stored =
    state.checkStoredTruncationNextContext && (hasPast || !isFirst)
      ? yield* Effect.orElseSucceed(engine.session.context({ sessionID }), (): readonly EngineSessionMessage[] => [])
      : []
  const isSubagent = yield* engine.session.get({ sessionID }).pipe(
    Effect.map(({ parentID }) => Boolean(parentID)),
    Effect.orElseSucceed(() => false),
  )

  const kept = isFirst && hasPast ? yield* Effect.promise(() => readKeptPrompt(harness, sessionID)) : undefined
  const baseline = kept?.frozen.baseline ?? state.frozenPrefixBaseline
  const canOnlyTalk = harness.host.canOnlyTalk?.(sessionID) ?? isForTalking(baseline?.contextTier)
  const turn = describeRequest(event, state.cwd, canOnlyTalk, harness.neighbours.servedInPlaceOf?.(event.model))
  const [firstMessage] = event.messages
  learnFromPerson(state, turnMemory.of(sessionID), event.messages)
  if (kept) {
    const takeUp = () => takeUpPrompt(harness, turn, event.messages, kept)
    yield* Effect.promise(() => failingTo(undefined, 'take-up-prompt', takeUp))
  }
  const [view, tavik] = yield* Effect.promise(() =>
    Promise.all([
      lookAround(harness, turn, event.tools, known),
      failingTo(undefined, 'tavik-ledger', () => openTavikTurn(harness, turn, event.messages)),
      turnMemory.of(sessionID).figures.read(event.messages, event.model.providerID),
    ]),
  )
  noteRequest(harness, turn, event.messages, isSubagent)
  const fork = forkOfParent(turn, event.messages)
  begin(harness, turn, event, view, fork)
  yield* Effect.promise(() => shapeMessages(harness, turn, event, { ...view, fork, stored, tavik }))
  yield* Effect.promise(() => failingTo(undefined, 'keep-prompt', () => keepPrompt(harness, turn, firstMessage)))
  yield* endLongTurn(harness, event, turn.isLocal)
})

/** Whoever waits for something by looking again and again would pay for the whole chat each time, all night. */
const endLongWait = ({ cfg, sessionState }: HarnessPluginContext, sessionID: string) => {
  const { maxTurnSteps: most } = cfg
  const isOver = most > 0 && turnMemory.of(sessionID).ownTurns > most && !sessionState(sessionID).isGoalModeTurn
  const reason = `The agent has gone on by itself ${most} times. Say how it should go on.`
  return isOver ? Effect.fail(new Error(reason)) : Effect.void
}

/**
 * A model that has used up its steps is asked for its answer, without tools, and so is one on this computer that only repeats
 * itself. One that calls some all the same is stopped.
 */
const endLongTurn = ({ cfg, sessionState }: HarnessPluginContext, event: Context, isLocal: boolean) => {
  const { maxTurnSteps } = cfg
  const { idleCalls, isGoalModeTurn } = sessionState(event.sessionID)
  const hasLimit = maxTurnSteps > 0 && !isGoalModeTurn
  const surplus = hasLimit ? turnMemory.of(event.sessionID).answers - maxTurnSteps : 0
  const idle = isLocal ? idleCalls - mostIdleCalls : -1
  if (surplus <= 0 && idle < 0) return Effect.void
  event.tools = {}
  if (idle >= mostLastAnswers) return Effect.fail(new Error('The agent repeats itself. Say how it should go on.'))
  return surplus > mostLastAnswers
    ? Effect.fail(new Error(`The agent came to no end within ${maxTurnSteps} steps. Say how it should go on.`))
    : Effect.void
}

interface View extends Surroundings {
  /** How the prompt begins, if it has to begin anew. */
  readonly opening?: FrozenOpening
}

async function lookAround(
  harness: HarnessPluginContext,
  turn: TurnRequest,
  offered: OfferedTools,
  known: readonly RegisteredTool[],
): Promise<View> {
  const { sessionID } = turn
  const delegates = [...(harness.neighbours.enabledDelegates?.(sessionID) ?? [])].sort()
  const beginsAnew = mustBeginAnew(harness, turn)
  // A tool that came later would void the whole prompt.
  const { frozenPrefixBaseline: baseline } = harness.sessionState(sessionID)
  const hasDelegates = beginsAnew || !baseline ? delegates.length > 0 : baseline.includeDelegateAgentTool
  const chosen = await toolsOfTurn(harness, turn, offered, known, hasDelegates)
  const now = await readSurroundings(harness, turn, chosen)
  await projectCatalogue(harness, turn, now)
  const around = { chosen, delegates, now }
  if (turn.isSpecialist || !beginsAnew) return around
  return { ...around, opening: await writeOpening(harness, turn, around, hasDelegates) }
}

/** Brings the session's state up to the request that is about to go out. */
function noteRequest(
  harness: HarnessPluginContext,
  turn: TurnRequest,
  messages: readonly ModelMessage[],
  isSubagent: boolean,
): void {
  const { contextTokens, isLocal, isSpecialist, model, sessionID } = turn
  const state = harness.sessionState(sessionID)
  const memory = turnMemory.of(sessionID)
  const newestAnswer = messages.findLast(({ role }) => role === 'assistant')?.id
  if (memory.isUnderWay && newestAnswer !== memory.newestAnswer) memory.answers += 1
  memory.newestAnswer = newestAnswer
  memory.isUnderWay = true
  state.contextTurnCount += 1
  state.lastProviderID = model.providerID
  state.lastContextTokens = contextTokens

  // In a conversation a result may arrive in the middle of the person's own turn.
  const newest = messages.findLast(({ role }) => role === 'user')
  const text = newest ? messageText(newest) : ''
  const tellsResult = text.includes('<background-result')
  state.isAutonomousWakeupTurn = harness.host.isAutonomousTurn(sessionID) || (isSubagent && tellsResult)
  state.latestWakeupText = state.isAutonomousWakeupTurn && tellsResult ? text : ''

  if (!isLocal || isSpecialist) return
  const level = Math.max(state.samplingRepeatBumpLevel, reasoningRepeatLevel(messages))
  harness.host.onSamplingRepeatBumpChange(sessionID, level > 0, level)
}

/** System text and tools. */
function begin(
  harness: HarnessPluginContext,
  turn: TurnRequest,
  event: Context,
  { chosen, delegates, now, opening }: View,
  fork: ForkContext | undefined,
): void {
  const { isLocal, isSpecialist, sessionID } = turn
  const state = harness.sessionState(sessionID)
  const memory = turnMemory.of(sessionID)
  memory.gateway = chosen.gateway
  memory.hasSubagents = chosen.gateway === 'whole' || 'subagent' in chosen.tools
  if (opening) {
    if (state.frozenPrefixBaseline) state.lastPrefixFingerprint = null
    memory.frozen = opening
    state.frozenPrefixBaseline = opening.baseline
    state.lastEmittedContextState = opening.told
    state.lastEmittedDelegatesKey = delegates.join(',')
    state.stickyContextDeltas = []
  }
  if (fork?.mode === 'same_model_cache_exact') {
    event.system = [...fork.system]
    event.tools = Object.fromEntries(
      Object.entries(fork.tools).map(([name, { description, input }]) => [
        name,
        { description, input: recordOf(input) ?? {} },
      ]),
    )
    return
  }
  if (opening || !state.frozenSessionDate) state.frozenSessionDate = now.date
  const dated = event.system.map(({ text }) => pinTodayDateLines(text, state.frozenSessionDate))
  // An agent with a task of its own has its prompt from the engine.
  const own = isSpecialist ? [] : [state.frozenPrefixBaseline?.customSysPrompt ?? '']
  const system = isLocal && !isSpecialist ? own : [...dated, ...own]
  event.system = system.map((text) => ({ type: 'text', text }))
  if (!isSpecialist) event.tools = chosen.tools
}
