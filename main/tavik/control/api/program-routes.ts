/*
 * Holds the routes for the program's status and models, its window, its hosts, the inference
 * tunnel and the practice tasks. Each handler turns query or body fields into arguments for one or
 * two operations and wraps what comes back in an object. Input that can't be used throws a
 * `Refusal`, which the dispatcher turns into the answer's status and body.
 */
import { type JsonRecord, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { AGENT_TAVIK_MODEL_OPTION_ID } from '#shared/models/model-ids.ts'
import type { UiAction } from '../operations.ts'
import { Refusal, type Route } from './route.ts'

/** The program itself, its window, and the computers that it works with. */
export const programRoutes: readonly Route[] = [
  { method: 'GET', path: '/v1/status', answer: (operations) => operations.getStatus() },
  {
    method: 'GET',
    path: '/v1/models',
    async answer(operations) {
      const models = await operations.listModels()
      // The model's own fields are spread last, so an `id` of its own replaces the general one.
      // The list goes out twice: as `data` with the protocol's fields, and as `models` just as the
      // operation gave it.
      const data = models.map((model) => ({
        id: AGENT_TAVIK_MODEL_OPTION_ID,
        object: 'model',
        owned_by: 'vantrel',
        ...model,
      }))
      return { object: 'list', data, models }
    },
  },
  { method: 'POST', path: '/v1/ui/control', answer: (operations, { body }) => operations.uiControl(readAction(body)) },
  {
    method: 'GET',
    path: '/v1/agent-tavik/hosts',
    async answer(operations, { query }) {
      // Either name works, but only with the value `1`; `refresh=true` doesn't force anything.
      const force = query.get('refresh') === '1' || query.get('force') === '1'
      const hosts = await operations.listConnectedHosts({ force })
      return { ok: true, hosts, routing: operations.getRoutingSnapshot(query.get('conversationId') ?? undefined) }
    },
  },
  {
    method: 'POST',
    path: '/v1/agent-tavik/hosts/qualify',
    async answer(operations, { body }) {
      const report = await operations.qualifyInferenceHost(trimmedTextOf(body.host) ?? trimmedTextOf(body.hostId))
      // The report takes the place of the usual error body, so the client sees why the host failed
      // and not just the 502.
      if (!report.ok) throw new Refusal(502, 'The host did not qualify.', report)
      return report
    },
  },
  {
    method: 'GET',
    path: '/v1/agent-tavik/infer/status',
    answer(operations, { query }) {
      // A missing query parameter is null, while the operations take undefined for "not given".
      return { ok: true, ...operations.inferControl.status({ sessionId: query.get('sessionId') ?? undefined }) }
    },
  },
  {
    method: 'POST',
    path: '/v1/agent-tavik/infer/connect',
    async answer(operations, { body }) {
      const invite = trimmedTextOf(body.invite)
      if (!invite) throw new Refusal(400, 'The tunnel invite token is missing.')
      return {
        ok: true,
        ...(await operations.inferControl.connectInvite({ invite, sessionId: textOf(body.sessionId) })),
      }
    },
  },
  {
    method: 'POST',
    path: '/v1/agent-tavik/infer/disconnect',
    async answer(operations, { body }) {
      return { ok: true, ...(await operations.inferControl.disconnect({ sessionId: textOf(body.sessionId) })) }
    },
  },
  {
    method: 'GET',
    path: '/v1/agent-tavik/tbench/tasks',
    async answer(operations, { query }) {
      const suite = query.get('suite')
      // A suite other than `tb4` or `tb2`, or none at all, becomes `auto` and isn't refused.
      const tasks = await operations.listPracticeTasks({
        suite: suite === 'tb4' || suite === 'tb2' ? suite : 'auto',
        filter: query.get('filter') ?? '',
      })
      return { ok: true, count: tasks.length, tasks }
    },
  },
  {
    method: 'GET',
    path: '/v1/agent-tavik/tbench/sessions',
    answer: (operations) => ({ ok: true, sessions: operations.listPracticeSessions() }),
  },
]

/**
 * Builds the action field by field, so nothing else from the body gets through. An unknown or
 * missing action throws a 400 before `uiControl` is called. Missing texts get a default:
 * `set_execution_target` without a target means `local`, and `select_conversation` without an id
 * passes "".
 */
function readAction(body: JsonRecord): UiAction {
  const action = textOf(body.action) ?? ''
  const conversationId = textOf(body.conversationId)
  switch (action) {
    case 'select_model':
    case 'new_chat':
    case 'focus_window':
      return { action }
    case 'select_conversation':
      return { action, conversationId: conversationId ?? '' }
    case 'set_cwd':
      return { action, cwd: textOf(body.cwd) ?? '' }
    case 'set_inference_target':
      return { action, target: textOf(body.target) ?? 'local', conversationId }
    case 'set_execution_target':
      return { action, target: textOf(body.target) ?? 'local', cwd: textOf(body.cwd), conversationId }
    default:
      throw new Refusal(400, `Unsupported ui control action: ${action}`)
  }
}
