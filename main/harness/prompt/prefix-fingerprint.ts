/*
 * Reduces a request to digests and compares two such fingerprints to tell why the known beginning
 * of a prompt no longer holds. System text, tools and messages are digested separately, so a
 * difference can be traced to its cause. Messages keep their order, while tools are sorted by name
 * first. The comparison works on the fingerprints alone and needs neither request.
 */
import type { ModelMessage } from '#platform/engine/index.ts'
import type { PrefixFingerprint } from '../core/harness-session.ts'
import { messageDigest, shortDigest, stableSerialize } from './prefix-digest.ts'

/** What providers compare to find how much of a request they know already. */
export interface PromptRequest {
  readonly compactionEpoch?: number
  readonly providerID: string
  readonly modelID: string
  readonly system: readonly { readonly text: string }[]
  readonly tools: Readonly<Record<string, { readonly description: string; readonly input: object }>>
  readonly messages: readonly ModelMessage[]
  /** For callers that know the digests of old messages. */
  readonly digestOf?: (message: ModelMessage) => string
}

export type InvalidationCause =
  'model_switch' | 'system_content' | 'tool_added' | 'tool_removed' | 'tool_schema_changed' | 'message_rewritten'

export interface PrefixInvalidation {
  /** None: the new request only goes on from the old one. */
  readonly causes: readonly InvalidationCause[]
  readonly addedTools: readonly string[]
  readonly removedTools: readonly string[]
  readonly changedSchemaTools: readonly string[]
  readonly firstRewrittenMessageIndex: number | null
}

export function computePromptPrefixDigests(request: PromptRequest): PrefixFingerprint {
  const { digestOf = messageDigest, messages, system, tools } = request
  // Sorted, so that listing the same tools in another order gives the same digest.
  const names = Object.keys(tools).sort()
  const toolDigests = Object.fromEntries(names.map((name) => [name, toolDigest(tools[name]!)]))
  return {
    compactionEpoch: request.compactionEpoch ?? 0,
    providerId: request.providerID.trim(),
    modelId: request.modelID.trim(),
    systemDigest: shortDigest(system.map(({ text }) => text).join('\n---\n')),
    toolsDigest: shortDigest(names.map((name) => `${name}:${toolDigests[name]}`).join('|')),
    toolDigests,
    prefixMessageDigests: messages.map(digestOf),
  }
}

/**
 * Keyed by the schema object itself, so a schema must not be changed in place: its old digest
 * would still be returned. An entry doesn't keep its schema alive.
 */
const schemaDigests = new WeakMap<object, string>()

/** The schema of a tool stays the same object from request to request. */
function toolDigest({ description, input }: PromptRequest['tools'][string]): string {
  const schema = schemaDigests.get(input) ?? shortDigest(stableSerialize(input))
  schemaDigests.set(input, schema)
  // The description is included, so a new wording alone is reported as `tool_schema_changed`.
  return shortDigest(`${schema} ${description}`)
}

export function diffPromptPrefixDigests(before: PrefixFingerprint, now: PrefixFingerprint): PrefixInvalidation {
  const names = Object.keys(now.toolDigests).sort()
  const isKnown = (name: string) => name in before.toolDigests
  const addedTools = names.filter((name) => !isKnown(name))
  const changedSchemaTools = names.filter((name) => isKnown(name) && before.toolDigests[name] !== now.toolDigests[name])
  const removedTools = Object.keys(before.toolDigests)
    .filter((name) => !(name in now.toolDigests))
    .sort()
  const rewritten = firstRewritten(before.prefixMessageDigests, now.prefixMessageDigests)
  // The order here is the order of the reported causes. Several can hold at once.
  const found: readonly (readonly [InvalidationCause, boolean])[] = [
    ['model_switch', before.providerId !== now.providerId || before.modelId !== now.modelId],
    ['system_content', before.systemDigest !== now.systemDigest],
    ['tool_added', addedTools.length > 0],
    ['tool_removed', removedTools.length > 0],
    ['tool_schema_changed', changedSchemaTools.length > 0],
    ['message_rewritten', rewritten !== null],
  ]
  return {
    causes: found.flatMap(([cause, isSo]) => (isSo ? [cause] : [])),
    addedTools,
    removedTools,
    changedSchemaTools,
    firstRewrittenMessageIndex: rewritten,
  }
}

function firstRewritten(before: readonly string[], now: readonly string[]): number | null {
  // Walks the old digests only. From [a, b] to [a, b, c] nothing is rewritten, whereas [a] gives
  // index 1, because a missing message differs from its old digest.
  const index = before.findIndex((digest, at) => digest !== now[at])
  return index < 0 ? null : index
}
