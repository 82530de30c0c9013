/*
 * Takes a table of model selections through `toEngineModelRef` and `contextTokensOf`, with or
 * without server hooks, and checks the context size that comes out.
 */
import { expect, test } from 'vitest'
import { toEngineModelRef } from '#shared/models/engine-model-ref.ts'
import { contextTokensOf } from './models.ts'
import type { LocalServerHooks } from './options.ts'

/** What a server tells of itself counts, within reason; before it has told anything the usual size does. */
test.each<[string, number, LocalServerHooks?]>([
  ['subq', 4_000_000],
  ['fireworks/any', 1_048_576],
  ['auto', 200_000],
  ['tavik', 262_144],
  ['tavik', 2048, { getQwen4ContextLimit: () => 2048.5 }],
  ['qwen4', 262_144, { getQwen4ContextLimit: () => 0 }],
  ['qwen4', 2048, { getQwen4ContextLimit: () => 2048 }],
  ['qwen4', 1_048_576, { getQwen4ContextLimit: () => 2_000_000 }],
  ['ergo-local', 32_768, { getErgoLocalContextLimit: () => undefined }],
  ['ergo', 131_072, { getErgoContextLimit: () => 2048 }],
  ['local', 1024, { getContextLimit: () => 500 }],
  ['local', 32_768],
])('%s reads %d tokens', (selection, tokens, quorlix) => {
  // A told 2048.5 is rounded down and 500 is raised to 1024, but 2048 from an Ergo server is below
  // the credible 4096, so the usual 131,072 stands.
  expect(contextTokensOf(toEngineModelRef(selection), { quorlix })).toBe(tokens)
})
