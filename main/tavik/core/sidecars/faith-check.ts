/*
 * Compares the words of a reply and of the goal with the paths of edited files, by patterns alone.
 * A correction that is already proven ends the check at once, and a reply that claims nothing
 * passes. Otherwise files named in the goal must be among the edited ones, and a goal about the
 * interface needs an edited interface file.
 */
import { goalFileNames } from './goal-words.ts'

export interface ClaimedWork {
  readonly immutableUserGoal: string
  readonly editedRelPaths: readonly string[]
  readonly draftReply: string
  /** What the check against the turn's receipts has found. It counts more. */
  readonly layer1DeterministicCorrection: string | null
  readonly priorSemanticRetries: number
}

export interface FaithCheck {
  readonly status: 'layer1_enforced' | 'aligned' | 'partial_goal_completion'
  readonly confidence: number
  readonly shouldTriggerSelfCheck: boolean
  readonly correctionPrompt: string | null
}

const claim = /\b(implemented|updated|wired|added|completed|pulled|finished|shipped|fixed)\b/i
const pageGoal = /\b(ui|render|rendered|bare app|bareapp|component|button|panel|modal|view)\b/i
const pageFile = /\/ui\/|bareapp|\/client\/|\.(tsx|css)$/i

/** Whether a reply that claims to be done fits the files that were edited. */
export function evaluateSemanticFaithCheck(work: ClaimedWork): FaithCheck {
  const { draftReply, editedRelPaths, immutableUserGoal: goal, layer1DeterministicCorrection: proven } = work
  // An empty correction counts as none, like null.
  if (proven) {
    return { status: 'layer1_enforced', confidence: 1, shouldTriggerSelfCheck: true, correctionPrompt: proven }
  }
  const aligned = { status: 'aligned', shouldTriggerSelfCheck: false, correctionPrompt: null } as const
  if (!claim.test(draftReply)) return { ...aligned, confidence: 0.92 }

  const edited = editedRelPaths.map((file) => file.toLowerCase())
  // Compares the ends of paths without regard to case, so a goal that names `Parse.ts` is met by
  // an edit of `src/parse.ts`.
  const missing = goalFileNames(goal).filter((name) => !edited.some((file) => file.endsWith(name.toLowerCase())))
  const lacksPage = pageGoal.test(goal) && !edited.some((file) => pageFile.test(file))
  if (missing.length === 0 && !lacksPage) return { ...aligned, confidence: 0.94 }

  // When both things are lacking, only the named files are told.
  const detail =
    missing.length > 0
      ? `explicit target file(s) not edited (${missing.join(', ')})`
      : 'goal requires UI/rendering changes, but git diff only touched non-UI/schema files'
  // A correction is asked for once. With one earlier retry the status is still
  // 'partial_goal_completion', but there is no prompt, so the turn can't go round in circles.
  const mayCorrect = work.priorSemanticRetries < 1
  return {
    status: 'partial_goal_completion',
    confidence: 0.89,
    shouldTriggerSelfCheck: mayCorrect,
    correctionPrompt: mayCorrect
      ? `[Semantic FaithCheck] Draft reply claims completion, but ${detail}. Complete the remaining user requirement or report accurately what remains.`
      : null,
  }
}
