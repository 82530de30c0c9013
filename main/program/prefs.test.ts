/*
 * Checks that `keepAnsweringModel` replaces the chosen model on its first run and not on the next.
 */
import { expect, test } from 'vitest'
import { defaultCloudModelId } from '#shared/models/cloud-models.ts'
import { AGENT_TAVIK_MODEL_OPTION_ID } from '#shared/models/model-ids.ts'
import { keepAnsweringModel } from './prefs.ts'
import { startTestRuntime } from './runtime.fixture.ts'

test("a model on this computer that has answered in place of the cloud's is chosen once", async () => {
  const { runtime } = await startTestRuntime()
  runtime.selectModel(defaultCloudModelId)
  await keepAnsweringModel(runtime)
  expect(runtime.prefs.selectedModel).toBe(AGENT_TAVIK_MODEL_OPTION_ID)
  // Stands for a person's own choice. `modelChoiceCounts` is saved by now, so the second call
  // returns early and leaves it.
  runtime.selectModel(defaultCloudModelId)
  await keepAnsweringModel(runtime)
  expect(runtime.prefs.selectedModel).toBe(defaultCloudModelId)
})
