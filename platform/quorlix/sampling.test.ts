/*
 * Checks how a request and the advice in a model's file are merged into the options for sampling.
 */
import { expect, test } from 'vitest'
import { readChatRequest } from './chat-request.ts'
import { samplingFor, usualSampling } from './sampling.ts'

/**
 * Nothing is advised for top_p and min_p, so the built-in 0.95 and 0.05 fill in.
 */
const usual = usualSampling({ architecture: 'llama', sampling: { temp: 0.6, top_k: 20, penalty_repeat: 1.05 } })
const chosen = (fields: object) =>
  samplingFor(readChatRequest({ messages: [{ role: 'user', content: 'Hi' }], ...fields }), usual, [])

test('what a request leaves open is chosen as the file of the model says', () => {
  expect(chosen({ top_p: 0.5, presence_penalty: 1.4 })).toMatchObject({
    temperature: 0.6,
    topP: 0.5,
    topK: 20,
    minP: 0.05,
    repeatPenalty: { penalty: 1.05, presencePenalty: 1.4 },
  })
  expect(usualSampling({})).toEqual({ temperature: 0.8, topP: 0.95, topK: 40, minP: 0.05, penalty: 1 })
})

test('a request with a temperature gets nothing else than it says', () => {
  // toEqual passes over undefined fields, such as topP here. The advised penalty of 1.05 is
  // dropped too.
  expect(chosen({ temperature: 0, top_k: 40 })).toEqual({ temperature: 0, topK: 40 })
})
