/*
 * Turns a log of answered prompts into proposals for canned replies. Each turn is reduced to a
 * key, the normalized text of its prompt; turns that don't qualify get an empty key and are
 * dropped. Turns with the same key add up in one cluster, and a cluster seen often enough becomes
 * a rule on trial. That rule is then qualified together with the existing ones and the outcome is
 * reported beside it; nothing is registered here.
 */
import { normalizeFastPathPrompt } from './normalize-prompt.ts'
import { qualifyFastPathRules } from './qualify-rules.ts'
import type { FastPathRule } from './rule.ts'

/** A prompt that a model has answered. */
export interface FastPathMiningTurn {
  readonly prompt: string
  readonly reply: string
  /** Until the first word of the answer. */
  readonly ttftMs: number
  readonly toolCallsCount: number
  readonly outputTokens?: number
}

export interface FastPathMiningOptions {
  /**
   * Turns that started faster are ignored. The limit is 1500 unless given, and a turn exactly at
   * it still counts.
   */
  readonly minTtftMs?: number
  /** How often a prompt has to come back. */
  readonly minCount?: number
  readonly maxPromptChars?: number
  readonly maxOutputTokens?: number
  readonly existingRules?: readonly FastPathRule[]
}

export interface FastPathMiningCandidate {
  readonly clusterKey: string
  readonly sampleCount: number
  readonly meanTtftMs: number
  readonly samplePrompts: readonly string[]
  readonly suggestedRule: FastPathRule
  readonly antiHijackPassed: boolean
  readonly antiHijackFailures: readonly string[]
}

interface Cluster {
  count: number
  totalTtftMs: number
  /**
   * Distinct trimmed texts up to a cap, while the count goes on past it.
   */
  readonly prompts: Set<string>
  readonly replies: Set<string>
}

const longestReply = 220
const mostWords = 10
const mostSamplePrompts = 6
const mostReplies = 3

/** Suggests rules for small talk that models answer slowly, again and again. Those that save most come first. */
export function mineFastPathCandidates(
  turns: readonly FastPathMiningTurn[],
  { existingRules = [], minCount = 2, ...limits }: FastPathMiningOptions = {},
): readonly FastPathMiningCandidate[] {
  const clusters = new Map<string, Cluster>()
  for (const turn of turns) {
    const key = clusterKeyOf(turn, limits)
    if (!key) continue
    const cluster = clusters.get(key) ?? { count: 0, totalTtftMs: 0, prompts: new Set(), replies: new Set() }
    clusters.set(key, cluster)
    cluster.count++
    cluster.totalTtftMs += turn.ttftMs
    if (cluster.prompts.size < mostSamplePrompts) cluster.prompts.add(turn.prompt.trim())
    // The first three different replies become the variants of the rule, so the order of the turns
    // decides which wordings are kept.
    if (cluster.replies.size < mostReplies) cluster.replies.add(turn.reply.trim())
  }
  // Count times mean is roughly the whole time waited: three turns at 2000 ms (6000) come before
  // two at 2500 ms (5000).
  return [...clusters]
    .filter(([, { count }]) => count >= minCount)
    .map(([clusterKey, cluster]) => candidateOf(clusterKey, cluster, existingRules))
    .sort((a, b) => b.sampleCount * b.meanTtftMs - a.sampleCount * a.meanTtftMs)
}

/** Empty for a turn that needed a model. */
function clusterKeyOf(
  { outputTokens = 0, prompt, reply, toolCallsCount, ttftMs }: FastPathMiningTurn,
  { maxOutputTokens = 40, maxPromptChars = 100, minTtftMs = 1500 }: FastPathMiningOptions,
): string {
  const said = reply.trim().length
  // An empty reply would leave nothing to render. A turn without a token count passes as 0, so its
  // reply is limited by length alone.
  if (toolCallsCount > 0 || ttftMs < minTtftMs || outputTokens > maxOutputTokens || said === 0 || said > longestReply) {
    return ''
  }
  const { detectedActionVerbs, hasCodeOrPathSignal, normalizedText, rawCharCount, wordCount } =
    normalizeFastPathPrompt(prompt)
  const isSmallTalk = !hasCodeOrPathSignal && detectedActionVerbs.length === 0
  // A prompt of nothing but punctuation has an empty normalized text, so the caller drops it as
  // well.
  return isSmallTalk && rawCharCount <= maxPromptChars && wordCount <= mostWords ? normalizedText : ''
}

function candidateOf(
  clusterKey: string,
  { count, prompts, replies, totalTtftMs }: Cluster,
  existingRules: readonly FastPathRule[],
): FastPathMiningCandidate {
  const meanTtftMs = Math.round(totalTtftMs / count)
  const samplePrompts = [...prompts]
  // Letters of every script survive, so prompts in Russian get ids of their own instead of all
  // falling back to "cluster". A run of other signs shrinks to one hyphen, which is why trimming
  // one at each end is enough: "hi world" gives "hi-world".
  const name = clusterKey
    .replace(/[^\p{L}\p{M}\p{N}]+/gu, '-')
    .replace(/^-|-$/g, '')
    .slice(0, 42)
  // The limits leave a little room around the phrase: "hi world" has 8 characters and 2 words, so
  // maxChars is 8 + 24 = 32, raised to 40, and maxWords is 2 + 2 = 4.
  const suggestedRule: FastPathRule = {
    id: `mined.phatic.${name || 'cluster'}`,
    version: 1,
    description: `Mined fast-path candidate from ${count} recurring slow turns (${meanTtftMs}ms avg TTFT)`,
    tier: 'reflex_canned',
    mode: 'shadow',
    priority: 60,
    source: 'mined',
    preconditions: {
      maxChars: within(clusterKey.length + 24, 40, 100),
      maxWords: within(clusterKey.split(' ').length + 2, 4, 10),
      turnScope: 'idle_session_only',
      allowWhenActiveSubgoals: false,
      allowWhenTainted: true,
    },
    matcher: { kind: 'exact_phrases', phrases: [clusterKey], allowTypoTolerance: true },
    lookup: { providerId: 'none', timeoutMs: 0, fallbackBehavior: 'render_without_lookup' },
    render: { variants: [...replies], rotation: 'deterministic_cycle' },
    postReplyHint: 'prewarm_snapshot_a',
    examples: { positive: samplePrompts, negative: [`${clusterKey}, please fix the failing test in parser.ts`] },
  }
  // The report covers the whole set, so a failure of an existing rule also makes antiHijackPassed
  // false. The candidate is returned either way, for the caller to judge.
  const { failures, ok } = qualifyFastPathRules([...existingRules, suggestedRule])
  return {
    clusterKey,
    sampleCount: count,
    meanTtftMs,
    samplePrompts,
    suggestedRule,
    antiHijackPassed: ok,
    antiHijackFailures: failures,
  }
}

const within = (value: number, least: number, most: number) => Math.min(most, Math.max(least, value))
