/*
 * Gives the model tools to store, revise, forget and search facts in the memory ledger. The three
 * that write share one path: `telling` runs the change and makes a sentence of its result, and
 * `nameOf` words the entry. Each call takes its project and session from the tool context, not
 * from the model's input. A missing scope means `project` when writing.
 */
import { Effect, Schema } from 'effect'
import type { ToolContext, ToolDefinition } from '#platform/engine/index.ts'
import { messageOf } from '#shared/text/message-of.ts'
import type { MemoryWrite } from '../../memory/ledger/verified-memory-ledger.ts'
import type { HarnessPluginContext } from '../context.ts'
import { conversationFolder } from './conversation-folder.ts'

/**
 * Stays optional in the schema; the default is filled in by each `execute`.
 */
const scope = Schema.optional(Schema.Literals(['user', 'project', 'session']))
const Remember = Schema.Struct({ key: Schema.String, value: Schema.String, scope })
/**
 * Takes over the fields of `Remember`, so a change there also changes what can be revised.
 */
const Revise = Schema.Struct({
  ...Remember.fields,
  reason: Schema.optional(Schema.Literals(['correction', 'update', 'resolve'])),
})
const Forget = Schema.Struct({ key: Schema.String, scope })
const Search = Schema.Struct({ query: Schema.String, limit: Schema.optional(Schema.Finite) })

/**
 * Added to the answer of `memory_remember` when the ledger reports a conflict, so that the model
 * knows which call settles it.
 */
const settle = " [CONFLICT: value differed from previous entry — confirm and call memory_revise(reason='resolve')]"

/** With these the model keeps facts for later. A refusal of the ledger is an answer like any other. */
export function createMemoryTools(harness: HarnessPluginContext): readonly ToolDefinition[] {
  const { memory } = harness.neighbours
  if (!memory || !harness.cfg.memoryTools) return []
  // The project folder is that of the whole conversation: a subagent resolves to its parent's, and
  // so shares the project's facts. The session id stays the subagent's own.
  const placeOf = ({ sessionID }: ToolContext) => ({
    projectRoot: conversationFolder(harness, sessionID),
    sessionId: sessionID,
  })
  return [
    {
      name: 'memory_remember',
      description:
        'Store a verified durable fact in the SHA-256 hash-chained Vantrel memory ledger. Refuses API keys, tokens, and secrets.',
      input: Remember,
      execute: ({ key, value, scope = 'project' }: typeof Remember.Type, context) =>
        telling(
          () => memory.remember({ key, value, scope, ...placeOf(context) }),
          'MemoryRemember',
          (change) => {
            return `Stored memory ${nameOf(change)}${change.conflict ? settle : ''}.`
          },
        ),
    },
    {
      name: 'memory_revise',
      description:
        'Revise an existing verified memory fact with an explicit reason (`correction`, `update`, or `resolve` to settle a conflict).',
      input: Revise,
      // Without a reason a revision counts as an `update`; a conflict is settled only if the model
      // says `resolve`.
      execute: ({ key, value, scope = 'project', reason = 'update' }: typeof Revise.Type, context) =>
        telling(
          () => memory.revise({ key, value, scope, reason, ...placeOf(context) }),
          'MemoryRevise',
          (change) => {
            return `Revised memory ${nameOf(change)}.`
          },
        ),
    },
    {
      name: 'memory_forget',
      description:
        'Cryptographically zero-overwrite and tombstone a verified memory fact across the hash-chained ledger.',
      input: Forget,
      execute: ({ key, scope = 'project' }: typeof Forget.Type, context) =>
        telling(
          () => memory.forget({ key, scope, ...placeOf(context) }),
          'MemoryForget',
          (change) => {
            return `Forgot and zero-overwrote memory ${nameOf(change)}.`
          },
        ),
    },
    {
      name: 'memory_search',
      description: 'Search active verified facts in the SHA-256 hash-chained memory ledger.',
      options: { readOnly: true },
      input: Search,
      execute: Effect.fnUntraced(function* ({ query, limit }: typeof Search.Type, context: ToolContext) {
        const found = yield* Effect.promise(() => memory.search(query, { limit, ...placeOf(context) }))
        // A search that the ledger refuses is told as text, so the model doesn't take it for an
        // empty result.
        if (!found.ok) return { content: `MemorySearch failed closed: ${found.error ?? 'chain error'}` }
        // A match reads, for example, `- [project] editor (v2): vim [CONFLICT]`.
        const lines = found.matches?.map(({ scope, key, version, value, conflict }) => {
          return `- [${scope}] ${key} (v${version}): ${value}${conflict ? ' [CONFLICT]' : ''}`
        })
        // `||` covers both cases: no list at all, and an empty one, which joins to an empty text.
        return { content: lines?.join('\n') || 'No matching verified memory facts.' }
      }),
    },
  ]
}

/**
 * Only the successful form of a write, so that the success texts can use version and hash without
 * checking.
 */
type Written = Extract<MemoryWrite, { readonly ok: true }>

/**
 * `what` is the name that stands before a failure; `success` is called only for a change that was
 * made.
 */
const telling = (change: () => Promise<MemoryWrite>, what: string, success: (change: Written) => string) =>
  Effect.promise(async () => {
    // `Effect.promise` treats a rejection as a defect and not as an error that can be handled.
    // Catching it here gives it the same form as a refusal, and the model reads `MemoryRevise
    // failed: …`.
    const done = await change().catch((error): MemoryWrite => ({ ok: false, error: messageOf(error) }))
    return { content: done.ok ? success(done) : `${what} failed: ${done.error}` }
  })

/**
 * Twelve characters of the hash are enough to tell versions apart in a text; this isn't the full
 * value.
 */
const nameOf = ({ scope, key, version, hash }: Written) =>
  `[${scope}] ${key} (v${version}, sha256=${hash.slice(0, 12)})`
