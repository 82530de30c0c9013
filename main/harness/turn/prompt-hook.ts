import { Effect } from 'effect'
import type { SessionHooks } from '#platform/engine/index.ts'
import { typedPrompt } from '../compaction/typed-prompt.ts'
import type { HarnessPluginContext } from '../context.ts'
import type { HarnessSessionState } from '../core/harness-session.ts'
import { estimateTokens } from '../core/tokens.ts'
import { endsOfPrompt } from '../core/truncate-middle.ts'
import { freshReceipts } from '../core/turn-receipts.ts'
import { recallProjectKnowledge } from '../prompt/knowledge-recall.ts'
import { localProvider } from '../prompt/model-label.ts'
import { failingTo } from './failing-to.ts'
import { turnMemory } from './turn-memory.ts'

/**
 * Hears of a person's prompt before it joins the transcript, and adds what the project's notes know about it. What the
 * person wants is learned from the messages of the next request, as not every prompt comes by here.
 */
export const receivePrompt = Effect.fnUntraced(function* (
  harness: HarnessPluginContext,
  { prompt, sessionID }: SessionHooks['prompt'],
) {
  const typed = endsOfPrompt(typedPrompt(prompt.text))
  const state = harness.sessionState(sessionID)
  const memory = turnMemory.of(sessionID)
  memory.ownTurns = 0
  state.idleCalls = 0 // words in mid-turn may show it a way on
  // What a turn may claim at its end counts from its beginning, also when the person says something in between.
  if (!memory.isUnderWay) state.receipts = freshReceipts(state.seq)
  followGoalMode(state, typed)
  if (!typed) return
  // The person may have mended what has failed.
  harness.neighbours.tavik?.runtimes.peek(sessionID)?.hypothesisTracker.allowRetries()
  predictRoute(harness, sessionID, prompt.text, typed)

  if (!harness.cfg.knowledgeRecall) return
  const { contextTokens, providerID } = harness.providerAndContext(sessionID)
  const budget = providerID !== localProvider || contextTokens > 16_384 ? 2400 : contextTokens > 8192 ? 1800 : 1200
  const knowledge = yield* Effect.promise(() =>
    failingTo('', 'knowledge-recall', () => recallProjectKnowledge(state.cwd, typed, process.env, budget)),
  )
  if (!knowledge) return
  prompt.text = `${prompt.text}\n\n${knowledge}`
  harness.diag.knowledgeRecalls += 1
})

export type GoalMode = Pick<
  HarnessSessionState,
  'isGoalModeTurn' | 'goalModeStatus' | 'goalVerifyGateRetries' | 'cleanVerifyReceipts'
>

/** With `/goal` the agent works on until the goal is proven. */
export function followGoalMode(state: GoalMode, typed: string): void {
  if (/^\/goal\s+(clear|stop|off|reset|none|cancel)[.!]*$/i.test(typed)) {
    state.isGoalModeTurn = false
    state.goalModeStatus = 'inactive'
  } else if (/^\/goal(\s|$)/.test(typed)) {
    state.isGoalModeTurn = true
    state.goalModeStatus = 'active'
    state.goalVerifyGateRetries = 0
    state.cleanVerifyReceipts = []
  } else {
    state.isGoalModeTurn = typed.includes('[GOAL_COMPLETE]') || state.goalModeStatus === 'active'
  }
}

const deepWork = /\b(refactor|migrate|multi-repo|architecture|across all|end-to-end)\b/i
const smallWork = /\b(title|classify|summarize|triage|grep)\b/i
const sourceFile = /(?<!\S)\S+\.(?:ts|tsx|vesk|swift|rs|py|css|html)\b/g
const longestSmallWork = 220
const manyFiles = 4

/** Lets the small models say which model they would have chosen. Nothing follows from it yet. */
function predictRoute(
  { diag, neighbours, providerAndContext, sessionState }: HarnessPluginContext,
  sessionId: string,
  prompt: string,
  typed: string,
) {
  const { sidecars } = neighbours
  if (!sidecars || sidecars.getMode() === 'off') return
  const { providerID } = providerAndContext(sessionId)
  const isLocal = providerID === localProvider
  const estimatedFilesToTouch = typed.match(sourceFile)?.length ?? 0
  const isDeep = deepWork.test(typed) || estimatedFilesToTouch >= manyFiles
  const { chosenTier, reason, scores } = sidecars.routeSidecarTier({
    promptTokens: Math.max(1, estimateTokens(prompt)),
    estimatedFilesToTouch,
    isAuxiliarySystemOneTask: !isDeep && typed.length <= longestSmallWork && smallWork.test(typed),
    requiresMultiRepoOrDeepRefactor: isDeep,
    offlineLocalOnlyMode: isLocal,
    localZuzuravHealthy: isLocal,
    localBrevletHealthy: false,
  })
  diag.sidecarShadowEvaluations += 1
  const role = 'router_rescue'
  sidecars.recordObservation({
    sessionId,
    role,
    mode: sidecars.getRoleEffectiveMode(role),
    stepOrTurn: sessionState(sessionId).contextTurnCount,
    summary: `turn_route=${chosenTier} (${reason})`,
    prediction: { trigger: 'turn_prompt', chosenTier, reason, scores, activeProviderId: providerID },
  })
}
