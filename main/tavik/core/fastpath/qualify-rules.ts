/*
 * Runs example prompts and a fixed corpus through the rules and gathers a message for each
 * surprise. Every prompt goes through takersOf, which asks ruleMatchesPrompt about each rule that
 * isn't disabled. Expected takers that are absent and takers where none is wanted end up in one
 * list, and an empty list means success.
 */
import { antiHijackCorpus } from './anti-hijack-corpus.ts'
import { type PromptSituation, ruleMatchesPrompt } from './match-rule.ts'
import { normalizeFastPathPrompt } from './normalize-prompt.ts'
import type { FastPathRule } from './rule.ts'

export interface QualificationReport {
  readonly ok: boolean
  /**
   * Counts disabled rules too, though they aren't judged.
   */
  readonly checkedRules: number
  readonly antiHijackCasesChecked: number
  readonly failures: readonly string[]
}

/** Whether rules do what their examples say, and leave alone what is meant for a model. */
export function qualifyFastPathRules(
  rules: readonly FastPathRule[],
  { includeShadowAsActive = true }: { readonly includeShadowAsActive?: boolean } = {},
): QualificationReport {
  const considered = rules.filter(({ mode }) => mode !== 'disabled')
  // Gives the ids of all rules that would take the text, not just the first by priority, so a rule
  // passes its positive example even when another would answer before it.
  const takersOf = (text: string, situation?: PromptSituation) => {
    const prompt = normalizeFastPathPrompt(text)
    const judged = { ...situation, treatShadowAsActive: includeShadowAsActive }
    return considered.filter((rule) => ruleMatchesPrompt(rule, prompt, judged)).map(({ id }) => id)
  }

  const failures = considered.flatMap((rule) => {
    const { positive, negative } = rule.examples
    const missed = positive.filter((example) => !takersOf(example).includes(rule.id))
    return [
      ...(positive.length > 0 ? [] : [`[${rule.id}] must declare at least 1 positive example`]),
      ...(negative.length > 0 ? [] : [`[${rule.id}] must declare at least 1 negative example`]),
      ...missed.map((example) => `[${rule.id}] positive example failed to match: ${JSON.stringify(example)}`),
      ...negative.flatMap((example) =>
        takersOf(example).map((id) => `[${rule.id}] negative example hijacked by [${id}]: ${JSON.stringify(example)}`),
      ),
    ]
  })
  // What is left of a case after category and prompt is the situation it is judged in.
  for (const { category, prompt, ...situation } of antiHijackCorpus) {
    const takers = takersOf(prompt, situation)
    failures.push(...takers.map((id) => `[anti-hijack:${category}] hijacked by [${id}]: ${JSON.stringify(prompt)}`))
  }
  return {
    ok: failures.length === 0,
    checkedRules: rules.length,
    antiHijackCasesChecked: antiHijackCorpus.length,
    failures,
  }
}
