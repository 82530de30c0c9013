import { Effect, Schema } from 'effect'
import type { ToolContext, ToolDefinition } from '#platform/engine/index.ts'
import type { SymbolicLedgerRuntime } from '../../tavik/core/runtimes.ts'
import type { HarnessPluginContext } from '../context.ts'
import { saveTavikLedger, tavikSession } from './tavik-session.ts'
import { toolWork } from './tool-work.ts'

const text = Schema.optional(Schema.String)

const Input = Schema.Struct({
  action: Schema.Literals([
    'propose_hypothesis',
    'declare_prediction',
    'register_subgoal',
    'approve_tainted_once',
    'status',
  ]),
  id: text,
  claim: text,
  distinguishingProbe: text,
  commandOrSignature: text,
  expectedExit: Schema.optional(Schema.Finite),
  expectedSignalSubstring: text,
  testsHypothesisId: text,
  title: text,
  verifyCommand: text,
  affectedPaths: Schema.optional(Schema.Array(Schema.String)),
  taintedActionSignature: text,
})
type Input = typeof Input.Type

/** What an agent believes, expects and has proven, as Agent Tavik keeps it for the session. */
export function tavikLedgerTool(harness: HarnessPluginContext): readonly ToolDefinition[] {
  const { tavik } = harness.neighbours
  if (!tavik) return []
  return [
    {
      name: 'tavik_ledger',
      description:
        'Manage Agent Tavik symbolic hypotheses, Predict-Before-Verify expectations, monotonic subgoal landmarks, and one-shot tainted-session approvals.',
      options: { codemode: false },
      input: Input,
      execute: Effect.fnUntraced(function* (input: Input, { sessionID }: ToolContext) {
        const runtime = yield* toolWork(() => tavik.runtimes.of(tavikSession(harness, sessionID)))
        // Nobody can judge an action that isn't there yet.
        if (input.action === 'approve_tainted_once') return { content: 'Make the call; the person is asked then.' }
        const missing = note(runtime, input)
        if (missing) return { content: `Error: \`${missing}\` is required for \`${input.action}\`.` }
        const { subgoals } = yield* toolWork(() => saveTavikLedger(harness, tavik, runtime, sessionID))
        const { hypothesisTracker: tracker, sessionTainted } = runtime
        const status = {
          action: input.action,
          activeHypotheses: tracker.getActiveHypothesisCount(),
          falsifiedDeadEnds: tracker.exportSnapshot().falsifiedDeadEnds.length,
          subgoals,
          sessionTainted,
          predictionCalibrationPct: tracker.getPredictionCalibrationPct(),
          predictionChecks: tracker.getPredictionCounts(),
        }
        return { content: JSON.stringify(status, null, 2) }
      }),
    },
  ]
}

/** Changes what is known, or gives the name of what is missing for that. */
function note(runtime: SymbolicLedgerRuntime, input: Input): string | undefined {
  switch (input.action) {
    case 'propose_hypothesis': {
      const claim = input.claim?.trim()
      if (!claim) return 'claim'
      const probe = input.distinguishingProbe?.trim() || undefined
      runtime.hypothesisTracker.addHypothesis(nameOf(input, 'hyp'), claim, probe)
      // Two that could both be true: something has to tell them apart before the code changes.
      if (runtime.hypothesisTracker.getActiveHypothesisCount() > 1)
        runtime.ranDistinguishingProbeSinceHypotheses = false
      return
    }
    case 'declare_prediction':
      runtime.stagedPrediction = {
        commandOrSignature: input.commandOrSignature?.trim() || undefined,
        expectedExit: Math.trunc(input.expectedExit ?? 0),
        expectedSignalSubstring: input.expectedSignalSubstring,
        testsHypothesisId: input.testsHypothesisId?.trim() || 'default',
      }
      return
    case 'register_subgoal': {
      const verifyCommand = input.verifyCommand?.trim()
      if (!verifyCommand) return 'verifyCommand'
      const id = nameOf(input, 'sg')
      runtime.landmarkGuard.registerSubgoal(id, input.title?.trim() || id, verifyCommand)
      const paths = input.affectedPaths?.map((path) => path.trim()).filter(Boolean) ?? []
      if (paths.length > 0) runtime.subgoalAffectedPaths.set(id, paths)
    }
  }
}

const nameOf = ({ id }: Input, kind: string) => id?.trim() || `${kind}_${Date.now()}`
