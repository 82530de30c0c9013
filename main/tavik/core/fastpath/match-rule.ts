import { decideFastPathAction } from './admission.ts'
import { type NormalizedFastPathPrompt, normalizeFastPathPrompt } from './normalize-prompt.ts'
import type { FastPathMatcher, FastPathRule } from './rule.ts'

type Matcher<Kind extends FastPathMatcher['kind']> = Extract<FastPathMatcher, { kind: Kind }>

/** Whether a prompt looks as the matcher wants it. */
export function matchFastPathMatcher(matcher: FastPathMatcher, prompt: NormalizedFastPathPrompt): boolean {
  const { canonicalTokens } = prompt
  if (canonicalTokens.length === 0) return false
  if (matcher.kind === 'anchored_slots') return matchAnchoredSlots(canonicalTokens, matcher.slots)
  if (matcher.kind === 'intent_bag') return matchIntentBag(canonicalTokens, matcher)
  return phrasesOf(matcher).has(matcher.allowTypoTolerance === false ? asTyped(prompt.raw) : prompt.normalizedText)
}

const asTyped = (text: string) => normalizeFastPathPrompt(text, { allowTypoTolerance: false }).normalizedText

/** Every prompt is compared with them. */
const knownPhrases = new WeakMap<FastPathMatcher, ReadonlySet<string>>()

function phrasesOf(matcher: Matcher<'exact_phrases'>): ReadonlySet<string> {
  const phrases = knownPhrases.get(matcher) ?? new Set(matcher.phrases.map(asTyped))
  knownPhrases.set(matcher, phrases)
  return phrases
}

/** The slots one after the other, until no word is left. */
export function matchAnchoredSlots(tokens: readonly string[], slots: Matcher<'anchored_slots'>['slots']): boolean {
  // All places that the slots so far can reach: however many are optional, each place is looked at once for each slot.
  let places = new Set([0])
  for (const { anyOf, optional } of slots) {
    const next = new Set(optional ? places : [])
    for (const phrase of anyOf.map(wordsOf)) {
      for (const place of places) if (standsAt(phrase, tokens, place)) next.add(place + phrase.length)
    }
    places = next
  }
  return places.has(tokens.length)
}

/** A phrase of every group, and no word that isn't allowed. */
export function matchIntentBag(
  tokens: readonly string[],
  { allOfGroups, allowedExtraWords, maxWords }: Omit<Matcher<'intent_bag'>, 'kind'>,
): boolean {
  if (tokens.length === 0 || tokens.length > maxWords) return false
  const groups = allOfGroups.map((group) => group.map(wordsOf))
  const allowed = new Set([...allowedExtraWords.flatMap(wordsOf), ...groups.flat(2)])
  const holds = (phrase: readonly string[]) => tokens.some((_, place) => standsAt(phrase, tokens, place))
  return groups.every((group) => group.some(holds)) && tokens.every((token) => allowed.has(token))
}

/** Whether the prompt asks for work that the rule doesn't know of. */
export const detectActionVerbVeto = (
  { detectedActionVerbs }: NormalizedFastPathPrompt,
  whitelistedActionVerbs: readonly string[] = [],
): boolean => {
  const allowed = whitelistedActionVerbs.flatMap(wordsOf)
  return detectedActionVerbs.some((verb) => !allowed.includes(verb))
}

export interface PromptSituation {
  readonly activeSubgoals?: boolean
  readonly evalOrTbench?: boolean
  readonly hasAttachments?: boolean
  /** Rules on trial are judged as if they answered. */
  readonly treatShadowAsActive?: boolean
}

/** Whether the rule would take the prompt, as far as that can be told without looking anything up. */
export function ruleMatchesPrompt(
  { matcher, mode, preconditions, tier }: FastPathRule,
  prompt: NormalizedFastPathPrompt,
  { activeSubgoals, evalOrTbench, hasAttachments, treatShadowAsActive }: PromptSituation = {},
): boolean {
  if (prompt.wordCount > preconditions.maxWords || !matchFastPathMatcher(matcher, prompt)) return false
  const action = decideFastPathAction({
    tier,
    ruleMode: treatShadowAsActive && mode === 'shadow' ? 'active' : mode,
    lookupMutates: false,
    executesArbitraryShell: false,
    lookupOutsideWorkspace: false,
    evalOrTbenchProfile: evalOrTbench === true,
    userBypassRequested: false,
    hasAttachments: hasAttachments === true,
    hasCodeOrPathSignal: prompt.hasCodeOrPathSignal,
    hasActionVerbVeto: detectActionVerbVeto(prompt, preconditions.whitelistedActionVerbs),
    hasActiveSubgoalContinuationRisk: activeSubgoals === true && !preconditions.allowWhenActiveSubgoals,
    promptChars: prompt.rawCharCount,
    ruleMaxChars: preconditions.maxChars,
    confidenceBps: 10_000,
    ruleMinConfidenceBps: preconditions.minConfidenceBps ?? 10_000,
    sessionTainted: false,
    ruleAllowsTainted: preconditions.allowWhenTainted,
  })
  return action === 'intercept'
}

const wordsOf = (phrase: string) => phrase.toLowerCase().split(/\s+/).filter(Boolean)

const standsAt = (phrase: readonly string[], tokens: readonly string[], place: number) =>
  phrase.length > 0 && phrase.every((word, index) => tokens[place + index] === word)
