/*
 * Holds the routes for conversations: creating and reading them, steering or interrupting their
 * agents, answering what these ask, and handing work to other agents. Bodies are untyped JSON, so
 * the helpers at the end turn them into the records that the operations take. They mostly fill
 * gaps with defaults or undefined; a delegation without a known target or a prompt is refused, and
 * answers of the wrong shape throw.
 */
import { Schema } from 'effect'
import { InteractionChannel, InteractionChoice } from '#shared/contracts/interactions.ts'
import { booleanOf, type JsonRecord, listOf, numberOf, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import type { AskedDecision, Decision } from '../interactions/apply-decision.ts'
import type { DelegationRequest } from '../operations.ts'
import { Refusal, type Route } from './route.ts'
import { turnOptions } from './turn-options.ts'

const sessions = '/v1/agent-tavik/sessions'

/** Conversations, what their agents ask, and other agents that help them. */
export const sessionRoutes: readonly Route[] = [
  { method: 'GET', path: sessions, answer: (operations) => ({ ok: true, sessions: operations.listSessions() }) },
  {
    method: 'POST',
    path: sessions,
    async answer(operations, { body }) {
      // The same options serve the new session and its first turn, so both get the same settings.
      const options = { ...turnOptions(body), viaApi: true }
      const session = await operations.createSession({ ...options, id: textOf(body.id) })
      const prompt = trimmedTextOf(body.prompt)
      // Without a prompt the session is created and left idle.
      if (!prompt) return { ok: true, session }
      const turn = await operations.runTurn({ ...options, conversationId: session.id, prompt })
      // The session is read again, since the one from `createSession` dates from before the turn.
      // A failed turn shows in `ok`, while the HTTP status stays 200.
      return { ok: turn.ok, session: await operations.getSession(session.id), turn }
    },
  },
  {
    method: 'GET',
    path: `${sessions}/:id`,
    async answer(operations, _, id) {
      const session = await operations.getSession(id)
      if (!session) throw new Refusal(404, `Session not found: ${id}`)
      return { ok: true, session }
    },
  },
  {
    method: 'GET',
    path: `${sessions}/:id/ledger`,
    answer: async (operations, _, id) => ({ ok: true, ...(await operations.getLedger(id)) }),
  },
  {
    method: 'GET',
    path: '/v1/agent-tavik/ledger',
    // Unlike the route above, the id is optional here and comes from the query.
    answer: async (operations, { query }) => ({
      ok: true,
      ...(await operations.getLedger(query.get('sessionId') ?? undefined)),
    }),
  },
  {
    method: 'POST',
    path: `${sessions}/:id/steer`,
    answer: (operations, { body }, conversationId) =>
      operations.steer({
        conversationId,
        message: textOf(body.message) ?? textOf(body.text) ?? '',
        model: textOf(body.model),
        syncUi: booleanOf(body.syncUi),
      }),
  },
  { method: 'POST', path: `${sessions}/:id/interrupt`, answer: (operations, _, id) => operations.interrupt(id) },
  {
    method: 'POST',
    path: '/v1/agent-tavik/permissions/:id',
    async answer(operations, { body }, id) {
      // Whatever isn't exactly `once` or `always` counts as a rejection, so a misspelt or missing
      // decision never grants anything.
      const decision = body.decision === 'once' || body.decision === 'always' ? body.decision : 'reject'
      const said = { sessionId: textOf(body.sessionId), message: textOf(body.message) }
      return { ok: await operations.replyPermission({ id, decision, ...said }) }
    },
  },
  {
    method: 'POST',
    path: '/v1/agent-tavik/questions/:id',
    async answer(operations, { body }, id) {
      // `readAnswers` throws when `answer` isn't a record, and then the question gets no reply and
      // the client a 400.
      return { ok: await operations.replyQuestion(id, readAnswers(body.answer), textOf(body.sessionId)) }
    },
  },
  {
    method: 'POST',
    path: `${sessions}/:id/interactions/synthesize`,
    async answer(operations, { body }, conversationOrSessionId) {
      const drafted = await operations.synthesizeInteraction({
        conversationOrSessionId,
        guidance: textOf(body.guidance),
        channel: isChannel(body.channel) ? body.channel : undefined,
        sessionTainted: booleanOf(body.sessionTainted),
        confirmTaintedSend: booleanOf(body.confirmTaintedSend),
      })
      return { ok: true, ...drafted }
    },
  },
  {
    method: 'POST',
    path: `${sessions}/:id/interactions/resolve`,
    answer: (operations, { body }, conversationOrSessionId) =>
      operations.resolveInteraction({
        conversationOrSessionId,
        interaction: readInteraction(recordOf(body.interaction)),
        resolution: readResolution(recordOf(body.resolution)),
        resumeNow: booleanOf(body.resumeNow),
        syncUi: booleanOf(body.syncUi),
      }),
  },
  { method: 'GET', path: '/v1/agent-tavik/delegates', answer: (operations) => operations.getDelegatesStatus() },
  {
    method: 'POST',
    path: '/v1/agent-tavik/delegate',
    // Here the body may name the conversation or leave it out; in the route below the path gives
    // it, and a `conversationId` in the body is ignored.
    answer: (operations, { body }) => operations.delegate(readDelegation(body, trimmedTextOf(body.conversationId))),
  },
  {
    method: 'POST',
    path: `${sessions}/:id/delegate`,
    answer: (operations, { body }, id) => operations.delegate(readDelegation(body, id)),
  },
]

const isChannel = Schema.is(InteractionChannel)
const isChoice = Schema.is(InteractionChoice)
/**
 * This decoder throws on a mismatch, whereas the two checks above just answer true or false and
 * let their callers choose a fallback.
 */
const readAnswers = Schema.decodeUnknownSync(Schema.Record(Schema.String, Schema.Json))

/**
 * The parameter's default covers a body without an `interaction`: the result is then a decision
 * with a fresh id, the title "Decision" and an empty prompt. A fresh id is `ixn_` and the first 10
 * hex digits of a UUID.
 */
function readInteraction(given: JsonRecord = {}): AskedDecision {
  return {
    interactionId: textOf(given.interactionId) ?? `ixn_${crypto.randomUUID().replaceAll('-', '').slice(0, 10)}`,
    title: textOf(given.title) ?? 'Decision',
    prompt: textOf(given.prompt) ?? '',
    choices: listOf(given.choices, (choice) => (isChoice(choice) ? choice : null)),
  }
}

/**
 * An unknown channel counts as `in_app`. The choice and the free text have no defaults, so a
 * resolution can arrive with none of them set.
 */
const readResolution = (given: JsonRecord = {}): Decision => ({
  channel: isChannel(given.channel) ? given.channel : 'in_app',
  respondentLabel: textOf(given.respondentLabel) ?? 'Stakeholder',
  choiceId: textOf(given.choiceId),
  choiceLabel: textOf(given.choiceLabel),
  freeformText: textOf(given.freeformText),
})

/**
 * Keys are in lower case because the lookup lowers what the client sent: " AGY " is trimmed,
 * becomes `agy` and gives `antigravity`. The key type is `unknown` so that a missing target can be
 * looked up too, which finds nothing.
 */
const delegates = new Map<unknown, DelegationRequest['target']>([
  ['antigravity', 'antigravity'],
  ['agy', 'antigravity'],
  ['claude', 'claude'],
])
const modes = ['read_only', 'worktree_patch', 'in_place'] as const
const efforts = ['low', 'medium', 'high', 'max'] as const

function readDelegation(body: JsonRecord, conversationId?: string): DelegationRequest {
  const target = delegates.get(trimmedTextOf(body.target)?.toLowerCase())
  const prompt = trimmedTextOf(body.prompt)
  if (!target || !prompt) {
    throw new Refusal(400, "POST /delegate requires target ('antigravity' | 'claude') and non-empty prompt.")
  }
  // A mode or effort outside its list becomes undefined and the request still goes ahead: `effort:
  // "huge"` is the same as giving none. Unlike the target, these two must match in case.
  return {
    target,
    prompt,
    conversationId,
    mode: modes.find((mode) => mode === body.mode),
    effort: efforts.find((effort) => effort === body.effort),
    description: textOf(body.description),
    verifyCommand: textOf(body.verifyCommand),
    sessionId: textOf(body.sessionId),
    model: textOf(body.model),
    cwd: textOf(body.cwd),
    maxBudgetUsd: numberOf(body.maxBudgetUsd),
    syncUi: booleanOf(body.syncUi),
  }
}
