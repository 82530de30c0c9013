import { Schema } from 'effect'

const Strings = Schema.Array(Schema.String)

const Preconditions = Schema.Struct({
  /** Of the trimmed prompt. It can only lower the limit of the rule's tier. */
  maxChars: Schema.Finite,
  maxWords: Schema.Finite,
  turnScope: Schema.Literals(['any_turn', 'first_turn_only', 'idle_session_only']),
  allowWhenActiveSubgoals: Schema.Boolean,
  allowWhenTainted: Schema.Boolean,
  /** Verbs that ask for work, and yet may stand in the prompt. */
  whitelistedActionVerbs: Schema.optional(Strings),
  /** In ten thousandths; read for `micro_classified` rules only. */
  minConfidenceBps: Schema.optional(Schema.Finite),
})

const Matcher = Schema.Union([
  Schema.Struct({
    kind: Schema.Literal('exact_phrases'),
    phrases: Strings,
    allowTypoTolerance: Schema.optional(Schema.Boolean),
  }),
  /** One part after the other, each in one of its wordings. */
  Schema.Struct({
    kind: Schema.Literal('anchored_slots'),
    slots: Schema.Array(Schema.Struct({ anyOf: Strings, optional: Schema.optional(Schema.Boolean) })),
  }),
  /** A phrase of every group, in any order, and no other words than those allowed. */
  Schema.Struct({
    kind: Schema.Literal('intent_bag'),
    allOfGroups: Schema.Array(Strings),
    allowedExtraWords: Strings,
    maxWords: Schema.Finite,
  }),
])

const Lookup = Schema.Struct({
  /** `none`, or who looks up what the reply tells. */
  providerId: Schema.String,
  timeoutMs: Schema.Finite,
  fallbackBehavior: Schema.Literals(['fallthrough_llm', 'render_without_lookup']),
})

const Render = Schema.Struct({
  /** Replies with places to fill in, as `{{branch}}`. */
  variants: Strings,
  rotation: Schema.Literals(['deterministic_cycle', 'first']),
})

/** Answers a simple prompt without a model. */
export const FastPathRule = Schema.Struct({
  id: Schema.String,
  version: Schema.Finite,
  description: Schema.String,
  /** A fixed reply; one that is filled from a lookup; or a rule that a classifier has picked. */
  tier: Schema.Literals(['reflex_canned', 'lookup_template', 'micro_classified']),
  /** `shadow` only counts what it would have answered. */
  mode: Schema.Literals(['disabled', 'shadow', 'active']),
  /** From 0 to 1000; higher ones are tried first. */
  priority: Schema.Finite,
  source: Schema.Literals(['builtin', 'plugin', 'user_pack', 'programmatic', 'mined']),
  /** Never switched off by itself. */
  pinned: Schema.optional(Schema.Boolean),
  preconditions: Preconditions,
  matcher: Matcher,
  lookup: Lookup,
  render: Render,
  postReplyHint: Schema.Literals(['prewarm_snapshot_a', 'none']),
  /** Prompts that the rule must take, and such as it must not. */
  examples: Schema.Struct({ positive: Strings, negative: Strings }),
})
export type FastPathRule = typeof FastPathRule.Type
export type FastPathMatcher = typeof Matcher.Type
export type FastPathRender = typeof Render.Type

/** Rules as a file holds them. */
export const FastPathRulePack = Schema.Struct({
  schema: Schema.Literal('vantrel.agent-tavik.fastpath.v1'),
  version: Schema.Literal(1),
  packId: Schema.String,
  packVersion: Schema.String,
  rules: Schema.Array(FastPathRule),
})
export type FastPathRulePack = typeof FastPathRulePack.Type
