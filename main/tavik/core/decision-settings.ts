/*
 * Keeps the named thresholds with their defaults, resolves them against overrides, and builds
 * bundles in which questions and their settings are apart. In a bundle, a question's own decision
 * is merged with the setting of the same id, checked against the question's kind and kept if it
 * says anything; settings that belong to no question follow. The digest is taken from the
 * questions without their decisions, so a tuned threshold leaves it as it was, while a reworded
 * question changes it.
 */
import { createHash } from 'node:crypto'
import { recordOf } from '#shared/json/fields.ts'
import type { DecisionBundle, DecisionOverride, DecisionQuestion } from './decisions.ts'

/** A place where a model's probability becomes a yes or a no. */
export interface DecisionSettingDefinition {
  readonly name: DecisionSettingName
  readonly kind: 'bool'
  /** The threshold in ten thousandths. */
  readonly defaultBps: number
  readonly defaultThreshold: number
  readonly description: string
}

export type DecisionOverrides = Readonly<Record<string, number | DecisionOverride>>

/**
 * Each entry is a threshold in ten thousandths and its description. The keys also make up
 * DecisionSettingName, so a new entry here extends the type and the list of definitions.
 */
const defaults = {
  'router.fallback': [5000, 'One Router fallback decision threshold when no calibrated override is present.'],
  'fastpath.r2.min_confidence': [
    9200,
    'Agent Tavik Fast-Path R2 micro-classifier minimum calibrated confidence floor.',
  ],
  'slack.triage.impact_min': [4500, 'Ambient Slack triage minimum mission impact probability floor.'],
  'slack.triage.silence_bias': [7800, 'Ambient Slack triage silence bias threshold required to interject in thread.'],
  'slack.triage.urgent_override': [9200, 'Ambient Slack triage urgent override probability threshold.'],
  'guardian.allow_cutoff': [8500, 'Pre-execution Action Review Guardian allow confidence cutoff.'],
  'guardian.deny_cutoff': [8000, 'Pre-execution Action Review Guardian deny confidence cutoff.'],
  'voice.ambient.wake': [8500, 'Two-tier ambient room voice wake gate probability threshold.'],
  'memory.predicate.generalize': [7000, 'Memory applicability predicate confidence gate for scope generalization.'],
  'delegate.escalate.confidence': [7800, 'Confidence threshold for sovereign local-to-cloud delegation cascade.'],
  'judge.cascade.confidence': [7800, 'Confidence threshold for fast System One judge to frontier judge cascade.'],
} as const
export type DecisionSettingName = keyof typeof defaults

/**
 * Looks at own keys only, so that an inherited name such as "toString" doesn't pass as a setting.
 */
export const isKnownDecisionSetting = (name: string): name is DecisionSettingName => Object.hasOwn(defaults, name)

export const decisionSettings: readonly DecisionSettingDefinition[] = Object.keys(defaults)
  .filter(isKnownDecisionSetting)
  .map((name) => {
    // For example, 9200 becomes a default threshold of 0.92.
    const [defaultBps, description] = defaults[name]
    return { name, kind: 'bool', defaultBps, defaultThreshold: defaultBps / 10_000, description }
  })

/** What small models are asked. */
export const decisionQuestions: readonly DecisionQuestion[] = [
  {
    id: 'fastpath.r2.min_confidence',
    kind: 'bool',
    instructions:
      'Probability that a short user prompt strictly matches one read-only or phatic Agent Tavik Fast-Path rule with zero hidden coding/mutation intent.',
    inputFields: ['normalized_prompt', 'candidate_rules'],
    decision: { threshold: defaults['fastpath.r2.min_confidence'][0] / 10_000 },
  },
  {
    id: 'brevlet.step_zero.chunk_fidelity',
    kind: 'score',
    instructions:
      'Score each candidate Step-0 repository chunk for Epoch 0 briefing fidelity: 0=omit (irrelevant noise), 1=one_line (ambient metadata), 2=excerpt (relevant outline/constraints), 3=full (critical target file needed verbatim).',
    inputFields: ['prompt', 'candidates'],
    levels: [0, 1, 2, 3],
    criteria: ['omit', 'one_line', 'excerpt', 'full'],
  },
]

/**
 * NaN fails both comparisons and the infinities fail one, so callers need no separate check for
 * finite numbers.
 */
export const isUnitProbability = (value: number): boolean => value >= 0 && value <= 1

/** Fails for an unknown name, and for a threshold that is none. */
export function resolveDecisionThreshold(name: string, overrides: DecisionOverrides = {}): number {
  if (!isKnownDecisionSetting(name)) throw new Error(`Unknown decision setting "${name}"`)
  const override = Object.hasOwn(overrides, name) ? overrides[name] : undefined
  // An override is a bare number or a record. A record without a threshold falls back to the
  // default, whereas a threshold of 0 is kept, since only null and undefined give way.
  const threshold = (typeof override === 'number' ? override : override?.threshold) ?? defaults[name][0] / 10_000
  if (isUnitProbability(threshold)) return threshold
  throw new Error(`Invalid override threshold ${threshold} for "${name}": must be in [0, 1]`)
}

