/*
 * Records each ended call as a step on the agent's way and has the sidecars judge the way at every
 * third one. `superviseStep` keeps the steps in the session's state, notes each judgement as an
 * observation, and returns a cue only if the supervisor's role is active. If the judgement is to
 * escalate, a rescue brief is built and its size noted as a second observation.
 */
import type { SidecarCoordinator } from '../../tavik/core/sidecars/coordinator.ts'
import type { SidecarRole } from '../../tavik/core/sidecars/promotion.ts'
import { firstNonEmptyString } from '../core/tool-calls.ts'
import { isKnown } from '../core/tracked-files.ts'
import type { EndedCall } from './call-outcome.ts'
import type { CallScene } from './call-scene.ts'

/**
 * The oldest steps beyond this number are dropped, which also limits what the supervisor is given.
 */
const keptSteps = 48
const keptOfTarget = 160
const judgedEvery = 3
const mostCitations = 12
const namedFiles = 8

/** Shows a small model where the agent goes. Gives what it has to say of it. */
export function superviseStep(scene: CallScene, { input, tool }: EndedCall, isMutation: boolean): readonly string[] {
  const { harness, state } = scene
  const { sidecars } = harness.neighbours
  // Without sidecars, or with their mode off, steps aren't even recorded.
  if (!sidecars || sidecars.getMode() === 'off') return []
  const goal = state.latestUserTurnText || state.originalUserGoal
  // The first that isn't empty counts, and a call with none of these goes by its tool's name.
  const target = firstNonEmptyString(input, 'path', 'command', 'pattern') || tool
  // Counts on from the last step instead of the length of the list, which stays at 48 once it is
  // full: step 49 is followed by 50.
  const step = (state.sidecarTrajectorySteps.at(-1)?.step ?? 0) + 1
  const matchesGoal = sidecars.goalMentionsTarget(goal, target)
  // Keeps the first step that touched what the goal mentions; later matches don't move it.
  if (matchesGoal) state.sidecarTargetFoundAtStep ??= step
  // The goal was compared with the whole target. Only the stored copy is cut to 160 characters.
  const taken = { step, tool, target: target.slice(0, keptOfTarget), isMutation, matchesGoal }
  state.sidecarTrajectorySteps = [...state.sidecarTrajectorySteps, taken].slice(-keptSteps)
  // Steps 3, 6 and 9 are judged. The others have been recorded by now and are part of the next
  // judgement.
  if (step % judgedEvery !== 0) return []

  const { editEpoch, sidecarTargetFoundAtStep: targetFoundAtStep } = state
  const { probabilities, tailCueIfActive, topLabel } = sidecars.superviseTrajectory({
    immutableUserGoal: goal,
    stepNumber: step,
    editEpoch,
    targetFoundAtStep,
    recentSteps: state.sidecarTrajectorySteps,
    distinctFilesViewed: state.viewedAbsPaths.size,
  })
  // Observed in whatever mode the role is, so that judgements can be followed before they have any
  // effect.
  observe(scene, sidecars, 'trajectory_supervisor', step, `${topLabel} (step=${step}, editEpoch=${editEpoch})`, {
    topLabel,
    probabilities,
    targetFoundAtStep,
  })
  if (topLabel === 'escalate_to_frontier') prepareRescue(scene, sidecars, goal, step)
  const isActive = sidecars.getRoleEffectiveMode('trajectory_supervisor') === 'active'
  return isActive && tailCueIfActive ? [tailCueIfActive] : []
}

/** What a larger model would have to know to take over. Only noted for now. */
function prepareRescue(scene: CallScene, sidecars: SidecarCoordinator, goal: string, step: number): void {
  const { editEpoch, trackedFiles } = scene.state
  const files = [...trackedFiles.values()]
  const edited = files.filter((file) => file.edited).map(({ relPath }) => relPath)
  const known = files.filter(isKnown)
  // Only the estimated size is used of the brief; the brief itself goes nowhere from here.
  const { estimatedTokens } = sidecars.buildFrontierRescueBrief({
    immutableUserGoal: goal,
    verifiedMemTraceCitations: known.slice(0, mostCitations).map(({ diskHash, relPath }) => ({ relPath, diskHash })),
    gitDiffStat:
      edited.length > 0
        ? `${edited.length} edited file(s): ${edited.slice(0, namedFiles).join(', ')}`
        : '(clean working tree)',
    blockerSummary: `Trajectory Supervisor predicted escalate_to_frontier at step #${step} (editEpoch=${editEpoch}).`,
  })
  observe(scene, sidecars, 'router_rescue', step, `supervisor_rescue (step=${step}, estTokens=${estimatedTokens})`, {
    trigger: 'trajectory_escalate_to_frontier',
    estimatedTokens,
    citationCount: Math.min(known.length, mostCitations),
  })
}

function observe(
  { harness, sessionId }: CallScene,
  sidecars: SidecarCoordinator,
  role: SidecarRole,
  stepOrTurn: number,
  summary: string,
  prediction: object,
): void {
  harness.diag.sidecarShadowEvaluations += 1
  const mode = sidecars.getRoleEffectiveMode(role)
  sidecars.recordObservation({ sessionId, role, mode, stepOrTurn, summary, prediction })
}
