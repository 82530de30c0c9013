/*
 * Declares an event log, the facts that go with it, and the functions to remember, revise, forget,
 * search and verify. A write answers with both the fact and the event, and a fact points back to
 * the log by `eventSeq`. Scope and `ownerKey` divide the log and the facts, and a chain is
 * verified for one such pair at a time. The functions are published twice, as they are and through
 * `twinsOf`.
 */
import { Schema } from 'effect'
import { docOf, group, mutation, query, refusal, table, twinsOf } from './define.ts'
import { either, flag, list, maybe, number, oneOf, record, text, texts } from './fields.ts'

/**
 * What agents know of a person, a project or a team. Every change is an event in a chain of digests, so that nothing can
 * be changed behind anybody's back; the facts are made of the events.
 */

const MemoryScope = oneOf('session user project team')
/**
 * Wrapped in an object so that it can be spread next to other fields; `...scope` adds one field,
 * which is also named `scope`. `sourceKind` and `reason` work the same way.
 */
const scope = { scope: MemoryScope }
const MemorySourceKind = oneOf('event cite')
const sourceKind = { sourceKind: MemorySourceKind }
const MemoryReason = oneOf('none correction update resolve')
const reason = { reason: MemoryReason }
const MemoryOp = oneOf('remember revise forget')
const MemoryFactState = oneOf('current conflict superseded forgotten')

/**
 * The row fields `ownerKey` and `sourceKind` are required here but optional in the arguments, so
 * handlers have to fill them in. `sequence` comes last in the first event index, which lets a
 * chain be walked in order: event 8 can be checked against event 7 by comparing its
 * `previousDigest` with the `digest` of 7. On a fact, `supersededBySeq` is missing until there is
 * a later event to name.
 */
const tables = {
  memoryEvents: table(
    {
      ...text('accountId'),
      ...number('sequence'),
      op: MemoryOp,
      ...scope,
      ...text('ownerKey key text'),
      ...flag('redacted'),
      ...reason,
      ...sourceKind,
      ...text('sourceRef'),
      ...maybe(text('sourceConversationId sourceTurnId citationRef')),
      ...number('validFromMs validUntilMs'),
      ...text('contentDigest previousDigest digest'),
      ...number('createdMs'),
    },
    {
      by_account_scope_owner_seq: 'accountId scope ownerKey sequence',
      by_account_key: 'accountId key',
      by_digest: 'digest',
    },
  ),
  memoryFacts: table(
    {
      ...text('factId accountId'),
      ...scope,
      ...text('ownerKey key'),
      ...number('version'),
      ...text('text'),
      state: MemoryFactState,
      ...reason,
      ...number('eventSeq'),
      ...maybe(number('supersededBySeq')),
      ...sourceKind,
      ...text('sourceRef'),
      ...maybe(text('sourceConversationId sourceTurnId citationRef')),
      ...number('validFromMs validUntilMs createdMs updatedMs'),
    },
    {
      by_account_scope_owner_key: 'accountId scope ownerKey key',
      by_account_scope_owner_state: 'accountId scope ownerKey state',
      by_account_updated: 'accountId updatedMs',
    },
  ),
}
const Event = docOf(tables.memoryEvents)
const Fact = docOf(tables.memoryFacts)

/** `ok`, or the first thing that is wrong with the chain. */
const MemoryChainStatus = oneOf('ok shape sequence link content digest redacted exposed')

/**
 * Has a name of its own because `verifyMemoryChain` can refuse with this alone, while the writes
 * can refuse with any member of `MemoryError`.
 */
const InvalidMemoryInputError = refusal('InvalidMemoryInputError', text('code reason'))
const MemoryError = either(
  refusal('MemorySecretDetectedError', text('rule field reason')),
  InvalidMemoryInputError,
  refusal('MemoryFactNotFoundError', { ...scope, ...text('ownerKey key') }),
  refusal('MemoryIntegrityError', { status: MemoryChainStatus, ...number('index'), ...text('reason') }),
)

