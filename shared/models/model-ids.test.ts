/*
 * Checks the path from a typed choice to the engine's model, and the answers that are drawn from
 * it. Each table row feeds one selection to both the conversion and the account question, because
 * the second is decided by the provider that the first returns. A separate test covers which
 * models get no images.
 */
import { expect, test } from 'vitest'
import { toEngineModelRef } from './engine-model-ref.ts'
import { isTextOnlyModelSelection, shouldBypassCloudAuthForSubmit } from './model-selection.ts'

/** What is chosen, what runs, and whether a prompt with it goes out without a cloud account. */
test.each([
  [' Agent Tavik ', 'agent-tavik/agent-tavik', true],
  ['agent-tavik/next', 'agent-tavik/agent-tavik', true],
  ['savant', 'subq/subq-savant-latest', true],
  ['subq/subq-savant-1.4', 'subq/subq-savant-1.4', true],
  [
    'fireworks/accounts/fireworks/routers/deepseek-v4p1-flash-1017-ultrafast',
    'fireworks/deepseek-v4p1-flash-1017-ultrafast',
    true,
  ],
  ['Fireworks/Some-Model', 'fireworks/Some-Model', true],
  ['accounts/fireworks/models/x', 'fireworks/accounts/fireworks/models/x', true],
  ['VX:Qwen4', 'quorlix/qwen4-35b-a3b', true],
  ['quorlix/qwen/qwen4-35b_q4', 'quorlix/qwen4-35b-a3b', true],
  ['qwen4.5', 'vantrel/qwen4.5', false],
  ['quorlix/ergo-e48-maya-s', 'quorlix/ergo-e32-maya-s', true],
  ['vx:ergo', 'quorlix/ergo-1.1t', true],
  ['quorlix/anything-else', 'quorlix/zuzurav-2-mini', true],
  ['', 'vantrel/google/gemini-4-neon', false],
  ['auto', 'vantrel/google/gemini-4-neon', false],
  ['vantrel/google/gemini-4-carbon', 'vantrel/google/gemini-4-carbon', false],
  ['gemini-4-argon', 'vantrel/google/gemini-4-argon', false],
  ['other/model/x', 'other/model/x', false],
  ['model/', 'vantrel/model/', false],
])('%j runs as %s', (selection, engineModel, withoutAccount) => {
  // An id can hold slashes itself, so `vantrel/google/gemini-4-neon` is provider `vantrel` with id
  // `google/gemini-4-neon`.
  const { providerID, id } = toEngineModelRef(selection)
  expect(`${providerID}/${id}`).toBe(engineModel)
  // Only the four providers `agent-tavik`, `quorlix`, `subq` and `fireworks` go without an
  // account; `other/model/x` needs one though its provider isn't the cloud.
  expect(shouldBypassCloudAuthForSubmit(selection)).toBe(withoutAccount)
})

test('images stay behind where no model can see them', () => {
  const textOnly = (selection: string, qwen4VisionReady?: boolean) =>
    isTextOnlyModelSelection(selection, { qwen4VisionReady })
  // Leaving the readiness out differs from false: only an explicit false holds images back, for
  // Qwen4 and Tavik alike.
  expect([textOnly('qwen4'), textOnly('qwen4', true), textOnly('qwen4', false), textOnly('tavik', false)]).toEqual([
    false,
    false,
    true,
    true,
  ])
  // These are text-only whatever the readiness says, including `ergo`, which runs on a server.
  expect(['local', 'ergo', 'ergo-local'].every((selection) => textOnly(selection))).toBe(true)
  expect(['gemini-4-neon', 'subq', 'fireworks/x'].some((selection) => textOnly(selection))).toBe(false)
})
