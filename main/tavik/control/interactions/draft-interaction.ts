/*
 * Builds the question that an agent puts to a person, with a title, a prompt, Markdown context and
 * choices, from the ledger and from texts of the session. `draftDecisionInteraction` has
 * `synthesizeDecisionDraft` write it and then asks the reversibility gate whether it may go out at
 * once or has to wait as a draft. Guidance, last question, goal and claims are redacted before
 * anything is made of them. Ids given to hypotheses here come back with the person's answer, where
 * `chosenHypothesis` finds the hypothesis again, so both sides must keep the same prefix and the
 * same way of cleaning ids.
 */
import type { InteractionChannel, InteractionChoice } from '#shared/contracts/interactions.ts'
import { evaluateReversibilityGate } from '../../core/gates.ts'
import type { TavikHypothesis, TavikSymbolicStateLedger } from '../../core/ledger.ts'
import { redactDecisionText } from './redact-decision-text.ts'
import { synthesizeDecisionChoices } from './synthesize-choices.ts'

/** A question that only a person can decide, ready to be sent. */
export interface DecisionDraft {
  readonly title: string
  readonly prompt: string
  /** Markdown. */
  readonly supportingContext: string
  readonly choices: readonly InteractionChoice[]
  readonly allowFreeform: true
}

export interface DecisionSource {
  readonly ledger: TavikSymbolicStateLedger | null
  /** What the agent, or whoever asks for it, wants to know. */
  readonly guidance?: string
  readonly sessionTitle?: string
  /** What the agent said last. */
  readonly recentQuestionText?: string
}

export interface DecisionRequest extends DecisionSource {
  readonly channel?: InteractionChannel
  readonly sessionTainted?: boolean
  readonly confirmTaintedSend?: boolean
}

/** A conversation that has read untrusted text sends nothing out before its person has seen it. */
export function draftDecisionInteraction(request: DecisionRequest) {
  const { channel = 'in_app', confirmTaintedSend, sessionTainted = false } = request
  const draft = synthesizeDecisionDraft(request)
  // The taint is the one input that differs between requests; the rest is fixed.
  const gate = evaluateReversibilityGate({
    reversibilityTier: 3,
    capability: 'send',
    configuredDecision: 'allow',
    insideWorkspace: true,
    hasReversiblePass: true,
    unlockedSubgoals: 0,
    regressedSubgoals: 0,
    tainted: sessionTainted,
  })
  // Held only if three things meet: the gate objects, the channel leads out of the app, and nobody
  // has confirmed. A tainted request that names no channel counts as `in_app` and is therefore
  // open. The draft is returned either way.
  const isHeld = gate.decision !== 'allow' && channel !== 'in_app' && confirmTaintedSend !== true
  return {
    draft,
    recommendedState: isHeld ? ('draft' as const) : ('open' as const),
    heldForTaintConfirmation: isHeld,
    taintReason: isHeld ? gate.reason : null,
  }
}

const mostHypotheses = 4
const longestClaim = 96
const longestProbe = 140

export function synthesizeDecisionDraft(source: DecisionSource): DecisionDraft {
  // A missing text becomes empty, which lets the `||` chain of the prompt pass on to the next
  // source.
  const guidance = redactDecisionText(source.guidance?.trim() ?? '')
  const question = redactDecisionText(source.recentQuestionText?.trim() ?? '')
  const goal = redactDecisionText(source.ledger?.goalContract.verbatimPrompt.trim() ?? '')
  const hypotheses = source.ledger?.activeHypotheses ?? []
  // A single hypothesis leaves nothing to choose between, so it gives no directions; of six, the
  // first four are offered.
  const directions = hypotheses.length >= 2 ? hypotheses.slice(0, mostHypotheses) : []

  // The first list that isn't empty gives the choices. This order differs from that of the prompt:
  // with two hypotheses and no guidance, the prompt is the agent's question, while the choices are
  // the hypotheses.
  const candidates = [
    synthesizeDecisionChoices(guidance),
    hypothesisChoices(directions, hypotheses),
    synthesizeDecisionChoices(question),
  ]
  const claims = directions.map(({ claim }, index) => `${index + 1}. ${redactDecisionText(claim)}`)
  const prompt =
    guidance ||
    question ||
    (claims.length > 0 && [whichDirection, ...claims].join('\n')) ||
    (goal && `Blocked on a decision to complete: ${goal}`) ||
    'Decision needed to unblock this agent session.'
  const firstLine = prompt.split('\n')[0]?.trim()
  // The goal is left out of the context when the prompt already says it word for word.
  return {
    title: shortenDecisionTitle(firstLine || source.sessionTitle || goal),
    prompt,
    supportingContext: describeWork(source.ledger, goal === prompt ? '' : goal),
    choices: candidates.find(({ length }) => length > 0) ?? anyDirection,
    allowFreeform: true,
  }
}

