/*
 * Turns the differing usage and metrics objects of providers into two fixed shapes. Both readers
 * look at the top of the payload first and then inside its `response`, and both return null when
 * they find nothing usable. Callers rely on that null to keep figures from an earlier chunk.
 */
import { booleanOf, type JsonRecord, numberOf, recordOf } from '#shared/json/fields.ts'

/** The tokens of one request, as its provider counted them. */
export interface UsageCounters {
  readonly promptTokens: number
  /** Part of the prompt's. */
  readonly cachedTokens: number
  readonly completionTokens: number
  /** Part of the completion's. */
  readonly reasoningTokens: number
}

/** Reads what a chunk or a completion says of tokens. Null when it says nothing. */
export function extractUsageCounters(payload: JsonRecord): UsageCounters | null {
  const usage = recordOf(payload.usage) ?? recordOf(recordOf(payload.response)?.usage)
  if (!usage) return null
  const prompt = usage.prompt_tokens ?? usage.input_tokens
  const completion = usage.completion_tokens ?? usage.output_tokens
  // One of the two numbers is enough; the other then counts as 0.
  if (typeof prompt !== 'number' && typeof completion !== 'number') return null

  const promptDetails = recordOf(usage.prompt_tokens_details) ?? recordOf(usage.input_tokens_details)
  const completionDetails = recordOf(usage.completion_tokens_details) ?? recordOf(usage.output_tokens_details)
  const promptTokens = count(prompt)
  // Cached tokens can't exceed the prompt's: 150 of 100 become 100. With a prompt of 0 the cap is
  // left out, or else a cached count that came without a prompt count would be lost.
  const cachedTokens = count(promptDetails?.cached_tokens ?? usage.cached_tokens ?? usage.cachedTokens)
  return {
    promptTokens,
    cachedTokens: promptTokens > 0 ? Math.min(cachedTokens, promptTokens) : cachedTokens,
    completionTokens: count(completion),
    reasoningTokens: count(completionDetails?.reasoning_tokens ?? usage.reasoning_tokens ?? usage.reasoningTokens),
  }
}

/**
 * Gives a whole number from 0 up: 2.6 becomes 3, while -4 or a missing value becomes 0.
 */
const count = (value: unknown) => Math.max(0, Math.round(numberOf(value) ?? 0))

/** What a local server has measured itself. */
export interface ServerMetrics {
  readonly ttftMs?: number
  readonly prefillMs?: number
  readonly decodeMs?: number
  readonly decodeTokPerSec?: number
  readonly avgAccept?: number
  readonly draftK?: number
  readonly xmlSkippedTokens?: number
  readonly visionTokens?: number
  readonly cachedTokens?: number
  readonly duzezeActive?: boolean
  readonly mtpActive?: boolean
}

/** The members that have another name on the wire; that one goes first. */
const wireNames = {
  ttftMs: 'ttft_ms',
  prefillMs: 'prefill_ms',
  decodeMs: 'decode_ms',
  decodeTokPerSec: 'decode_tok_s',
  avgAccept: 'avg_accept',
  draftK: 'draft_k',
  xmlSkippedTokens: 'xml_skipped_tokens',
  visionTokens: 'vision_tokens',
  cachedTokens: 'cached_tokens',
  duzezeActive: 'duzeze_active',
  mtpActive: 'mtp_active',
} as const satisfies Record<keyof ServerMetrics, string>

/**
 * A new member of `ServerMetrics` that is a boolean has to be added here too, or it is read as a
 * number. The type checker doesn't notice, as these are plain strings.
 */
const flags = ['duzezeActive', 'mtpActive']
const counts = ['draftK', 'xmlSkippedTokens', 'visionTokens', 'cachedTokens']

export function extractServerMetrics(payload: JsonRecord): ServerMetrics | null {
  const metrics = recordOf(payload.quorlix_metrics) ?? recordOf(recordOf(payload.response)?.quorlix_metrics)
  if (!metrics) return null
  // A negative figure is dropped rather than set to 0, so that it counts as not measured.
  const read = (name: string, value: unknown) => {
    if (flags.includes(name)) return booleanOf(value)
    const figure = numberOf(value)
    if (figure === undefined || figure < 0) return undefined
    return counts.includes(name) ? Math.round(figure) : figure
  }
  // Only undefined is filtered out: a measured 0 or a false flag stays.
  const known = Object.entries(wireNames)
    .map(([name, wireName]) => [name, read(name, metrics[wireName] ?? metrics[name])])
    .filter(([, value]) => value !== undefined)
  return known.length > 0 ? Object.fromEntries(known) : null
}
