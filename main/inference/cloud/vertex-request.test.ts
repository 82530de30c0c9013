/*
 * Checks which hosts count as Google's, and how an effort or a given level ends up in the thinking
 * config.
 */
import { expect, test } from 'vitest'
import { isVertexEndpoint, prepareVertexChatRequest } from './vertex-request.ts'

test('Google knows its own addresses', () => {
  const hosts = [
    'aiplatform.googleapis.com',
    'us-east1-aiplatform.googleapis.com',
    'aiplatform.googleapis.com.evil.org',
  ]
  // The last host contains the right name but doesn't end with it.
  expect(hosts.map((host) => isVertexEndpoint(`https://${host}/v1`))).toEqual([true, true, false])
})

test.each([
  [{ reasoning_effort: 'xhigh' }, { include_thoughts: true, thinking_level: 'HIGH' }],
  [{ reasoning_effort: 'none' }, { include_thoughts: false }],
  [{}, { include_thoughts: true, thinking_level: 'MEDIUM' }],
  [{ google: { thinking_config: { thinking_level: 'low' } } }, { include_thoughts: true, thinking_level: 'LOW' }],
])('%j', (body, thinking_config) => {
  // Comparing the whole request also shows that reasoning_effort itself is no longer in it.
  expect(prepareVertexChatRequest({ model: 'm', ...body })).toEqual({ model: 'm', google: { thinking_config } })
})