const whichDirection = 'Please confirm which direction this session should lock in:'

const anyDirection: readonly InteractionChoice[] = [
  { id: 'proceed_recommended', label: 'Proceed with recommended path', recommended: true },
  { id: 'defer_scope', label: 'Defer / narrow scope for now' },
  { id: 'custom_direction', label: 'Provide alternate direction', requireReason: true },
]

/** Begins the id of a choice that stands for a hypothesis. */
const hypothesisPrefix = 'hyp_'

/** Recommended is the first one that can be tried out. */
function hypothesisChoices(
  directions: readonly TavikHypothesis[],
  all: readonly TavikHypothesis[],
): readonly InteractionChoice[] {
  // Searched among all hypotheses, not just those shown. If none has a probe, -1 becomes 0 and the
  // first is recommended; if only the sixth has one, index 5 matches none of the four shown and no
  // choice is marked.
  const recommended = Math.max(
    0,
    all.findIndex(({ distinguishingProbe }) => distinguishingProbe),
  )
  // Redacts before it cuts, since half a secret might no longer match its pattern. An id that is
  // empty is replaced by the position, counted from 1.
  return directions.map(({ claim, distinguishingProbe: probe, id }, index) => ({
    id: `${hypothesisPrefix}${choiceIdOf(id) || index + 1}`,
    label: redactDecisionText(claim).slice(0, longestClaim),
    ...(probe && { description: `Probe: ${redactDecisionText(probe).slice(0, longestProbe)}` }),
    ...(index === recommended && { recommended: true }),
  }))
}

/**
 * Turns `cache:stale` into `cache_stale`. This can't be undone, so `chosenHypothesis` cleans the
 * known ids again to compare them.
 */
const choiceIdOf = (hypothesisId: string) => hypothesisId.replace(/[^\w-]/g, '_')

/** The hypothesis that a choice stands for, if it does. */
export function chosenHypothesis(
  { activeHypotheses }: TavikSymbolicStateLedger,
  choiceId = '',
): TavikHypothesis | undefined {
  // Choices read from a text, such as `opt_2`, and a missing id stand for no hypothesis.
  if (!choiceId.startsWith(hypothesisPrefix)) return undefined
  const name = choiceId.slice(hypothesisPrefix.length)
  return activeHypotheses.find(({ id }) => id === name || choiceIdOf(id) === name)
}

const longestTitle = 84
/** A title isn't cut at a word before this place. */
const leastTitle = 32

/**
 * Text of up to 84 characters stays whole. Of a longer one the first 81 are taken and cut at their
 * last blank if that lies beyond place 32, so a blank at 70 leaves 70 characters and the ellipsis.
 * The fallback serves only blank text.
 */
export function shortenDecisionTitle(text: string, fallback = 'Decision needed'): string {
  const title = text.replace(/\s+/g, ' ').trim()
  if (title.length <= longestTitle) return title || fallback
  const start = title.slice(0, longestTitle - 3)
  const blank = start.lastIndexOf(' ')
  return `${(blank > leastTitle ? start.slice(0, blank) : start).trimEnd()}…`
}

function describeWork(ledger: TavikSymbolicStateLedger | null, goal: string): string {
  // Without a ledger the lists are empty, so no section is written and the context is an empty
  // string.
  const { confirmedInvariants = [], falsifiedDeadEnds = [], subgoals = [] } = ledger ?? {}
  const reached = subgoals.filter(({ status }) => status === 'verified_locked')
  // Gives one block or none, so that spreading it leaves out headings with nothing below them.
  const section = (heading: string, lines: readonly string[]) =>
    lines.length > 0 ? [[`### ${heading}`, ...lines.map(redactDecisionText)].join('\n')] : []
  // The heading of the progress counts all subgoals, though five at most are listed: with 2 of 7
  // locked it says 2/7 above five lines.
  return [
    ...section('Session Goal', goal ? [goal] : []),
    ...section(
      'Confirmed Facts',
      confirmedInvariants.slice(0, 5).map(({ fact }) => `- ${fact}`),
    ),
    ...section(
      'Ruled-Out Approaches',
      falsifiedDeadEnds
        .slice(0, 4)
        .map(({ approachSignature, counterexampleSummary }) => `- **${approachSignature}**: ${counterexampleSummary}`),
    ),
    ...section(
      `Progress (${reached.length}/${subgoals.length} verified)`,
      subgoals.slice(0, 5).map((subgoal) => `- [${reached.includes(subgoal) ? 'x' : ' '}] ${subgoal.title}`),
    ),
  ].join('\n\n')
}
