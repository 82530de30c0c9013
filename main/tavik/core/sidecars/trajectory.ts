/*
 * Judges from the latest steps how an agent is doing and picks a cue for it. countSteps boils the
 * steps down to three counts, scoresOf turns these and the session's progress into points for each
 * label, and superviseTrajectory turns the points into chances. The likeliest label decides the
 * cue. Nothing is remembered between calls, so the caller passes in the whole state.
 */
import type { TrajectoryStep } from '../../../harness/core/harness-session.ts'
import { goalKeywords } from './goal-words.ts'

/** How the agent is doing. Of equal chances the first counts. */
const labels = ['on_track', 'ready_to_edit', 'scope_creep', 'semantic_loop', 'escalate_to_frontier'] as const
export type TrajectoryLabel = (typeof labels)[number]

export interface SupervisedWork {
  readonly immutableUserGoal: string
  readonly stepNumber: number
  /** How many edits there were. */
  readonly editEpoch: number
  /** The first step that touched what the goal is about. */
  readonly targetFoundAtStep: number | null
  readonly recentSteps: readonly TrajectoryStep[]
  readonly distinctFilesViewed: number
}

export interface Supervision {
  readonly stepNumber: number
  readonly topLabel: TrajectoryLabel
  readonly probabilities: Readonly<Record<TrajectoryLabel, number>>
  /** For the model, if the supervisor may speak to it. */
  readonly tailCueIfActive: string | null
}

const judgedSteps = 6
/**
 * Longer targets are compared by their beginning only, so two long commands that differ after 96
 * characters count as a repeat.
 */
const longestTarget = 96

const cues: Readonly<Record<TrajectoryLabel, string | null>> = {
  on_track: null,
  ready_to_edit:
    '[Trajectory Supervisor: Target symbol located — stop exploratory reads and apply the minimal concrete edit to the target file now.]',
  scope_creep:
    "[Trajectory Supervisor: Scope creep detected — recent inspections drifted away from the user's requested target. Return to the pinned user goal and edit only the requested file.]",
  semantic_loop:
    '[Trajectory Supervisor: Semantic re-read loop detected — stop re-reading the same files and execute your concrete edit or test now.]',
  escalate_to_frontier:
    '[Trajectory Supervisor: Prolonged zero-edit local stall — prepare distilled frontier rescue handoff.]',
}

/** Judges the last steps: whether they lead to the goal, go astray or turn in circles. */
export function superviseTrajectory(work: SupervisedWork): Supervision {
  const scores = scoresOf(work)
  const highest = Math.max(...Object.values(scores))
  // Subtracting the highest score gives the best label a weight of 1 and the others less, so the
  // exponential can't overflow and the total is never zero.
  const weightOf = (label: TrajectoryLabel) => Math.exp(scores[label] - highest)
  const total = labels.reduce((sum, label) => sum + weightOf(label), 0)
  const chanceOf = (label: TrajectoryLabel) => Math.round((weightOf(label) / total) * 10_000) / 10_000
  const probabilities = {
    on_track: chanceOf('on_track'),
    ready_to_edit: chanceOf('ready_to_edit'),
    scope_creep: chanceOf('scope_creep'),
    semantic_loop: chanceOf('semantic_loop'),
    escalate_to_frontier: chanceOf('escalate_to_frontier'),
  }
  // The sort is stable and compares rounded chances, so labels that agree to four places keep the
  // order of the list.
  const topLabel = labels.toSorted((one, other) => probabilities[other] - probabilities[one])[0]!
  return { stepNumber: work.stepNumber, topLabel, probabilities, tailCueIfActive: cues[topLabel] }
}

/**
 * The points only mean something next to each other. Step 10, the target found at step 7, no edit
 * and six reads of one matching file give ready_to_edit 1.8 + 1.1 + 0.5 = 3.4, just ahead of
 * semantic_loop with -1.4 + 0.95 * 5 = 3.35.
 */
function scoresOf(work: SupervisedWork): Readonly<Record<TrajectoryLabel, number>> {
  const { distinctFilesViewed, stepNumber, targetFoundAtStep } = work
  const { astray, readOnlyRun, repeats } = countSteps(work)
  const hasNoEdit = work.editEpoch === 0
  const isFound = targetFoundAtStep !== null
  // Stays 0 while nothing is found, so the rewards for time since then can't apply.
  const sinceFound = isFound ? Math.max(0, stepNumber - targetFoundAtStep) : 0
  const plus = (condition: boolean, points: number) => (condition ? points : 0)
  // Without an edit, a found target speaks for ready_to_edit most from 2 to 8 steps on. From 4
  // steps on it also adds to scope_creep, which keeps that when the other reward ends.
  return {
    on_track: 1.6 - 0.35 * astray - 0.45 * repeats - plus(hasNoEdit && sinceFound >= 3, 1.2),
    ready_to_edit:
      (isFound && hasNoEdit ? 1.8 : -0.8) +
      plus(sinceFound >= 2 && sinceFound <= 8, 1.1) +
      plus(readOnlyRun >= 4 && astray <= 2, 0.5),
    scope_creep:
      -1.1 +
      0.75 * astray +
      plus(isFound && hasNoEdit && sinceFound >= 4, 1.45) +
      plus(distinctFilesViewed >= 6 && hasNoEdit, 0.7),
    semantic_loop: -1.4 + 0.95 * repeats + plus(stepNumber >= 30 && hasNoEdit, 1.2),
    escalate_to_frontier: -2.2 + plus(stepNumber >= 45 && hasNoEdit, 2.6) + plus(repeats >= 3 && stepNumber >= 24, 1.3),
  }
}

function countSteps({ immutableUserGoal, recentSteps }: SupervisedWork) {
  const steps = recentSteps.slice(-judgedSteps)
  const words = [...goalKeywords(immutableUserGoal)]
  // Case and spacing are evened out, so that the same command written a little differently counts
  // as a repeat.
  const targets = steps.map(({ target }) => target.toLowerCase().replace(/\s+/g, ' ').trim().slice(0, longestTarget))
  // An edit is never astray. A read is, unless it is marked as matching or its target holds a word
  // of the goal; if the goal yields no words, only the mark helps.
  const isAstray = ({ isMutation, matchesGoal, target }: TrajectoryStep) =>
    !isMutation && !matchesGoal && !words.some((word) => target.toLowerCase().includes(word))
  // Targets a, b, a make one repeat. A single edit among the judged steps sets readOnlyRun to 0,
  // wherever it stands.
  return {
    repeats: targets.length - new Set(targets).size,
    astray: steps.filter(isAstray).length,
    readOnlyRun: steps.some(({ isMutation }) => isMutation) ? 0 : steps.length,
  }
}