/**
 * Names a fact for all three writes. Without `ownerKey` the handler has to work out the owner,
 * since rows and refusals carry one.
 */
const key = { ...scope, ...maybe(text('ownerKey')), ...text('key') }
/**
 * Everything here may be missing. `ttlMs` and `nowMs` exist only as input: rows store
 * `validFromMs` and `validUntilMs`, so a lifetime has to be turned into an end time before it is
 * kept.
 */
const source = maybe({
  ...sourceKind,
  ...text('sourceRef sourceConversationId sourceTurnId citationRef'),
  ...number('validFromMs validUntilMs ttlMs nowMs'),
})
/**
 * `ok` can only be true, because failures travel as `MemoryError`. A conflict is no failure: the
 * write succeeds, `conflict` is set, and the ids tell which facts are concerned.
 */
const MemoryWriteResult = record({
  ok: Schema.Literal(true),
  op: oneOf('remember revise'),
  fact: Fact,
  event: Event,
  ...flag('conflict'),
  ...texts('conflictingFactIds supersededFactIds'),
  ...text('digestPrefix'),
})

/**
 * Leaves out the `none` that a stored reason may have, so a revision has to say why it is made.
 */
const ReviseReason = oneOf('correction update resolve')
const MemoryScopeRef = record({ ...scope, ...text('ownerKey') })
const MemoryFactVersion = record({
  ...text('factId'),
  ...number('version'),
  ...text('text'),
  ...number('eventSeq updatedMs'),
})

/**
 * Holds several versions under one key, so a caller can show the competing texts and settle them
 * with a revision whose reason is `resolve`.
 */
const MemoryConflict = record({
  ...scope,
  ...text('ownerKey key'),
  versions: list(MemoryFactVersion),
})

const ScoredMemoryFact = record({ fact: Fact, ...number('score') })

/**
 * Forgetting is itself recorded as an event, returned here, next to the counts of events redacted
 * and facts forgotten.
 */
const MemoryForgetResult = record({
  ok: Schema.Literal(true),
  op: oneOf('forget'),
  ...scope,
  ...text('ownerKey key'),
  event: Event,
  ...number('redactedEventCount forgottenFactCount'),
  ...flag('chainVerified'),
  ...text('digestPrefix'),
})

const MemorySearchResult = record({
  facts: list(ScoredMemoryFact),
  conflicts: list(MemoryConflict),
  ...texts('conflictKeys'),
  ...number('totalActive'),
})

/**
 * A broken chain is an answer here and not a refusal: `status` names the problem and `index` the
 * place. The writes use the same statuses in `MemoryIntegrityError`.
 */
const MemoryChainVerification = record({
  ...flag('ok'),
  status: MemoryChainStatus,
  ...number('index checkedCount redactedCount'),
  ...text('headDigest'),
  ...scope,
  ...text('ownerKey'),
  ...maybe(text('reason')),
})

/**
 * Kept apart from the group because the same object is needed twice below. A function written
 * straight into the group would get no twin.
 */
const functions = {
  rememberFact: mutation({ ...key, ...text('text'), ...source }, MemoryWriteResult, MemoryError),
  reviseFact: mutation({ ...key, ...text('text'), reason: ReviseReason, ...source }, MemoryWriteResult, MemoryError),
  forgetFact: mutation(
    { ...key, ...maybe({ ...text('sourceRef sourceConversationId sourceTurnId'), ...number('nowMs') }) },
    MemoryForgetResult,
    MemoryError,
  ),
  searchFacts: query(
    maybe({
      ...scope,
      ...text('ownerKey'),
      scopes: list(MemoryScopeRef),
      ...text('query'),
      ...number('nowMs limit'),
    }),
    MemorySearchResult,
  ),
  verifyMemoryChain: query({ ...scope, ...maybe(text('ownerKey')) }, MemoryChainVerification, InvalidMemoryInputError),
}

export const memory = group('memory', { tables, functions: { ...functions, ...twinsOf(functions) } })
