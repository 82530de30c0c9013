/*
 * Maps the fast-path endpoints to the operations behind them: listing, adding, changing and
 * removing rules, trying a prompt, and reading telemetry, verifying or mining. The handlers pick
 * known fields from the body and leave the work to `operations`; a refusal is thrown and becomes
 * the HTTP error further up.
 */
import { booleanOf, numberOf, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { Refusal, type Route } from './route.ts'

const rules = '/v1/agent-tavik/fastpath/rules'
const modes = ['disabled', 'shadow', 'active'] as const

/** Rules that answer simple prompts without a model. */
export const fastPathRoutes: readonly Route[] = [
  { method: 'GET', path: rules, answer: (operations) => operations.listFastPathRules() },
  {
    method: 'POST',
    path: rules,
    // The rule may be wrapped as `{ rule: {...} }` or be the body itself.
    answer: (operations, { body }) => operations.registerFastPathRule(recordOf(body.rule) ?? body),
  },
  {
    method: 'PATCH',
    path: `${rules}/:id`,
    async answer(operations, { body }, id) {
      // A mode outside the list becomes undefined and isn't refused, so a body with `mode: "on"`
      // and `priority: 5` passes on just the priority.
      const mode = modes.find((known) => known === body.mode)
      const changed = await operations.updateFastPathRule(id, { mode, priority: numberOf(body.priority) })
      if (!changed) throw new Refusal(404, `Fast-path rule not found: ${id}`)
      return changed
    },
  },
  { method: 'DELETE', path: `${rules}/:id`, answer: (operations, _, id) => operations.removeFastPathRule(id) },
  {
    method: 'POST',
    path: '/v1/agent-tavik/fastpath/test',
    answer(operations, { body }) {
      const prompt = trimmedTextOf(body.prompt)
      // Thrown before the operation is called, so a prompt of mere spaces is refused as well.
      if (!prompt) throw new Refusal(400, 'Missing prompt string.')
      return operations.testFastPathPrompt({
        prompt,
        cwd: textOf(body.cwd),
        conversationId: textOf(body.conversationId),
        hasActiveSubgoals: booleanOf(body.hasActiveSubgoals),
        evalOrTbenchProfile: booleanOf(body.evalOrTbenchProfile),
      })
    },
  },
  {
    method: 'GET',
    path: '/v1/agent-tavik/fastpath/telemetry',
    answer: (operations) => operations.getFastPathTelemetry(),
  },
  { method: 'POST', path: '/v1/agent-tavik/fastpath/verify', answer: (operations) => operations.verifyFastPathRules() },
  {
    method: 'POST',
    path: '/v1/agent-tavik/fastpath/mine',
    answer: (operations, { body }) =>
      operations.mineFastPathCandidates({ minTtftMs: numberOf(body.minTtftMs), minCount: numberOf(body.minCount) }),
  },
]
