import { leastConfidenceBps } from './admission.ts'
import type { NormalizedFastPathPrompt } from './normalize-prompt.ts'
import type { FastPathRule } from './rule.ts'

/** A small model that finds the rule for a prompt by what it means. The program brings none. */
export interface FastPathR2Classifier {
  /** Undefined when no rule fits, or when there isn't time enough. */
  classify(
    prompt: string,
    candidates: readonly FastPathRule[],
    budgetMs: number,
  ): Promise<{ readonly ruleId: string; readonly confidenceBps: number } | undefined>
  /** How sure it has to be of a rule, if more than others. */
  resolveRuleMinConfidenceBps?(ruleId: string): number | undefined
}

export interface ClassifiedRule {
  readonly rule: FastPathRule
  /** In ten thousandths. A matcher is always sure. */
  readonly confidenceBps: number
}

const longest = { chars: 120, words: 14 }
const budgetMs = 350

/** Longer prompts are meant for a model that can do something about them. */
export const canClassify = ({ canonicalTokens, rawCharCount }: NormalizedFastPathPrompt): boolean =>
  rawCharCount <= longest.chars && canonicalTokens.length <= longest.words

export async function classifyPrompt(
  classifier: FastPathR2Classifier,
  prompt: string,
  candidates: readonly FastPathRule[],
): Promise<ClassifiedRule | undefined> {
  const named = await classifier.classify(prompt, candidates, budgetMs)
  const rule = candidates.find(({ id }) => id === named?.ruleId)
  if (!named || !rule) return
  const { preconditions } = rule
  const own = preconditions.minConfidenceBps ?? leastConfidenceBps
  const minConfidenceBps = Math.max(own, classifier.resolveRuleMinConfidenceBps?.(rule.id) ?? 0)
  return {
    rule: { ...rule, tier: 'micro_classified', preconditions: { ...preconditions, minConfidenceBps } },
    confidenceBps: named.confidenceBps,
  }
}