/** What is wrong with an override; null when nothing is. */
export function validateDecisionOverride(
  { cuts, threshold, weights }: DecisionOverride,
  question?: DecisionQuestion,
): string | null {
  // Without a question there is no kind to compare with, so a standalone setting may carry a
  // threshold, cuts or weights.
  const isFor = (kind: DecisionQuestion['kind']) => !question || question.kind === kind
  if (threshold !== undefined) {
    if (!isFor('bool')) return 'a threshold applies only to a bool question'
    if (!isUnitProbability(threshold)) return `the threshold is ${threshold}, outside 0 to 1`
  }
  if (cuts !== undefined) {
    if (!isFor('score')) return 'cuts apply only to a score question'
    const problem = checkDecisionCuts(cuts)
    if (problem) return problem
    // Cuts lie between levels: four levels need three cuts. The labels are counted when a question
    // gives no levels, and with neither the count goes unchecked.
    const levels = (question?.levels ?? question?.criteria)?.length
    if (levels !== undefined && levels !== cuts.length + 1) {
      return `cuts count (${cuts.length}) does not match score levels (${levels})`
    }
  }
  if (weights !== undefined) {
    if (!isFor('choice')) return 'weights apply only to a choice question'
    const problem = checkDecisionWeights(weights)
    if (problem) return problem
    // The comparison with false matters: a question without options, or no question, yields
    // undefined and leaves the names unchecked.
    const unknown = Object.keys(weights).find((option) => question?.options?.includes(option) === false)
    if (unknown !== undefined) return `weight references unknown choice option "${unknown}"`
  }
  return null
}

function checkDecisionCuts(cuts: readonly number[]): string | null {
  if (cuts.length === 0) return 'cuts name no boundary; leave them out instead'
  for (const [index, cut] of cuts.entries()) {
    // NaN has to be caught here, because the comparison with the previous cut is false for it.
    if (!Number.isFinite(cut)) return 'every cut must be a finite number'
    if (index > 0 && cut <= cuts[index - 1]!) return 'cuts must be strictly ascending'
  }
  return null
}

function checkDecisionWeights(weights: Readonly<Record<string, number>>): string | null {
  const entries = Object.entries(weights)
  if (entries.length === 0) return 'weights name no option; leave them out instead'
  // Asks for the range and negates it, so that NaN, which fails each comparison, counts as wrong
  // too.
  const wrong = entries.find(([, weight]) => !(weight >= 1 / 16 && weight <= 16))
  return wrong ? `the weight for ${wrong[0]} is ${wrong[1]}; a weight must be finite in [0.0625, 16]` : null
}

/** Parts questions from their settings. The digest names the questions alone. Fails for the first thing that is wrong. */
export function buildDecisionBundle({ questions, settings = {} }: Pick<DecisionBundle, 'questions' | 'settings'>) {
  const effective = new Map<string, DecisionOverride>()
  const ids = new Set<string>()
  for (const question of questions) {
    const { decision, id } = question
    if (ids.has(id)) throw new Error(`Duplicate question id "${id}" in decision bundle`)
    ids.add(id)
    // Settings win member by member: a threshold of 0.7 there replaces the question's 0.5, while
    // cuts or weights that only the question has stay. The check below therefore sees the merged
    // result.
    const override = { ...decision, ...(Object.hasOwn(settings, id) ? settings[id] : {}) }
    const problem = validateDecisionOverride(override, question)
    if (problem) throw new Error(`Invalid decision settings for question "${id}": ${problem}`)
    if (!isEmptyDecisionOverride(override)) effective.set(id, override)
  }
  for (const [name, override] of Object.entries(settings)) {
    // Settings with a question's id were merged and checked above. Checking them again without the
    // question would lose the tests for kind, levels and options.
    if (ids.has(name) || isEmptyDecisionOverride(override)) continue
    const problem = validateDecisionOverride(override)
    if (problem) throw new Error(`Invalid standalone decision settings for "${name}": ${problem}`)
    effective.set(name, override)
  }
  // The questions are returned without their decisions, which by now are part of the settings.
  return {
    questions: questions.map(stripDecisionQuestion),
    settings: Object.fromEntries(effective),
    questionSetDigest: decisionQuestionSetDigest(questions),
  }
}

/**
 * An empty list of cuts or an empty record of weights is not absent. It goes on to validation and
 * is refused there.
 */
const isEmptyDecisionOverride = ({ cuts, threshold, weights }: DecisionOverride) =>
  threshold === undefined && cuts === undefined && weights === undefined

const stripDecisionQuestion = ({ decision: _, ...question }: DecisionQuestion): DecisionQuestion => question

/**
 * The order of the questions counts, as does the order within their lists; only the order of a
 * record's members is evened out.
 */
export const decisionQuestionSetDigest = (questions: readonly DecisionQuestion[]): string =>
  createHash('sha256')
    .update(stableSerializeDecision(questions.map(stripDecisionQuestion)))
    .digest('hex')

/** JSON in which the order of a record's members doesn't matter. */
export function stableSerializeDecision(value: unknown): string {
  // Array.from also visits the holes of a sparse array, which become null; map would skip them.
  if (Array.isArray(value)) return `[${Array.from(value, stableSerializeDecision).join(',')}]`
  const record = recordOf(value)
  // What JSON can't express becomes null, so that a list keeps its length and the result is a
  // string.
  if (!record) return typeof value === 'function' ? 'null' : (JSON.stringify(value) ?? 'null')
  // A member that is undefined is left out, so it gives the same text as a missing one. Names are
  // sorted by their UTF-8 bytes, which doesn't depend on a locale: b and a come out as
  // {"a":1,"b":2}.
  const members = Object.entries(record)
    .filter(([, member]) => member !== undefined)
    .toSorted(([one], [other]) => Buffer.compare(Buffer.from(one), Buffer.from(other)))
    .map(([name, member]) => `${JSON.stringify(name)}:${stableSerializeDecision(member)}`)
  return `{${members.join(',')}}`
}
